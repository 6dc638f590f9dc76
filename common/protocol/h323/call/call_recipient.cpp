#include "common/protocol/h323/call/call_recipient.h"

#include "common/os/debug.h"
#include "common/protocol/h323/call/h323_call.h"
#include "common/protocol/h323/call/h323_call_user.h"
#include "common/protocol/h323/provider/h323_signaling.h"
#include "common/voip/media/channels.h"

namespace tarv_os {

void call_recipient::offer(const sig_event_setup& setup) {
    h323_call_users& users = call_.signaling().users();
    for (h323_call_user& listener : users.listeners())
        offer_to(listener, setup);
    if (is_offered())
        return;
    offer_to(users.rejecting_user(), setup);
    call_.send(users.rejecting_user(), sig_event_accept{});
}

void call_recipient::offer_to(h323_call_user& listener, sig_event_setup setup) {
    if (!listener.has_option(call_option::h245_tunneling) ||
        !listener.has_option(call_option::faststart)) {
        setup.media.faststart = {};
        setup.media.command = channels_command::select;
        if (setup.media.channels)
            channels_packet_set_type(setup.media.channels, channels_type::h323);
    }
    listeners_.push_back(&listener);
    listener.add_offer(call_, std::move(setup));
}

bool call_recipient::answer(const h323_call_user& listener, h323_call_user* accepting,
                            sig_event_accept& accept) {
    if (!std::erase(listeners_, &listener))
        return false;
    if (accepting)
        hand_over(*accepting);
    else if (!is_offered())
        refuse(accept);
    return true;
}

void call_recipient::hand_over(h323_call_user& accepting) {
    listeners_.clear();
    accepting.adopt(call_);
    for (event& e : std::exchange(waiting_, {}))
        accepting.send_bound(std::move(e));
    if (!call_.has_ended())
        return;
    accepting.close_channel();
    accepting.release(std::move(call_.data().release));
}

void call_recipient::refuse(sig_event_accept& accept) {
    waiting_.clear();
    if (call_.has_ended())
        call_.delete_if_unused();
    else if (accept.connect)
        call_.handle(sig_event_conn{.user_user = std::move(accept.user_user),
                                    .facilities = std::move(accept.facilities)});
    else
        call_.handle(sig_event_rel{.cause = accept.cause,
                                   .user_user = std::move(accept.user_user),
                                   .facilities = std::move(accept.facilities)});
}

// ---- User

h323_call_user* call_recipient::user() const {
    return user_;
}

bool call_recipient::exists() const {
    return user_ || is_offered();
}

void call_recipient::set_user(h323_call_user& user) {
    user_ = &user;
}

void call_recipient::on_user_closed() {
    user_ = nullptr;
    call_.channel().stop_waiting();
    call_.release_without_user();
}

void call_recipient::deliver(event e) {
    if (user_)
        user_->send_bound(std::move(e));
    else if (is_offered())
        waiting_.push_back(std::move(e));
    else
        debug::printf("receive_event %x ignored", e.number());
}

} // namespace tarv_os
