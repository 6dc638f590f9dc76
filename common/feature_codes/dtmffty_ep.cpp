#include "common/feature_codes/dtmffty_ep.h"

#include "common/lib/str.h"
#include "common/voip/alias_list.h"
#include "common/voip/fty_event.h"
#include "common/voip/ras_event.h"

namespace tarv_os {

dtmffty_ep::dtmffty_ep(dtmffty_cfg& cfg, forwards where, facility_encoding how)
    : user_{cfg, *this, where == forwards::locally, how} {}

dtmffty_ep::~dtmffty_ep() {
    release_calls();
}

void dtmffty_ep::release_calls() {
    const auto left = user_.present_calls();
    user_.calls.clear();
    // Clear the user's list of calls first: a call that ends also affects the calls that are in the
    // list.
    for (dtmffty_call* call : left)
        call->endpoint_gone();
    for (dtmffty_call* call : left) {
        call->to_network(sig_event_rel{});
        call->to_user(sig_event_rel{});
    }
}

// ---- Registration

void dtmffty_ep::registered(const ras_event_registration_up& up) {
    sig_party& own = user_.own = {};
    for (const alias_entry& alias : alias_list_entries(up.alias)) {
        if (alias.type == alias_type::e164 && !own.number)
            own.number = party_number(party_number::unknown, alias.value);
        else if (alias.type == alias_type::h323 && !own.name)
            own.name = ucs2_text(alias.name());
    }
    messages_.load_mwi();
    if (!user_.forwards_locally)
        forwarding_.cf_interrogate();
    messages_.interrogate_mwi();
    forwarding_.sync_forwarding();
    if (dnd_is_on())
        indicate(indication::do_not_disturb, indicated::number_only);
    registration_text(up.diversion);
}

void dtmffty_ep::registration_text(const text& from_registrar) {
    if (from_registrar)
        show_diversion_message(from_registrar);
    else
        clear_indication(indication::diversion_message);
}

void dtmffty_ep::show_diversion_message(std::string_view message) {
    if (user_.cfg.display_disabled())
        return;
    for (const std::string_view name : {"diversion-message=", "absence-reason="}) {
        if (!message.starts_with(name) || message.size() == name.size())
            continue;
        const std::string_view quoted = message.substr(name.size());
        if (quoted.size() > 2)
            show_text(indication::diversion_message, quoted.substr(1, quoted.size() - 2));
        else
            clear_indication(indication::diversion_message);
    }
}

// ---- Permitted numbers and tones

bool dtmffty_ep::dnd_is_on() {
    return has_feature("dnd-int") || has_feature("dnd-ext");
}

bool dtmffty_ep::dial_allowed(const party_number& dialled) {
    if (!has_feature("lock"))
        return true;
    const std::string_view digits = dialled.digits();
    bool lists_denied = false, denied = false, allowed = false;
    for (std::string_view item : str::split(user_.settings.lock_exceptions)) {
        const bool denies = item.starts_with('!');
        item.remove_prefix(denies);
        lists_denied |= denies;
        (denies ? denied : allowed) |= item.starts_with(digits) || digits.starts_with(item);
    }
    return allowed || (lists_denied && !denied);
}

void dtmffty_ep::mark_dial_tone(sig_event_setup_ack& ack) {
    if (forwarding_.marks_dial_tone() || status_shown_ || dnd_is_on())
        ack.signal = {call_signal::special_dial};
}

// ---- Events outside of calls

void dtmffty_ep::incoming_signalling(dtmffty_call& call, const std::vector<event>& events) {
    sig_event_rel release;
    for (const event& e : events)
        if (!on_signal(call, e))
            release.cause = cause_ie::of(cause_service_not_implemented);
    call.to_network(std::move(release));
}

bool dtmffty_ep::on_signal(dtmffty_call& call, const event& e) {
    if (e.is<fty_event_diverting_leg4>()) {
        if (!user_.forwards_locally)
            forwarding_.cf_interrogate();
    } else if (const auto* waiting = e.as<fty_event_mwi_activate>()) {
        if (waiting->number && !messages_.any())
            messages_.update(1);
    } else if (const auto* cleared = e.as<fty_event_mwi_deactivate>()) {
        if (cleared->callback_request != mwi_callback::wanted)
            messages_.update(0);
    } else if (const auto* message = e.as<fty_event_tarvelonics_message>()) {
        return show_message(*message);
    } else if (const auto* request = e.as<fty_event_cisco_remotecc_request>()) {
        on_remote_control(call, *request);
    } else {
        return false;
    }
    return true;
}

// A message from the user to the same user sets the status line.
bool dtmffty_ep::show_message(const fty_event_tarvelonics_message& message) {
    if (user_.cfg.display_disabled())
        return true;
    if (message.from.name != message.to.name || message.kind != 0)
        return false;
    if (const std::string body = message.data.str(); body == "\n")
        clear_indication(indication::status);
    else
        show_text(indication::status, body);
    return true;
}

void dtmffty_ep::on_remote_control(dtmffty_call& call,
                                   const fty_event_cisco_remotecc_request& request) {
    constexpr size_t max_status = 50;
    switch (request.kind) {
    case remotecc_facility::status_line:
        return remote_control(call, request);
    case remotecc_facility::initiate_call:
        return completion_.cc_exec_remote(party_number::from_text(request.text1.view()),
                                          request.text2);
    case remotecc_facility::hunt_group_login:
        return request.number1 ? clear_indication(indication::diversion_message)
                               : indicate(indication::diversion_message, indicated::hunt_group_off);
    case remotecc_facility::forward_all:
        if (!user_.own.number)
            user_.own.number = call.dialled();
        status_shown_ = request.number2 || !request.text2.empty();
        if (request.number2) // calls are forwarded to the voice mail
            indicate(indication::status, indicated::voice_mail);
        else if (status_shown_)
            show_text(
                indication::status,
                str::copy_utf8(lib_string("%n >%s", user_.own.number, request.text2), max_status));
        else
            clear_indication(indication::status);
    }
}

} // namespace tarv_os
