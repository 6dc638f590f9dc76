// Executes the codes that a user dials.
#include "common/feature_codes/dtmffty_ep.h"
#include "common/lib/str.h"
#include "common/voip/fty_event.h"
#include "common/voip/signaling.h"

namespace tarv_os {

constexpr uint32_t no_park_position = UINT32_MAX;

static uint32_t park_position_of(const feature_match& code) {
    const char digit = code.parameter(0)[0];
    return str::is_digit(digit) ? digit - '0' : no_park_position;
}

static party_number number_parameter(const feature_match& code, size_t n) {
    constexpr size_t max_digits = 30;
    return {party_number::unknown, code.parameter(n).substr(0, max_digits)};
}

// Returns the list entry that the key selects: 0 to 9, then * and #. Other keys select the first.
static std::string chosen_entry(const std::string& list, char key) {
    const size_t place = std::string_view("0123456789*#").find(key);
    const size_t index = place == std::string_view::npos ? 0 : place;
    const auto entries = str::split(list);
    return std::string(index < entries.size() ? entries[index] : "");
}

// ---- Pickup and park

static void pick_up(const feature_user& user, dtmffty_call& call, sig_party at, uint32_t position) {
    user.phone.create_call().send_request(
        {.label = "PICK-REQ",
         .why = dtmffty_call::purpose::pickup,
         .asking = &call,
         .setup = user.own_setup(),
         .facilities = event_list(fty_event_cp_pick_req{.picking_up = user.own,
                                                        .retrieve_address = std::move(at),
                                                        .park_position = position})});
}

static void park_other_call(const feature_user& user, dtmffty_call& call,
                            const feature_match& code) {
    dtmffty_call* other = user.calls.last();
    while (other && (other == &call || other->state() != dtmffty_call::purpose::ordinary ||
                     other->partner()))
        other = user.calls.previous(*other);
    if (!other)
        return;
    if (user.cfg.remotecc())
        return other->park(call,
                           fty_event_cisco_remotecc_request{remotecc_facility::soft_key, "Park"});
    const sig_party own = user.own;
    other->park(call, fty_event_cp_park{.parking = own,
                                        .parked_to = code.which == feature::park_to
                                                         ? sig_party{number_parameter(code, 1)}
                                                         : own,
                                        .park_position = park_position_of(code)});
}

// ---- Other services

static void call_service(const feature_user& user, dtmffty_call& call, const feature_match& code) {
    std::string uri =
        code.parameters.empty() ? "" : chosen_entry(user.cfg.service_uris(), code.parameter(0)[0]);
    if (uri.empty())
        return;
    if (code.which == feature::suria)
        uri += "-" + code.parameter(1);
    call.call_service(user.phone.create_call(), uri);
}

static bool press_softkey(const feature_user& user, const feature_match& code) {
    const std::string key = chosen_entry(user.cfg.softkeys(), code.parameter(0)[0]);
    if (!user.cfg.remotecc() || key.empty())
        return false;
    user.phone.create_call().send_request(
        {.label = "SOFTKEY-EVENT",
         .setup = {.cdpn = user.own.number, .sending_complete = true},
         .facilities =
             event_list(fty_event_cisco_remotecc_request{remotecc_facility::soft_key, key})});
    return true;
}

// ---- Codes

static void change_forwarding(dtmffty_ep& of, dtmffty_call& call, const feature_match& code,
                              forwarding when, bool on) {
    if (of.user().forwards_locally)
        call.send_result(of.local_feature(code));
    else if (on)
        of.forwarding().cf_activate(call, when, code.parameter(0));
    else
        of.forwarding().cf_deactivate(call, when);
}

static void run_code(dtmffty_ep& of, dtmffty_call& call, const feature_match& code) {
    using enum feature;
    using enum forwarding;
    const feature which = code.which;
    const feature_user& user = of.user();
    switch (which) {
    case cfu:
    case cfu0:
        return change_forwarding(of, call, code, unconditional, which == cfu);
    case cfb:
    case cfb0:
        return change_forwarding(of, call, code, busy, which == cfb);
    case cfnr:
    case cfnr0:
        return change_forwarding(of, call, code, no_reply, which == cfnr);
    case clr:
        if (!user.forwards_locally)
            for (const forwarding when : all_forwardings)
                of.forwarding().cf_deactivate(call, when);
        [[fallthrough]];
        // clang-format off
    case pin: case lock: case lock0: case dnd: case dnd0: case dnd_int: case dnd_int0: case dnd_ext:
    case dnd_ext0: case cw: case cw0: case logout: case clir: case clir0:
        // clang-format on
        return call.send_result(of.local_feature(code));
    case pick_grp:
        return pick_up(user, call, {.name = ucs2_text(u"*")}, no_park_position);
    case pick_dir:
        return pick_up(user, call, {number_parameter(code, 0)}, no_park_position);
    case park:
    case park_to:
        return park_other_call(user, call, code);
    case park0:
        return pick_up(user, call, user.own, park_position_of(code));
    case park_to0:
        return pick_up(user, call, {number_parameter(code, 1)}, park_position_of(code));
    case grp:
    case grp0:
        if (!user.settings.group)
            return call.send_result(false);
        return of.forwarding().forward_group(call, which == grp);
    case cc0:
        return call.send_result(of.completion().cc_cancel());
    case mwi0:
        return of.messages().update(0);
    case nclir:
    case nclir0:
        of.hide_next_call(which == nclir);
        return call.send_result(true);
    case suri:
    case suria:
        return call_service(user, call, code);
    case ic:
        return user.phone.create_call().intercept(call, user.own.number, code.parameter(0));
    case ic0:
        return user.phone.create_call().intercept(call, user.own.number, std::nullopt);
    case softkey:
        if (!code.parameters.empty())
            call.send_result(press_softkey(user, code));
        return;
    case cc:
        return;
    }
}

bool dtmffty_ep::execute(dtmffty_call& call, const party_number& dialled) {
    constexpr size_t max_digits = 63;
    const auto code = user_.cfg.match(dialled.digits().substr(0, max_digits));
    if (!code || code->incomplete)
        return code.has_value();
    if (has_feature("lock") && code->which != feature::lock && code->which != feature::lock0) {
        call.to_user(sig_event_rel{});
        return false;
    }
    call.to_user(sig_event_setup_ack{.media = {.command = channels_command::select}});
    run_code(*this, call, *code);
    // The mwi0 code is also the number of the mailbox, so call it.
    return code->which != feature::mwi0;
}

} // namespace tarv_os
