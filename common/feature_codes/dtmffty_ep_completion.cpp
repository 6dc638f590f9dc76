// Call completion: the user asks to be called back when a busy or absent party has become free.
#include "common/feature_codes/dtmffty_ep.h"
#include "common/os/kernel.h"
#include "common/voip/fty_event.h"
#include "common/voip/signaling.h"

namespace tarv_os {

std::vector<serial_ptr<dtmffty_call>> dtmffty_ep::present_calls() const {
    std::vector<serial_ptr<dtmffty_call>> present;
    for (dtmffty_call& call : calls_)
        present.emplace_back(&call);
    return present;
}

void dtmffty_ep::cc_request(dtmffty_call& call, completion when) {
    constexpr uint32_t until_accepted = 15 * ticks_per_second;
    cc_cancel();
    const bool no_reply = when == completion::on_no_reply;
    dtmffty_call& made = create_call();
    made.dialled_ = call.dialled_;
    made.awaits_activity_ = no_reply;
    made.link(call);
    // A network that can't forward can't complete calls either: the target's presence tells.
    event asked = fty_event_presence_subscribe{};
    if (!local_forwarding_)
        asked = fty_event_cc_request{no_reply, own_, {call.dialled_}, std::nullopt, true};
    send_request(made, purpose::completion_request,
                 {.cdpn = call.dialled_, .sending_complete = true}, event_list(std::move(asked)),
                 "CC-REQUEST");
    made.guard_.start(until_accepted);
}

bool dtmffty_ep::cc_cancel() {
    bool cancelled = false;
    for (dtmffty_call* call : present_calls()) {
        if (call->state_ == purpose::completion_request) {
            call->to_network(sig_event_rel{});
            cancelled = true;
        }
    }
    return cancelled;
}

void dtmffty_ep::cc_exec_check() {
    if (completion_target_ && std::ranges::none_of(calls_, &dtmffty_call::is_call_of_user))
        offer_recall(create_call(), std::exchange(completion_target_, {}), {});
}

void dtmffty_ep::cc_exec_remote(const party_number& target, const text& info) {
    dtmffty_call& made = create_call();
    made.channel_ = -1;
    made.completion_info_ = info;
    offer_recall(made, target, event_list(fty_event_tarvelonics_remote_control{}));
}

void dtmffty_ep::offer_recall(dtmffty_call& made, const party_number& target,
                              const std::vector<event>& facilities) {
    constexpr uint32_t until_answered = 30 * ticks_per_second;
    made.state_ = purpose::recall;
    made.dialled_ = target;
    made.user_setup({.cgpn = target,
                     .sending_complete = true,
                     .media = {.command = channels_command::request, .channel = -1},
                     .signal = {static_cast<uint8_t>(feature_signal::recall)}},
                    facilities, "CC-EXEC");
    made.guard_.start(until_answered);
}

} // namespace tarv_os
