#include "common/feature_codes/feature_completion.h"

#include "common/os/kernel.h"
#include "common/voip/fty_event.h"
#include "common/voip/signaling.h"

namespace tarv_os {

void feature_completion::cc_request(dtmffty_call& failed, on reason) {
    constexpr uint32_t until_accepted = 15 * ticks_per_second;
    cc_cancel();
    const bool no_reply = reason == on::no_reply;
    const party_number target = failed.dialled();
    // A network without call forwarding has no call completion either. In such a network, watch the
    // target's presence instead.
    event asked = fty_event_presence_subscribe{};
    if (!user_.forwards_locally)
        asked = fty_event_cc_request{.no_reply = no_reply,
                                     .party_a = user_.own,
                                     .party_b = {target},
                                     .retain_signalling = true};
    dtmffty_call& made = user_.phone.create_call();
    made.send_request({.label = "CC-REQUEST",
                       .why = dtmffty_call::purpose::completion,
                       .asking = &failed,
                       .setup = {.cdpn = target, .sending_complete = true},
                       .facilities = event_list(std::move(asked)),
                       .on_answer = [this, target, awaits_activity = no_reply](
                                        dtmffty_call& request, const event& answer) mutable {
                           on_answer(request, answer, target, awaits_activity);
                       }});
    made.release_after(until_accepted);
}

bool feature_completion::cc_cancel() {
    bool cancelled = false;
    for (dtmffty_call* call : user_.present_calls()) {
        if (call->state() == dtmffty_call::purpose::completion) {
            call->to_network(sig_event_rel{});
            cancelled = true;
        }
    }
    return cancelled;
}

// Returns true if the notifications show that the target is free. A target that didn't answer must
// first have been on the phone: its other contacts may be "free" all the time.
static bool target_is_free(const std::vector<event>& facilities, bool still_rings,
                           bool& awaits_activity) {
    const auto talks = [](const event& e) {
        const auto* seen = e.as<fty_event_presence_notify>();
        return seen && seen->activity == presence::on_the_phone;
    };
    if (std::ranges::any_of(facilities, talks)) {
        // A target that still rings may be active only because of the user's own call. Then keep
        // waiting.
        awaits_activity &= still_rings;
        return false;
    }
    return !awaits_activity &&
           std::ranges::any_of(facilities, &event::is<fty_event_presence_notify>);
}

void feature_completion::on_answer(dtmffty_call& request, const event& answer,
                                   const party_number& target, bool& awaits_activity) {
    constexpr uint32_t longest_wait = 3600 * ticks_per_second;
    if (answer.is<sig_event_conn>()) {
        request.release_after(longest_wait);
        if (request.partner())
            request.partner()->play(call_signal::confirm);
    }
    const auto* facility = answer.as<sig_event_facility>();
    if (!facility)
        return;
    const std::vector<event> facilities = request.decode_network_facility(facility->facilities);
    const bool is_free =
        user_.forwards_locally
            ? target_is_free(facilities, request.partner(), awaits_activity)
            : std::ranges::any_of(facilities, &event::is<fty_event_cc_exec_possible>);
    if (!is_free)
        return;
    if (!free_target_)
        free_target_ = target;
    request.to_network(sig_event_rel{});
    cc_exec_check();
}

void feature_completion::cc_exec_check() {
    if (free_target_ && std::ranges::none_of(user_.calls, &dtmffty_call::is_call_of_user))
        user_.phone.create_call().recall(std::exchange(free_target_, {}));
}

void feature_completion::cc_exec_remote(const party_number& target, const text& info) {
    user_.phone.create_call().recall(target, info);
}

} // namespace tarv_os
