#include "common/protocol/dummysig/dummysig.h"

namespace tarv_os {

dummysig_call_user::dummysig_call_user(sig& endpoint, const char* name, bool trace)
    : call(name, endpoint.level(), trace, endpoint.owner()), endpoint(endpoint) {}

dummysig_call_user::~dummysig_call_user() {
    std::erase(endpoint.listeners, this);
    refuse_offers();
}

static const char* yes_or_no(bool flag) {
    return flag ? "true " : "false";
}

void dummysig_call_user::describe(const void* object, packet& into) {
    const auto& user = *static_cast<const dummysig_call_user*>(object);
    into.put_tail(lib_string(
        "dummysig_call_user: type %16s | channel state %i | channel %p | channel control "
        "pending %u | rx rel pending %s | rx rel sent %s | %s | name %s",
        user.endpoint.kind_name(), user.channel_state_, user.channel(), user.controls_pending_,
        yes_or_no(user.releasing_), yes_or_no(user.released_), user.cause_.text(), user.name()));
    if (!user.call_)
        return;
    into.put_tail(lib_string("\r\n%t", 21));
    dummysig_call::describe(user.call_.get(), into);
}

void dummysig_call_user::serial_event(serial*, event& e) {
    using user = dummysig_call_user;
    if (dispatch<&user::on_close, &user::on_listen, &user::on_listen_cancel, &user::on_accept,
                 &user::on_control_ack>(*this, e))
        return;
    if (!call_)
        call_ = std::make_unique<dummysig_call>(endpoint, this);
    call_->handle(e);
}

void dummysig_call_user::serial_timeout(context_t) {
    call_->proceed();
}

// ---- The media channel

serial* dummysig_call_user::create_channel(int kind, serial& user, context_t context,
                                           const char* name, uint32_t) {
    serial* made =
        modman::create_channel(endpoint.channel_type(kind), user, context, name, nullptr);
    if (!made)
        return nullptr;
    if (!channel())
        channel_ = made;
    if (endpoint.kind() == dummysig_kind::soap)
        send_control(*made, {});
    return made;
}

packet dummysig_call_user::channels() const {
    auto* media = channel() ? tarv_os::get_interface<channel_ctrl>(*channel()) : nullptr;
    return media ? media->make_channels({.dtmf = true}) : packet();
}

void dummysig_call_user::connect_channel() {
    if (!channel() || channel_state_ != channel_state::idle)
        return;
    channel_state_ = channel_state::connected;
    endpoint.send(channel_, channel_event_connect{.second = 16});
}

void dummysig_call_user::disconnect_channel() {
    if (!channel())
        return;
    channel_state_ = channel_state::disconnected;
    endpoint.send(channel_, channel_event_disconnect{});
}

bool dummysig_call_user::control_channel(const octets& data) {
    if (!channel() || channel_state_ == channel_state::disconnected)
        return false;
    send_control(*channel(), data);
    return true;
}

void dummysig_call_user::send_control(serial& channel, const octets& data) {
    ++controls_pending_;
    send(channel, channel_event_control::of(data));
}

void dummysig_call_user::on_control_ack(channel_event_control_ack&) {
    if (controls_pending_)
        --controls_pending_;
    if (releasing_)
        send_release();
    else if (call_)
        call_->channel_answered();
}

// The module manager deletes the media channel to be closed. That may be a newer channel than
// `channel_`.
void dummysig_call_user::on_close(serial_event_close& e) {
    send(modman::manager(), e);
    if (!channel() || e.closing != channel())
        return;
    channel_ = {};
    send_release();
}

// ---- Clearing

void dummysig_call_user::release(const cause_ie& cause) {
    cause_ = cause;
    releasing_ = true;
    send_release();
}

void dummysig_call_user::send_release() {
    if (!releasing_ || channel() || controls_pending_)
        return;
    releasing_ = false;
    if (!std::exchange(released_, true))
        call_->send(sig_event_rel{.cause = cause_});
}

// ---- Offered calls

void dummysig_call_user::on_listen(sig_event_listen&) {
    if (!std::ranges::count(endpoint.listeners, this))
        endpoint.listeners.push_back(this);
}

void dummysig_call_user::on_listen_cancel(sig_event_listen_cancel&) {
    std::erase(endpoint.listeners, this);
    refuse_offers();
    send_bound(sig_event_listen_cancel_complete{});
}

void dummysig_call_user::offer(dummysig_call& call, event setup) {
    offers_.push_back(&call);
    send_bound(std::move(setup));
}

void dummysig_call_user::withdraw(const dummysig_call& call) {
    std::ranges::replace(offers_, &call, nullptr);
}

// Withdrawn offers keep their place in the queue, because the call layer may still answer them.
void dummysig_call_user::refuse_offers() {
    for (dummysig_call*& offered : offers_)
        if (dummysig_call* refused = std::exchange(offered, nullptr))
            refused->refused_by(*this, {});
}

// The call layer answers offers in the order in which it received them.
void dummysig_call_user::on_accept(sig_event_accept& e) {
    if (offers_.empty())
        return;
    dummysig_call* offered = offers_.front();
    offers_.pop_front();
    dummysig_call_user* accepting = endpoint.find(e.taker);
    if (offered && accepting)
        accepting->adopt(endpoint.untaken_calls.remove(*offered));
    else if (offered)
        offered->refused_by(*this, e.cause);
    else if (accepting)
        accepting->refuse_late_accept();
}

void dummysig_call_user::adopt(std::unique_ptr<dummysig_call> taken) {
    call_ = std::move(taken);
    send_bound(sig_event_accept_complete{});
    call_->accepted_by(*this);
}

void dummysig_call_user::refuse_late_accept() {
    if (channel())
        send(*channel(), channel_event_disconnect{});
    if (!std::exchange(released_, true))
        send_bound(sig_event_rel{});
}

} // namespace tarv_os
