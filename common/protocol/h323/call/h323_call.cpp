// The state machine that all calls share.
#include "common/protocol/h323/call/h323_call.h"

#include "common/os/debug.h"
#include "common/protocol/h323/call/h323_call_user.h"
#include "common/protocol/h323/channel/h323_channel.h"
#include "common/protocol/h323/provider/h323.h"
#include "common/protocol/h323/provider/h323_signaling.h"

namespace tarv_os {

constexpr uint32_t error_unexpected_message = 0x60001, error_status_inquiry = 0x60002,
                   error_connection_failed = 0x60003, error_signaling_timeout = 0x60004;

static uint32_t ticks_in(h323_call_state state) { // 0: no limit
    using enum h323_call_state;
    static constexpr std::pair<h323_call_state, uint32_t> limits[] = {
        {call_initiated, 1200},    {disconnect_request, 1500},
        {overlap_receiving, 6000}, {outgoing_admission, 50},
        {disengage, 50},           {connecting, 500},
        {release_wait, 200},       {incoming_admission, 50},
        {independent_waiting, 2}};
    const auto found = std::ranges::find(limits, state, [](auto& limit) { return limit.first; });
    return found == std::end(limits) ? 0 : found->second;
}

call_input::call_input(event from) : e(std::move(from)) {
    if (const auto* received = e.as<sig_event_receive>())
        message.emplace(received->message);
}

// ---- Lifetime

h323_call::h323_call(h323_signaling& signaling, q931_reference reference)
    : serial("H323_CALL", mem_stamp_of_block(this), signaling.provider().options().h225_trace,
             signaling.owner()),
      signaling_(signaling), reference_(reference) {
    data_.same_vendor = settings().same_vendor;
}

void h323_call::describe(const void* object, packet& into) {
    const auto& it = *static_cast<const h323_call*>(object);
    const h323_call_user* user = it.recipient_.user();
    into.put_tail(lib_string("state=%i user=%x", it.state_, user ? user->level() : 0));
}

const h323_settings& h323_call::settings() const {
    return signaling_.settings();
}

bool h323_call::has_option(uint32_t option) const {
    const h323_call_user* user = recipient_.user();
    return user && user->has_option(option);
}

void h323_call::report_error(uint32_t code, std::string_view message) {
    if (h323_call_user* user = recipient_.user())
        user->report_error(code, message);
}

void h323_call::finish() {
    ended_ = true;
    deferred_.clear();
    admission_.drop_ras_request();
    connection_.end();
    delete_if_unused();
    signaling_.calls().ended(*this);
}

void h323_call::delete_if_unused() {
    if (ended_ && !recipient_.exists())
        send(signaling_.provider(), sig_event_delete{this});
}

void h323_call::release_without_user() {
    const auto is_release = [](const event& e) { return e.is<sig_event_disc, sig_event_rel>(); };
    if (ended_)
        delete_if_unused();
    else if (state_ != h323_call_state::disengage && std::ranges::none_of(deferred_, is_release))
        handle(sig_event_rel{.cause = cause_ie::of(cause_normal)});
}

// ---- Events

void h323_call::serial_event(serial*, event& e) {
    handle(std::move(e));
}

void h323_call::serial_timeout(context_t) {
    handle(sig_event_timeout{});
}

void h323_call::handle(event e) {
    if (ended_)
        return;
    if (channel_.is_awaited()) {
        if (e.is<sig_event_channel_initialized>()) {
            channel_.initialized();
            replay();
        } else if (!channel_.handle_while_awaited(e)) {
            defer(std::move(e));
        }
        return;
    }

    call_input in(std::move(e));
    if (auto* info = in.e.as<sig_event_info>())
        data_.collect_digits(*info);
    const bool timeout = in.is<sig_event_timeout>();
    const h323_call_state before = state_;
    if (h323_channel* channel = channel_.get())
        channel->collect_messages();
    const verdict found = step(in);
    const h323_call_state next = found ? *found : by_default(in);
    enter(next);
    if (timeout && next != before && before != h323_call_state::disconnect_request &&
        before != h323_call_state::overlap_receiving)
        report_error(error_signaling_timeout,
                     lib_string("Signaling Timeout(%u->%u)", before, next));
    if (h323_channel* channel = channel_.get())
        channel->flush_messages();
    if (state_ == h323_call_state::null && !ended_)
        finish();
}

// ---- States

void h323_call::enter(h323_call_state next) {
    trace("%s.%u init_state(%u->%u)", name(), level(), state_, next);
    if (next == state_)
        return;
    state_ = next;
    if (h323_channel* channel = channel_.get(); channel && next == h323_call_state::active)
        channel->answered();
    changed_in_replay_ = true;
    start_timer();
    if (state_ != h323_call_state::null && !channel_.is_awaited())
        replay();
}

void h323_call::start_timer() {
    if (const uint32_t ticks = ticks_in(state_))
        timer_.start(ticks);
    else
        timer_.stop();
}

void h323_call::prolong_timer() {
    if (timer_.running())
        start_timer();
}

h323_call_state h323_call::defer(call_input& in, h323_call_state next) {
    defer(std::move(in.e));
    return next;
}

void h323_call::replay() {
    if (std::exchange(replaying_, true))
        return;
    do {
        changed_in_replay_ = false;
        for (event& e : std::exchange(deferred_, {}))
            handle(std::move(e));
    } while (changed_in_replay_ && !channel_.is_awaited());
    replaying_ = false;
}

// ---- Shared by all states

// Handles input that the current state doesn't expect.
h323_call_state h323_call::by_default(call_input& in) {
    using enum q931_type;
    if (in.is<sig_event_ll_disc>()) {
        const h323_call_state next = fail(cause_channel_unavailable);
        report_error(error_connection_failed, "Signaling TCP failed");
        return next;
    }
    if (in.is(status_enquiry)) {
        messages_.status(static_cast<uint8_t>(state_));
        report_error(error_status_inquiry, "Status Inquiry");
        return state_;
    }
    if (!in.message ||
        in.is(release_complete, notify, q931_type::information, q931_type::status, escape))
        return state_;

    messages_.release_complete();
    if (data_.release.cause.empty())
        data_.release.cause = in.message->rel().cause;
    const h323_call_state next = end_at_once();
    if (state_ != h323_call_state::disconnect_request && state_ != h323_call_state::disengage &&
        state_ != h323_call_state::release_wait)
        report_error(error_unexpected_message,
                     lib_string("Unexpected Message(%x), State=%u", in.message->type(), state_));
    return next;
}

h323_call_state h323_call::fail(uint8_t cause) {
    data_.set_cause(cause);
    return end_at_once();
}

// While a call is still being offered, it has no call user. The call user that accepts it later
// then receives the release.
h323_call_state h323_call::end_at_once() {
    channel_.close();
    admission_.disengage_if_admitted();
    if (h323_call_user* user = recipient_.user())
        user->release(std::move(data_.release));
    return h323_call_state::null;
}

} // namespace tarv_os
