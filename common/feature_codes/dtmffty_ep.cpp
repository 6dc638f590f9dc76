#include "common/feature_codes/dtmffty_ep.h"

#include "common/lib/str.h"
#include "common/voip/alias_list.h"
#include "common/voip/fty_event.h"
#include "common/voip/ras_event.h"

namespace tarv_os {

dtmffty_ep::dtmffty_ep(dtmffty_cfg& cfg, feature_settings settings, forwards where, facilities how)
    : settings(std::move(settings)), cfg_(cfg), local_forwarding_(where == forwards::locally),
      converts_facilities_(how == facilities::convert) {}

dtmffty_ep::~dtmffty_ep() {
    const auto left = present_calls();
    calls_.clear();
    for (dtmffty_call* call : left) // first, since the end of one touches others
        call->endpoint_ = nullptr;
    for (dtmffty_call* call : left) {
        call->to_network(sig_event_rel{});
        call->to_user(sig_event_rel{});
    }
}

// ---- Registration

void dtmffty_ep::registered(const ras_event_registration_up& up) {
    own_ = {};
    for (const alias_entry& alias : alias_list_entries(up.alias)) {
        if (alias.type == alias_type::e164 && !own_.number)
            own_.number = party_number(party_number::unknown, alias.value);
        else if (alias.type == alias_type::h323 && !own_.name)
            own_.name = ucs2_text(alias.name());
    }
    load_mwi();
    if (!local_forwarding_)
        cf_interrogate();
    interrogate_mwi();
    sync_forwarding();
    if (does_not_disturb())
        indicate(indication::do_not_disturb, 0);
    registration_text(up.diversion);
}

void dtmffty_ep::registration_text(const text& from_registrar) {
    if (from_registrar)
        show_diversion_message(from_registrar);
    else
        clear_indication(indication::diversion_message);
}

// ---- Forwarding

const char* dtmffty_ep::item_of(forwarding when) {
    return std::array{"cfu", "cfb", "cfnr"}[static_cast<size_t>(when)];
}

void dtmffty_ep::set_forwarded(forwarding when, bool on) {
    if (forwarded(when) != on)
        on ? forwarding_on() : forwarding_off();
    forwarded(when) = on;
}

void dtmffty_ep::sync_forwarding() {
    using enum forwarding;
    if (local_forwarding_) {
        const std::optional<std::string> always = get_feature(item_of(unconditional));
        set_forwarded(unconditional, always.has_value());
        for (const forwarding when : {busy, no_reply})
            set_forwarded(when, has_feature(item_of(when)));
        if (always)
            show_forwarding({party_number::unknown, *always});
    }
    check_interception();
}

// ---- What the user may dial, and hears

bool dtmffty_ep::does_not_disturb() {
    return has_feature("dnd-int") || has_feature("dnd-ext");
}

bool dtmffty_ep::dial_allowed(const party_number& dialled) {
    if (!has_feature("lock"))
        return true;
    const std::string_view digits = dialled.digits();
    bool lists_denied = false, denied = false, allowed = false;
    for (std::string_view item : comma_items(settings.lock_exceptions)) {
        const bool denies = item.starts_with('!');
        item.remove_prefix(denies);
        lists_denied |= denies;
        (denies ? denied : allowed) |= item.starts_with(digits) || digits.starts_with(item);
    }
    return allowed || (lists_denied && !denied);
}

bool dtmffty_ep::special_dial_tone() {
    return forwarded(forwarding::unconditional) || forwarded(forwarding::busy) || status_shown_ ||
           group_flag_ || does_not_disturb();
}

// ---- The display

void dtmffty_ep::show_diversion_message(std::string_view message) {
    if (cfg_.display_disabled())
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

void dtmffty_ep::show_forwarding(const party_number& to) {
    const auto shown = [](const party_number& number) {
        constexpr uint8_t international_or_e164 = 0x11;
        const bool plus = number.digit_count() && number.octet3() & international_or_e164;
        return lib_string("%s%s", plus ? "+" : "", number.digits());
    };
    show_text(indication::forwarding, shown(own_.number) + " >" + shown(to));
}

// ---- Waiting messages

void dtmffty_ep::load_mwi() {
    mwi_ = {};
    const std::string stored = get_feature("mwi").value_or("");
    size_t at = 0;
    for (uint8_t* counter : {&mwi_.changes, &mwi_.acknowledged, &mwi_.count}) {
        *counter = static_cast<uint8_t>(str::to_decimal(stored.substr(at)).value_or(0));
        if ((at = stored.find(':', at) + 1) == 0)
            return;
    }
}

void dtmffty_ep::store_mwi() {
    constexpr size_t max_digits = 31;
    const unsigned mode = cfg_.mwi_mode();
    if (mode < 1 || mode > 6)
        return;
    std::string number;
    if (mwi_.count)
        number = mode == 3 || mode == 4 || mode == 6 ? str::copy(own_.number.digits(), max_digits)
                                                     : cfg_.mwi_notify();
    set_feature("mwi",
                lib_string("%u:%u:%u:%s", mwi_.changes, mwi_.acknowledged, mwi_.count, number));
}

void dtmffty_ep::count_messages(uint8_t count) {
    if (count != mwi_.count)
        mwi_set(count);
}

void dtmffty_ep::mwi_set(uint8_t count) {
    mwi_.changes += std::exchange(mwi_.count, count) != count;
    store_mwi();
}

void dtmffty_ep::mwi_acknowledge(uint8_t changes) {
    mwi_.acknowledged = changes;
    store_mwi();
}

// ---- What the network says outside of calls

void dtmffty_ep::incoming_signalling(dtmffty_call& call, const std::vector<event>& events) {
    sig_event_rel release;
    for (const event& e : events)
        if (!take_signal(call, e))
            release.cause = cause_ie::of(cause_service_not_implemented);
    call.to_network(std::move(release));
}

bool dtmffty_ep::take_signal(dtmffty_call& call, const event& e) {
    if (e.is<fty_event_diverting_leg4>()) {
        if (!local_forwarding_)
            cf_interrogate();
    } else if (const auto* waiting = e.as<fty_event_mwi_activate>()) {
        if (waiting->number && !mwi_.count)
            count_messages(1);
    } else if (const auto* heard = e.as<fty_event_mwi_deactivate>()) {
        if (heard->callback_request != 1)
            count_messages(0);
    } else if (const auto* message = e.as<fty_event_tarvelonics_message>()) {
        return show_message(*message);
    } else if (const auto* request = e.as<fty_event_cisco_remotecc_request>()) {
        take_remote_control(call, *request);
    } else {
        return false;
    }
    return true;
}

// A message of the user to himself sets his status line.
bool dtmffty_ep::show_message(const fty_event_tarvelonics_message& message) {
    if (cfg_.display_disabled())
        return true;
    if (message.from.name != message.to.name || message.kind != 0)
        return false;
    if (const std::string body = message.data.str(); body == "\n")
        clear_indication(indication::status);
    else
        show_text(indication::status, body);
    return true;
}

void dtmffty_ep::take_remote_control(dtmffty_call& call,
                                     const fty_event_cisco_remotecc_request& request) {
    constexpr size_t max_status = 50;
    switch (request.kind) {
    case remotecc_facility::status_line:
        return remote_control(call, request);
    case remotecc_facility::initiate_call:
        return cc_exec_remote(party_number::from_text(request.text1.view()), request.text2);
    case remotecc_facility::hunt_group_login:
        return request.number1 ? clear_indication(indication::diversion_message)
                               : indicate(indication::diversion_message, 2);
    case remotecc_facility::forward_all:
        if (!own_.number)
            own_.number = call.dialled_;
        status_shown_ = request.number2 || !request.text2.empty();
        if (request.number2) // to the voice mail
            indicate(indication::status, 1);
        else if (status_shown_)
            show_text(indication::status,
                      str::copy_utf8(lib_string("%n >%s", own_.number, request.text2), max_status));
        else
            clear_indication(indication::status);
    }
}

} // namespace tarv_os
