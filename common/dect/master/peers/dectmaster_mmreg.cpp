#include "common/dect/master/peers/dectmaster_mmreg.h"

#include "common/dect/master/context/master_context.h"
#include "common/dect/master/handsets/handset_locations.h"
#include "common/dect/master/peers/mobility_link.h"
#include "common/dect/master/peers/standby_masters.h"
#include "common/dect/master/radios/radio_table.h"
#include "common/lib/str.h"

#include <algorithm>

namespace tarv_os {

constexpr size_t handsets_a_message = 50;
constexpr uint32_t ticks_between_messages = 50;

mobility_handset mobility_entry(const dectendpoint& handset) {
    return {.ipei = handset.ipei,
            .cki = handset.cki,
            .cipher_key = handset.cipher_key,
            .subscribed = !handset.subscription.empty(),
            .anonymous = handset.is_anonymous()};
}

// ---- Construction

dectmaster_mmreg::dectmaster_mmreg(master_context& master, std::string password)
    : serial(master.self, "DECTMASTER-MMREG", 0),
      master_(master), at_{.addr = master.options.mm_ip,
                           .alternate = master.options.mm_alt_ip,
                           .gk_id = master.options.mm_name},
      password_(std::move(password)), registration_(master, *this),
      transfer_timer_(*this, [this] { send_handsets(); }) {}

void dectmaster_mmreg::start() {
    voip_provider* const provider = master_.neighbours.radios;
    if (!provider || registration_.exists() || state_ == state::closing)
        return;
    at_.key = provider->protect_password(password_.c_str());
    registration_.start("DECTMASTER-SIG-MOBMASTER", dect_role::master, at_);
}

void dectmaster_mmreg::unregister() {
    if (transferring_)
        stop_transfer();
    state_ = state::idle;
    registration_.unregister();
}

void dectmaster_mmreg::close() {
    if (transferring_)
        stop_transfer();
    state_ = state::closing;
    if (registration_.exists())
        registration_.unregister();
    else
        send(master_.self, serial_event_close{.closing = this});
}

void dectmaster_mmreg::serial_event(serial*, event& e) {
    using r = dectmaster_mmreg;
    dispatch<&r::on_up, &r::on_down, &r::on_unregistered, &r::on_message>(*this, e);
}

void dectmaster_mmreg::on_up(ras_event_registration_up& e) {
    if (state_ == state::closing)
        return;
    reason_ = 0;
    registered_at_ = e.addr;
    state_ = state::registered;
    master_.mobility.send_identity();
    master_.mobility.send_options();
    stop_transfer();
    last_sent_.clear();
    send_handsets();
    master_.mobility.send_device_info();
}

void dectmaster_mmreg::on_down(ras_event_registration_down& e) {
    stop_transfer();
    registered_at_ = {};
    reason_ = e.reason & 0x3f;
    if (state_ != state::closing)
        state_ = state::idle;
}

// Registers again if the master has become active again before the confirmation.
void dectmaster_mmreg::on_unregistered(ras_event_unregister_confirm&) {
    registration_.close();
    registered_at_ = {};
    if (state_ == state::closing)
        return send(master_.self, serial_event_close{.closing = this});
    state_ = state::idle;
    if (master_.role.acting())
        start();
}

// ---- Messages to the mobility master

void dectmaster_mmreg::send_message(dect_message message) {
    if (is_up())
        registration_.send(std::move(message));
}

void dectmaster_mmreg::stop_transfer() {
    transferring_ = false;
    transfer_timer_.stop();
}

void dectmaster_mmreg::send_handsets() {
    transferring_ = false;
    mobility_batch batch(mobility_command::add, handsets_a_message);
    for (const dectendpoint* next = master_.users.handsets().next(last_sent_);
         next && !batch.full() && batch.add(mobility_entry(*next));
         next = master_.users.handsets().next(last_sent_))
        last_sent_ = next->ipei;
    const bool more = master_.users.handsets().next(last_sent_);
    if (!batch.handsets().empty())
        send_message(batch.take());
    if (!more)
        return users_complete();
    transferring_ = true;
    transfer_timer_.start(ticks_between_messages);
}

void dectmaster_mmreg::users_complete() {
    if (!transferring_ && master_.users.loaded())
        send_message(mobility_complete());
}

// ---- Messages from the mobility master

void dectmaster_mmreg::on_message(ras_event_tarvelonics_data& e) {
    const std::optional<dect_message> message = read_dect_message(e.data);
    if (const auto* answer = dect_message_as<mobmaster_response>(message))
        handle(*answer);
    else if (const auto* registration = dect_message_as<mobmaster_registration>(message))
        handle(*registration);
    else if (const auto* moved = dect_message_as<mobmaster_delete>(message))
        handle(*moved);
    else if (const auto* subscriptions = dect_message_as<mobmaster_subscriptions>(message))
        handle(*subscriptions);
    else if (const auto* standby = dect_message_as<mobmaster_delete_standby>(message))
        handle(*standby);
}

// Removes the name of the requesting radio, since that radio doesn't need it.
template <class Referral>
static Referral for_radio(Referral referral) {
    referral.radio = {};
    return referral;
}

void dectmaster_mmreg::send_to_radio(const text& name, dect_message message) {
    if (const dectmaster_reg* radio = master_.radios.find(name))
        master_.radios.send(*radio, std::move(message));
}

void dectmaster_mmreg::handle(const mobmaster_response& answer) {
    for (const handset_referral& handset : answer.handsets)
        handle(handset);
    for (const master_referral& other : answer.masters)
        send_to_radio(other.radio, referral_message{.masters = {for_radio(other)}});
    for (const mobmaster_cki& index : answer.indexes)
        send_to_radio(index.radio, cki_answer{.ipei = std::string(index.ipei.view()),
                                              .index = index.cki,
                                              .error = index.error});
}

// A handset that no master knows may subscribe in this system if one authentication code is valid
// for all handsets.
void dectmaster_mmreg::handle(const handset_referral& handset) {
    if (!handset.unknown)
        return send_to_radio(handset.radio, referral_message{.handsets = {for_radio(handset)}});
    const std::string ipei(handset.ipei.view());
    const dectmaster_reg* radio = master_.radios.find(handset.radio);
    if (!radio || !radio->registered())
        return;
    if (handset.ar_request && master_.users.roles().master &&
        master_.users.settings().ac_mode == dect_ac_mode::system)
        master_.users.subscriptions().update_subscription({.ipei = ipei}, radio->handle());
    else
        master_.radios.send(*radio, handset_reject{{ipei}});
}

void dectmaster_mmreg::handle(const mobmaster_registration& received) {
    constexpr size_t longest_error = 31;
    if (!is_up())
        return;
    state_ = received.accepted ? state::registered : state::refused;
    error_ = received.accepted ? text() : text(str::copy_utf8(received.error, longest_error));
}

void dectmaster_mmreg::handle(const mobmaster_delete& moved) {
    for (const std::string& ipei : moved.ipeis) {
        master_.locations.cancel(ipei, "duplicate");
        master_.users.handsets().delete_handset(ipei);
    }
}

void dectmaster_mmreg::handle(const mobmaster_subscriptions& received) {
    dect_subscriptions& subscriptions = master_.users.subscriptions();
    for (const handset_subscription& handset : received.handsets)
        if (handset.complete)
            subscriptions.end_request(handset.ipei);
        else
            subscriptions.subscription_request(handset.ipei);
}

void dectmaster_mmreg::handle(const mobmaster_delete_standby& received) {
    const ip_addr& standby = master_.standbys.address();
    if (!std::ranges::count(received.addresses, standby) || !master_.standbys.all().empty())
        return;
    master_.standbys.forget_address();
    master_.mobility.send_identity();
}

// ---- For the configuration page

static const char* why_idle(const master_role& role) {
    switch (role.mode()) {
    case master_mode::off:
        return "Master is disabled.";
    case master_mode::deployment:
        return "Master is in deployment mode.";
    case master_mode::standby:
        if (!role.acting())
            return "Standby Master is not active.";
        break;
    case master_mode::mirror:
        if (!role.acting())
            return "Mirror is not active.";
        break;
    case master_mode::active:
        break;
    }
    return "No connection to the Mobility Master.";
}

void dectmaster_mmreg::write_xml(xml_io& xml, xml_io::index info) const {
    if (is_up()) {
        xml.add_attrib_ip(info, "mm-reg", registered_at_);
        if (state_ == state::refused)
            xml.add_attrib(info, "mm-error", error_.c_str());
        return;
    }
    xml.add_attrib(info, "mm-status", why_idle(master_.role));
    if (reason_) {
        xml.add_attrib_hex(info, "mm-reason-code", reason_);
        xml.add_attrib(info, "mm-reason", dect_reason_text(reason_));
    }
}

} // namespace tarv_os
