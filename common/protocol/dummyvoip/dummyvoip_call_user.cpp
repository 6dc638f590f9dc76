#include "common/os/debug.h"
#include "common/protocol/dummyvoip/dummyvoip.h"

namespace tarv_os {

dummyvoip_call_user::dummyvoip_call_user(dummyvoip_signaling& line, uint32_t order,
                                         const char* name, bool trace)
    : call(name, 0, trace, line.owner()), line(line), order(order) {}

dummyvoip_call_user::~dummyvoip_call_user() {
    watch("_dummyvoip_call_user");
    if (channel_)
        channel_->call_gone();
    if (line.listener() == this)
        line.set_listener(nullptr);
}

serial* dummyvoip_call_user::create_channel(int, serial& user, context_t context, const char* name,
                                            uint32_t) {
    if (channel_)
        channel_->call_gone();
    channel_ = new dummyvoip_channel(name, *this);
    channel_->bind(user, context);
    return channel_;
}

void dummyvoip_call_user::serial_event(serial*, event& e) {
    using user = dummyvoip_call_user;
    dispatch<&user::on_close, &user::on_listen, &user::on_listen_cancel, &user::on_accept,
             &user::on_call_event<sig_event_setup>, &user::on_call_event<sig_event_call_proc>,
             &user::on_call_event<sig_event_alert>, &user::on_call_event<sig_event_conn>,
             &user::on_call_event<sig_event_channels>, &user::on_call_event<sig_event_disc>,
             &user::on_call_event<sig_event_rel>, &user::on_call_event<sig_event_facility>>(*this,
                                                                                            e);
}

template <class E>
void dummyvoip_call_user::on_call_event(E& e) {
    if (!state_)
        state_ = std::make_unique<dummyvoip_call_state>(line, this);
    state_->on(e);
}

void dummyvoip_call_user::on_listen(sig_event_listen&) {
    line.set_listener(this);
}

void dummyvoip_call_user::on_listen_cancel(sig_event_listen_cancel&) {
    if (line.listener() == this)
        line.set_listener(nullptr);
    send_bound(sig_event_listen_cancel_complete{});
}

void dummyvoip_call_user::on_accept(sig_event_accept& e) {
    line.accept(e.taker);
}

void dummyvoip_call_user::adopt(std::unique_ptr<dummyvoip_call_state> offered) {
    state_ = std::move(offered);
    state_->accepted_by(*this);
}

// SIG_REL is sent only after the call layer has deleted the channel.
void dummyvoip_call_user::release(const cause_ie& cause) {
    if (!channel_) {
        send_bound(sig_event_rel{.cause = cause});
        unbind();
        return;
    }
    state_->media.reset();
    releasing_ = true;
    channel_->deactivate();
}

void dummyvoip_call_user::on_close(serial_event_close& e) {
    auto* closing = alive_as<dummyvoip_channel>(e.closing);
    if (closing && !closing->has_call()) { // the call has a newer channel
        delete closing;
    } else if (closing && closing == channel_) {
        delete std::exchange(channel_, nullptr);
        if (releasing_)
            release({});
    }
}

} // namespace tarv_os
