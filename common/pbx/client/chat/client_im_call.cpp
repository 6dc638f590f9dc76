#include "common/pbx/client/chat/client_im_call.h"

#include "common/pbx/client/chat/client_im_session.h"

namespace tarv_os {

void pbx_client_im_call::join(pbx_client_im_session& chat, uint32_t id) {
    chat_ = &chat;
    id_ = id;
}

bool pbx_client_im_call::call(pbx_user& user, const sig_party& target) {
    leg_ = im_call(user, *this, target);
    if (leg_)
        remote_.copy(leg_->remote());
    return leg_;
}

void pbx_client_im_call::attach(pbx_im_session& offered) {
    leg_ = &offered;
    offered.add_ep(*this);
    if (leg_) // the chat may have ended during add_ep()
        im_state_changed(offered, im_state::alerting);
}

void pbx_client_im_call::accept() {
    if (leg_)
        leg_->accept(*this);
}

// A party that leaves an offered chat without accepting it rejects the offer.
cause_ie pbx_client_im_call::own_cause() const {
    const bool rejects = direction_ == direction::incoming && state_ == im_state::alerting;
    return rejects ? cause_ie::of(cause_call_rejected) : cause_ie();
}

void pbx_client_im_call::clear() {
    cause_ = own_cause().value();
    if (leg_)
        leg_->remove_ep(*this, own_cause());
}

void pbx_client_im_call::leave() {
    if (pbx_im_session* left = std::exchange(leg_, nullptr))
        left->leave(*this, own_cause());
}

void pbx_client_im_call::send(fty_event_im_message message) const {
    if (leg_)
        leg_->send(*this, std::move(message));
}

void pbx_client_im_call::im_state_changed(pbx_im_session& session, im_state state) {
    state_ = state;
    remote_.copy(session.remote());
    leg_ = &session;
    if (state == im_state::down) {
        leg_ = nullptr;
        if (!cause_) // else the party has rejected the offer, which may go on elsewhere
            cause_ = session.state().cause().value();
    }
    chat_->state_changed(*this);
}

void pbx_client_im_call::im_recv(const fty_event_im_message& message) {
    chat_->receive(*this, message);
}

} // namespace tarv_os
