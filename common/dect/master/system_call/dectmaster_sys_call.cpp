#include "common/dect/master/system_call/dectmaster_sys_call.h"

#include "common/dect/dect_registration.h"
#include "common/dect/master/handsets/idle_displays.h"
#include "common/dect/master/handsets/master_endpoints.h"
#include "common/dect/master/radios/dectmaster_reg.h"
#include "common/voip/ph_event.h"

namespace tarv_os {

constexpr std::string_view test_call_code = "*3852*";
constexpr size_t max_keys_at_once = 32;

dectmaster_sys_call::dectmaster_sys_call(master_context& master, const dectmaster_ep& caller,
                                         const dectmaster_reg& radio, uint16_t number)
    : serial(master.self, "DECTMASTER-SYS", number), master_(master), ipei_(caller.ipei()),
      radio_(radio.handle()) {
    trace = master.log.trace(master_trace::calls);
}

void dectmaster_sys_call::start(const dectmaster_reg& radio, serial* offered_by,
                                sig_event_setup& setup) {
    if (radio.stack() &&
        handset_.create_call(*radio.stack(), dect_call_options, "SYS-CALL", trace)) {
        handset_.create_facility_entity("SYS-FTY", trace);
        handset_.create_channel(channel_kind::audio, "SYS-CH");
    }
    send(serial_ref(offered_by), sig_event_accept{.taker = handset_.get_call()});
    if (!handset_.get_call())
        return released(handset_, far_);
    handset_.send(sig_event_setup_ack{
        .media = {.command = channels_command::select, .channel = any_channel}});
    offer_ = std::move(setup.media);
    caller_ = setup.cgpn;
    master_.displays.transmit(ipei_, radio_);
    if (setup.cdpn || master_.role.deploying())
        dialled({.cdpn = setup.cdpn});
    else
        play(call_signal::special_dial);
}

// ---- Digits

static bool is_star_prefix(std::string_view number) {
    return number == "*" || (number.starts_with(recall_key) && number.substr(1) == "*");
}

void dectmaster_sys_call::dialled(const sig_event_info& info) {
    if (phase_ != phase::dials)
        return;
    const std::string before(number_.digits());
    const std::string_view keys(reinterpret_cast<const char*>(info.keypad.data()),
                                std::min(info.keypad.size(), max_keys_at_once));
    number_.append(info.cdpn.digits());
    number_.append(keys);
    if (master_.role.deploying())
        return number_complete();

    // A login may replace this handset's endpoint.
    switch (master_.users.keypad_login(caller_, number_)) {
    case dectusers_if::login_result::logged_in:
        return login_complete();
    case dectusers_if::login_result::not_a_login:
        return number_complete();
    case dectusers_if::login_result::wait:
        break;
    }
    if (is_star_prefix(number_.digits()))
        play(call_signal::special_dial);
    else if (before.empty() || before == "*")
        play(call_signal::off);
}

void dectmaster_sys_call::number_complete() {
    if (signaling* test_calls = master_.neighbours.test_calls) {
        const bool is_code = number_.digits() == test_call_code;
        if (!master_.role.deploying() && !is_code && test_call_code.starts_with(number_.digits()))
            return;
        if ((master_.role.deploying() || is_code) &&
            call(*test_calls, {"TEST-CALL", "TEST-FTY", "TEST-CH"}, {}))
            return;
    }
    const dectmaster_ep* emergency = master_.endpoints.emergency();
    if (!emergency || !emergency->is_registered())
        return clear(call_signal::reorder);
    play(call_signal::off);
    if (!call(emergency->pbx().shared(), {"EM-CALL", "EM-FTY", "EM-CHANNEL"}, number_))
        clear(call_signal::reorder);
}

bool dectmaster_sys_call::call(shared_signaling on, const call_names& names, party_number called) {
    if (!far_.create_call(std::move(on), master_.call_options, names.call, trace))
        return false;
    far_.create_facility_entity(names.facilities, trace);
    far_.create_channel(channel_kind::audio, names.channel);
    offer_.command = channels_command::proposal;
    far_.send(sig_event_setup{.cdpn = std::move(called), .media = std::exchange(offer_, {})});
    return true;
}

void dectmaster_sys_call::play(uint8_t signal) {
    handset_.send(sig_event_info{.signal = {signal}});
}

void dectmaster_sys_call::clear(uint8_t signal) {
    if (std::exchange(phase_, phase::cleared) != phase::cleared)
        handset_.send(sig_event_disc{.cause = cause_ie::of(cause_normal), .signal = {signal}});
}

// ---- Login, which after the recall key waits for the registration at the PBX

void dectmaster_sys_call::login_complete() {
    if (!number_.digits().starts_with(recall_key))
        return clear(call_signal::confirm);
    phase_ = phase::awaits_login;
    play(call_signal::system2); // prompts for a login
    if (dectmaster_ep* endpoint = master_.endpoints.find(ipei_))
        endpoint->add(*this);
}

void dectmaster_sys_call::endpoint_changed(dectmaster_ep* replacement) {
    if (!replacement)
        clear(call_signal::reorder);
}

void dectmaster_sys_call::login_failed() {
    if (phase_ == phase::cleared)
        return;
    master_.users.handsets().unassign_handset(ipei_);
    clear(call_signal::reorder);
}

// A handset without a user can only log in a hot-desk user.
bool dectmaster_sys_call::offer_registration_up(const ras_event_registration_up& up) {
    if (!up.hot_desk)
        login_failed();
    return !up.hot_desk;
}

void dectmaster_sys_call::registration_up(const ras_event_registration_up&) {
    clear(call_signal::confirm);
}

void dectmaster_sys_call::registration_down(const ras_event_registration_down&) {
    login_failed();
}

// ---- Forwarding between the two sides

void dectmaster_sys_call::serial_event(serial* sender, event& e) {
    const bool is_handset = e.context() == handset_side;
    call_handle& own = is_handset ? handset_ : far_;
    call_handle& other = is_handset ? far_ : handset_;
    if (ended_ || !sender)
        return;
    if (e.is<ph_event_deactivate>())
        own.close_channel();
    else if (sender == own.channel())
        other.send_to_channel(std::move(e));
    else if (sender != own.get_call() || e.is<sig_event_accept_complete>())
        return;
    else if (e.is<sig_event_rel>())
        released(own, other);
    else if (auto* info = e.as<sig_event_info>(); info && is_handset && !far_.get_call())
        dialled(*info);
    else if (!e.is<sig_event_disc>())
        pass_on(own, other, e);
    else if (other.get_call())
        other.send(sig_event_disc{});
    else
        own.send(sig_event_rel{});
}

void dectmaster_sys_call::pass_on(call_handle& from, call_handle& to, event& e) {
    if (packet_list* facilities = sig_facilities_of(e); facilities && !facilities->empty())
        *facilities = to.encode(from.decode(*facilities));
    to.send(std::move(e));
}

void dectmaster_sys_call::released(call_handle& side, call_handle& other) {
    phase_ = phase::cleared;
    side.close();
    if (other.get_call())
        return other.send(sig_event_rel{});
    ended_ = true;
    stop_observing();
    send(master_.self, serial_event_close{.closing = this});
}

} // namespace tarv_os
