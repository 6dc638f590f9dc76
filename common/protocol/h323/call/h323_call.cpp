// The engine that leads a call from state to state.
#include "common/protocol/h323/call/h323_call.h"

#include "common/os/debug.h"
#include "common/protocol/h323/call/h323_call_user.h"
#include "common/protocol/h323/channel/h323_channel.h"
#include "common/protocol/h323/provider/h323.h"
#include "common/protocol/h323/provider/h323_signaling.h"

namespace tarv_os {

constexpr uint32_t error_signaling_timeout = 0x60004;

static uint32_t ticks_in(h323_call_state state) { // 0: as long as it takes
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

// ---- Life

h323_call::h323_call(h323_signaling& signaling, q931_reference reference)
    : serial("H323_CALL", mem_stamp_of_block(this), signaling.provider().options().h225_trace,
             signaling.owner()),
      signaling_(signaling), reference_(reference) {
    data_.own_peer = settings().own_peer;
}

h323_call::~h323_call() {
    leave_connection();
    drop_ras_request();
    if (srtp_budget_)
        kernel::free_mips(srtp_budget_);
}

void h323_call::describe(const void* object, packet& into) {
    const auto& it = *static_cast<const h323_call*>(object);
    into.put_tail(lib_string("state=%i user=%x", it.state_, it.user_ ? it.user_->level() : 0));
}

const h323_settings& h323_call::settings() const {
    return signaling_.settings();
}

void h323_call::finish() {
    ended_ = true;
    deferred_.clear();
    drop_ras_request();
    if (connection_ && !is_incoming() && !settings().keeps_connections() && !connection_->kept)
        connection_->shut_down();
    leave_connection();
    delete_if_forsaken();
    signaling_.calls().ended(*this);
}

void h323_call::delete_if_forsaken() {
    if (ended_ && !user_ && !offers_.are_open())
        send(signaling_.provider(), sig_event_delete{this});
}

// ---- Its connection, its user

static h323_socket::call_key key_of(const h323_call& call) {
    return {call.is_incoming() ? h323_socket::direction::in : h323_socket::direction::out,
            call.reference().length ? call.reference().value : uint16_t{0xffff}};
}

void h323_call::use_connection(h323_socket& connection) {
    connection_ = &connection;
    sockets_ = connection.provider();
    peer_ = connection.peer();
    connection.join(key_of(*this), *this);
}

void h323_call::leave_connection() {
    if (h323_socket* left = std::exchange(connection_, nullptr))
        left->leave(key_of(*this), *this);
}

void h323_call::lose_connection() {
    leave_connection();
    handle(sig_event_ll_disc{});
}

void h323_call::set_user(h323_call_user& user) {
    user_ = &user;
}

void h323_call::lose_user() {
    user_ = nullptr;
    lose_channel();
    delete_if_forsaken();
}

void h323_call::lose_channel() {
    if (awaits_channel_)
        send(*this, sig_event_channel_initialized{});
}

bool h323_call::has_option(uint32_t option) const {
    return user_ && user_->has_option(option);
}

h323_channel* h323_call::channel() const {
    return user_ ? user_->channel() : nullptr;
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
    if (awaits_channel_)
        return handle_while_waiting(std::move(e));

    call_input in(std::move(e));
    if (auto* info = in.e.as<sig_event_info>())
        data_.take_digits(*info);
    const bool timeout = in.is<sig_event_timeout>();
    const h323_call_state before = state_;
    if (channel())
        channel()->collect_messages();
    const row verdict = run(in);
    const h323_call_state next = verdict ? *verdict : by_default(in);
    enter(next);
    if (timeout && next != before && before != h323_call_state::disconnect_request &&
        before != h323_call_state::overlap_receiving)
        report_error(error_signaling_timeout,
                     lib_string("Signaling Timeout(%u->%u)", before, next));
    if (channel())
        channel()->flush_messages();
    if (state_ == h323_call_state::null && !ended_)
        finish();
}

void h323_call::handle_while_waiting(event e) {
    if (e.is<sig_event_channel_initialized>()) {
        awaits_channel_ = false;
        return replay();
    }
    const auto* received = e.as<sig_event_receive>();
    if (e.is<sig_event_disc, sig_event_rel, sig_event_ll_disc>() ||
        (received && received->message.type == q931_type::release_complete))
        close_channel();
    if (const auto* offer = e.as<sig_event_channels>(); offer && channel()) {
        const call_media& media = offer->media;
        if (media.channels && channel()->h245_user_channels(media))
            return;
        if (!media.channels && media.command == channels_command::none)
            channel()->h245_init(); // no media will come
    }
    deferred_.push_back(std::move(e));
}

h323_call::row h323_call::run(call_input& in) {
    switch (state_) {
    case h323_call_state::null:
        return in_null(in);
    case h323_call_state::call_initiated:
        return in_call_initiated(in);
    case h323_call_state::overlap_sending:
        return in_overlap_sending(in);
    case h323_call_state::outgoing_proceeding:
        return in_outgoing_proceeding(in);
    case h323_call_state::call_delivered:
        return in_call_delivered(in);
    case h323_call_state::call_present:
        return in_call_present(in);
    case h323_call_state::call_received:
        return in_call_received(in);
    case h323_call_state::incoming_proceeding:
        return in_incoming_proceeding(in);
    case h323_call_state::active:
        return in_active(in);
    case h323_call_state::disconnect_request:
        return in_disconnect_request(in);
    case h323_call_state::disconnect_indication:
        return in_disconnect_indication(in);
    case h323_call_state::overlap_receiving:
        return in_overlap_receiving(in);
    case h323_call_state::outgoing_admission:
        return in_outgoing_admission(in);
    case h323_call_state::admission_incomplete:
        return in_admission_incomplete(in);
    case h323_call_state::disengage:
        return in_disengage(in);
    case h323_call_state::connecting:
        return in_connecting(in);
    case h323_call_state::release_wait:
        return in_release_wait(in);
    case h323_call_state::incoming_admission:
        return in_incoming_admission(in);
    case h323_call_state::independent_connecting:
        return in_independent_connecting(in);
    case h323_call_state::independent_connected:
        return in_independent_connected(in);
    case h323_call_state::independent_waiting:
        return in_independent_waiting(in);
    }
    return {};
}

// ---- States

void h323_call::enter(h323_call_state next) {
    if (trace)
        debug::printf("%s.%u init_state(%u->%u)", name(), level(), state_, next);
    if (next == state_)
        return;
    state_ = next;
    retries_ = 0;
    changed_in_replay_ = true;
    start_timer();
    if (state_ != h323_call_state::null && !awaits_channel_)
        replay();
}

void h323_call::start_timer() {
    if (const uint32_t ticks = ticks_in(state_))
        timer_.start(ticks);
    else
        timer_.stop();
}

h323_call_state h323_call::defer(call_input& in, h323_call_state next) {
    deferred_.push_back(std::move(in.e));
    return next;
}

void h323_call::replay() {
    if (std::exchange(replaying_, true))
        return;
    do {
        changed_in_replay_ = false;
        for (event& e : std::exchange(deferred_, {}))
            handle(std::move(e));
    } while (changed_in_replay_ && !awaits_channel_);
    replaying_ = false;
}

} // namespace tarv_os
