// A party in a chat.
#pragma once

#include "common/os/retire.h"
#include "common/pbx/watch/pbx_im_session.h"

namespace tarv_os {

class pbx_client_im_session;

// Owned by its chat.
class pbx_client_im_call final : public retirable, private pbx_im_session_ep {
public:
    MEM_CLASS(pbx_client_im_call, "pbx_client_im_call")
    enum class direction : uint8_t { outgoing, incoming };

    explicit pbx_client_im_call(direction from) : direction_(from) {}

    // Call this first, and again when the party moves to another chat.
    void join(pbx_client_im_session& chat, uint32_t id);

    uint32_t id() const { return id_; }
    direction from() const { return direction_; }
    im_state state() const { return state_; }
    const endpoint_addr& remote() const { return remote_; }
    uint8_t cause() const { return cause_; } // why the party's connection ended

    // False if the party can't be reached.
    bool call(pbx_user& user, const sig_party& target);
    void attach(pbx_im_session& offered); // the party has opened the chat
    void accept();
    void clear(); // ends the connection, and notifies the chat
    void leave(); // ends the connection without notifying the chat
    void send(fty_event_im_message message) const;

private:
    void im_state_changed(pbx_im_session& session, im_state state) override;
    void im_recv(const fty_event_im_message& message) override;
    cause_ie own_cause() const;

    const direction direction_;
    pbx_client_im_session* chat_ = nullptr;
    uint32_t id_ = 0;
    pbx_im_session* leg_ = nullptr; // null while disconnected
    im_state state_ = im_state::down;
    endpoint_addr remote_;
    uint8_t cause_ = 0;
};

} // namespace tarv_os
