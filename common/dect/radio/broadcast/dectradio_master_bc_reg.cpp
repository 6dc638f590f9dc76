#include "common/dect/radio/broadcast/dectradio_master_bc_reg.h"

#include "common/lib/str.h"
#include "common/os/debug.h"
#include "common/os/kernel.h"

namespace tarv_os {

// ---- Construction

dectradio_master_bc_reg::dectradio_master_bc_reg(radio_context& radio, dectradio_reg_if& ordinary,
                                                 config given)
    : serial(radio.self, "DECTRADIO-MASTER-BC-REG", mem_stamp_of_block(this)),
      config_(std::move(given)), ordinary_(ordinary),
      above_(*this, radio.provider, config_above()) {
    if (!above_.stack())
        return;
    above_.tune({.allow_tls = !radio.options.no_tls, .enciphered_data = true});
    above_.send_event(ras_event_stop{});
    listener_ = above_.stack()->create_call(*this, 0, dect_call_options,
                                            "DECTRADIO-LISTEN-MASTER-BC", radio.self.trace);
    gatekeeper_ =
        radio.provider->create_gatekeeper(config_.master.gk_id.c_str(), *this, 0, nullptr);
    if (!gatekeeper_.get())
        assertion_failed("can't create gatekeeper");
    send(gatekeeper_, ras_event_start{});
    below_.emplace(*this, radio.provider, config_below()).send_event(ras_event_stop{});
}

dectradio_master_bc_reg::~dectradio_master_bc_reg() {
    legs_.clear();
    if (listener_)
        send(*listener_, sig_event_listen_cancel{});
    send(gatekeeper_, ras_event_stop{});
}

std::string dectradio_master_bc_reg::device_name() const {
    return is_test() ? lib_string("%s-0-0-%04u", kernel::get_product_short(), config_.test_index)
                     : dect_device_id();
}

signaling_config dectradio_master_bc_reg::config_above() {
    constexpr char abilities[] = "b"; // takes broadcast calls
    signaling_config config = dect_registration(
        "DECTRADIO-SIG-MASTER-BC", *this, config_.master,
        dect_alias(dect_role::broadcast, lib_string("%s:%s", device_name(), abilities)));
    config.port = config_.master_port;
    return config;
}

signaling_config dectradio_master_bc_reg::config_below() {
    return dect_registrar("DECTRADIO-SIG-RADIO-BC", *this, config_.radios_port);
}

// ---- The registration at the master

void dectradio_master_bc_reg::registration_up() {
    if (state_ == state::started)
        return;
    above_.send_event(ras_event_start{});
    if (std::exchange(state_, state::started) == state::created && listener_)
        send(*listener_, sig_event_listen{});
}

void dectradio_master_bc_reg::registration_down() {
    if (state_ != state::started)
        return;
    state_ = state::stopped;
    above_.send_event(ras_event_stop{});
    above_.went_down(above_.reason());
    send_away_all();
}

void dectradio_master_bc_reg::change_key(const octets& key) {
    config_.master.key = key;
    above_.change_key(key);
}

void dectradio_master_bc_reg::serial_event(serial* sender, event& e) {
    using self = dectradio_master_bc_reg;
    dispatch<&self::on_up, &self::on_down, &self::on_setup, &self::on_discovery,
             &self::on_registration, &self::on_unregistration, &self::on_data, &self::on_leg_ended>(
        *this, e, sender);
}

void dectradio_master_bc_reg::on_up(ras_event_registration_up& e, serial*) {
    if (state_ == state::started) // otherwise the stack was asked to stop in the meantime
        above_.came_up(e);
}

void dectradio_master_bc_reg::on_down(ras_event_registration_down& e, serial*) {
    above_.went_down(e.reason);
    send_away_all();
}

void dectradio_master_bc_reg::on_setup(sig_event_setup& setup, serial*) {
    ++in_calls_;
    if (config_.on_call)
        config_.on_call(*this, std::move(setup));
}

serial* dectradio_master_bc_reg::keep_leg(std::unique_ptr<serial> leg) {
    legs_.push_back(std::move(leg));
    return this;
}

void dectradio_master_bc_reg::on_leg_ended(serial_event_close& e, serial*) {
    std::erase_if(legs_, [&](const auto& leg) { return leg.get() == e.closing; });
}

// ---- The radios below

// The radios below reach the master through this radio. So it accepts no radios while it isn't
// registered itself, or if its master is in the same device.
bool dectradio_master_bc_reg::takes_radios() const {
    return above_.registered() && (!ip_addr_is_loopback(above_.address()) || is_test());
}

void dectradio_master_bc_reg::on_discovery(ras_event_discovery& e, serial*) {
    const bool sends_away = ip_addr_is_loopback(above_.address()) && children_.full();
    if (!e.own_id || !takes_radios() || sends_away || !dect_broadcast_name(e.alias))
        return send(gatekeeper_, ras_event_discovery_reject{.context = e.context});
    send(gatekeeper_,
         ras_event_discovery_confirm{
             .context = e.context, .addr = e.addr, .port = e.port, .password = config_.master.key});
}

void dectradio_master_bc_reg::on_registration(ras_event_registration& e, serial*) {
    const text name = dect_broadcast_name(e.alias);
    ras_event_registration_reject refusal{.context = e.context, .other_role = !name};
    if (!e.authenticated || !takes_radios() || !name)
        return send(gatekeeper_, std::move(refusal));
    const broadcast_child* radio = e.verify ? children_.find(e.refreshed) : nullptr;
    if (!radio && children_.full()) {
        if (!is_test()) {
            broadcast_child& other =
                *children_.first_least_loaded(broadcast_children::loopback::counts);
            refusal.addr = other.addr;
            ++other.count;
        }
        send(gatekeeper_, std::move(refusal));
        return report_total();
    }
    if (!radio)
        radio = &add_radio(e, name);
    send(gatekeeper_,
         ras_event_registration_confirm{.context = e.context,
                                        .reference = radio->reference,
                                        .sig = below_->stack(),
                                        .alias = dect_alias(dect_role::broadcast, dect_device_id()),
                                        .verify = e.verify});
    report_total();
}

broadcast_child& dectradio_master_bc_reg::add_radio(const ras_event_registration& e,
                                                    std::string_view name) {
    return children_.add(
        std::make_unique<dectradio_bc_reg>(++last_child_, str::take_until(name, ":"), e.addr));
}

void dectradio_master_bc_reg::on_unregistration(ras_event_unregistration& e, serial*) {
    children_.remove(e.reference);
    report_total();
}

void dectradio_master_bc_reg::on_data(ras_event_tarvelonics_data& e, serial* sender) {
    broadcast_child* const radio =
        sender && sender == below_->stack() ? children_.find(e.reference) : nullptr;
    const std::optional<dect_message> message = read_dect_message(e.data);
    if (const auto* served = dect_message_as<broadcast_count>(message); served && radio) {
        radio->count = served->registrations;
        report_total();
    }
}

void dectradio_master_bc_reg::send_away_all() {
    send(gatekeeper_, ras_event_registration_verify{.unregister = true});
}

void dectradio_master_bc_reg::report_total() {
    const uint32_t total = children_.total();
    if (std::exchange(reported_total_, total) != total)
        above_.send(dect_message(broadcast_count{total}));
}

std::string dectradio_master_bc_reg::xml() const {
    return children_.xml({.source = lib_string("%s.%u", name(), level()),
                          .count = reported_total_,
                          .name = is_test() ? text(device_name()) : text(),
                          .in_calls = in_calls_});
}

} // namespace tarv_os
