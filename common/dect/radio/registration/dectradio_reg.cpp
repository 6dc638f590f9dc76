#include "common/dect/radio/registration/dectradio_reg.h"

#include "common/dect/radio/call_dispatch.h"
#include "common/dect/radio/from_master.h"
#include "common/dect/radio/handsets/air_relay.h"
#include "common/dect/radio/radio_parts.h"
#include "common/dect/radio/radio_reports.h"
#include "common/dect/radio/registration/air_activation.h"
#include "common/dect/radio/registration/master_table.h"
#include "common/lib/format.h"

namespace tarv_os {

constexpr uint32_t losses_until_cancelled = 100;

packet radio_alias(const radio_context& radio) {
    packet alias = dect_alias(dect_role::radio, dect_device_id());
    if (radio.knows_all_handsets())
        alias_list_put_e164(alias, lib_string("%u", radio.options.radio_id.value()));
    return alias;
}

// ---- Construction

static signaling_config config_of(dectradio_reg& registration, const radio_context& radio,
                                  const dectradio_reg::config& given) {
    signaling_config config =
        dect_registration("DECTRADIO-SIG-MASTER", registration, given.master, radio_alias(radio));
    config.port = given.port;
    config.trace = radio.self.trace;
    return config;
}

dectradio_reg::dectradio_reg(radio_parts& parts, const config& given)
    : serial(parts.radio.self, "DECTRADIO-REG", 0), parts_(parts), number_(++parts.last_number),
      from_(given.from), at_(given.master), port_(given.port),
      link_(*this, parts.radio.provider, config_of(*this, parts.radio, given)) {
    trace = parts.radio.self.trace;
    if (!link_.stack())
        return;
    if (!learned()) {
        link_.tune({.registration_delay = given.delay});
        broadcast_ = std::make_unique<dectradio_master_bc_reg>(
            parts.radio, *this,
            dectradio_master_bc_reg::config{
                .master = given.master,
                .radios_port = given.broadcast_radios_port,
                .master_port = given.broadcast_master_port,
                .test_index = given.test_index,
                .on_call = [this](dectradio_reg_if& on, sig_event_setup setup) {
                    parts_.calls.offer_from_master(on, std::move(setup));
                }});
    }
    link_.tune({.allow_tls = !parts.radio.options.no_tls, .enciphered_data = true});
    link_.send_event(ras_event_start{});
    listener_ =
        link_.stack()->create_call(*this, 0, dect_call_options, "DECTRADIO-LISTEN-MASTER", trace);
    if (listener_)
        send(*listener_, sig_event_listen{});
}

dectradio_reg::~dectradio_reg() {
    if (listener_)
        send(*listener_, sig_event_listen_cancel{});
}

// ---- Queries

bool dectradio_reg::is_at(const ip_addr& addr, const ip_addr& alternate) const {
    const auto given = [](const ip_addr& each) { return !ip_addr_is_unspecified(each); };
    return (given(addr) && (at_.addr == addr || at_.alternate == addr)) ||
           (given(alternate) && at_.addr == alternate);
}

void dectradio_reg::change_key(const octets& key) {
    link_.change_key(key);
    if (broadcast_)
        broadcast_->change_key(key);
}

ip_addr dectradio_reg::broadcast_address() const {
    return broadcast_ ? broadcast_->address() : ip_addr();
}

std::string dectradio_reg::broadcast_xml() const {
    return broadcast_ ? broadcast_->xml() : "<bc-regs/>\r\n";
}

void dectradio_reg::apply(const radio_info& received) {
    const uint8_t before = profile_.dev_mm_support();
    profile_.apply(received);
    if (profile_.dev_mm_support() != before)
        announcer_.start();
}

// ---- Events

void dectradio_reg::serial_event(serial*, event& e) {
    dispatch<&dectradio_reg::on_listen_cancelled, &dectradio_reg::on_unregistered>(*this, e);
    if (!ending_)
        dispatch<&dectradio_reg::on_up, &dectradio_reg::on_down, &dectradio_reg::on_setup,
                 &dectradio_reg::on_message>(*this, e);
}

void dectradio_reg::on_up(ras_event_registration_up& e) {
    const bool is_new = !link_.registered() || link_.address() != e.addr;
    link_.came_up(e);
    if (learned())
        link_.send(parts_.reports.short_status());
    else
        parts_.activation.master_up(from_ == config::origin::extra ? packet() : e.alias);
    if (broadcast_)
        broadcast_->registration_up();
    if (parts_.radio.knows_all_handsets()) {
        // master_up() sends this request to the primary master.
        if (from_ == config::origin::extra || learned())
            link_.send(users_message(users_request{.all = true}));
    } else {
        parts_.air.relocate_handsets(number_);
        if (is_new)
            announcer_.start();
        losses_ = 0;
    }
    parts_.activation.check_up();
}

void dectradio_reg::on_down(ras_event_registration_down& e) {
    const bool knows_all_handsets = parts_.radio.knows_all_handsets();
    link_.went_down(e.reason);
    requests_ = 0;
    if (!learned())
        parts_.activation.master_down();
    else if (!knows_all_handsets)
        end_unused();
    if (broadcast_)
        broadcast_->registration_down();
    users_complete_ = false;
    if (knows_all_handsets)
        parts_.activation.reconfigure_when_up();
    announcer_.stop();
    parts_.air.master_lost(number_);
    if (!knows_all_handsets && ++losses_ == losses_until_cancelled)
        parts_.air.cancel_handsets(number_);
    parts_.activation.check_down();
}

void dectradio_reg::on_setup(sig_event_setup& setup) {
    parts_.calls.offer_from_master(*this, std::move(setup));
}

void dectradio_reg::on_message(ras_event_tarvelonics_data& e) {
    if (!e.cmd)
        handle_master_message(parts_, this, e.data);
}

// ---- Use counts, and the end of a learned registration

void dectradio_reg::count(uint32_t& counter, int step, const char* what) {
    if (step < 0 && !counter)
        return;
    counter += step;
    trace("DECTRADIO_REG: master id %s, %s counter: %i", profile_.id(), what, counter);
    if (step < 0)
        end_unused();
}

void dectradio_reg::inc_usage() {
    count(usages_, 1, "inc usage");
}

void dectradio_reg::dec_usage() {
    count(usages_, -1, "dec usage");
}

void dectradio_reg::inc_request() {
    count(requests_, 1, "inc request");
}

void dectradio_reg::dec_request() {
    count(requests_, -1, "dec request");
}

void dectradio_reg::end_unused() {
    // If the radio knows all handsets, usages_ doesn't count them.
    const bool has_handsets =
        parts_.radio.knows_all_handsets() && parts_.users.next_of(number_, "");
    if (usages_ || requests_ || has_handsets || !learned() || std::exchange(ending_, true))
        return;
    if (listener_)
        send(*listener_, sig_event_listen_cancel{});
    else
        close();
}

void dectradio_reg::on_listen_cancelled(sig_event_listen_cancel_complete&) {
    ending_ = true;
    link_.send_event(serial_event_close{.closing = listener_.take()});
    link_.send_event(ras_event_unregister{});
}

void dectradio_reg::on_unregistered(ras_event_unregister_confirm&) {
    close();
}

void dectradio_reg::close() {
    link_.close();
    send(parts_.radio.self, serial_event_close{.closing = this});
}

} // namespace tarv_os
