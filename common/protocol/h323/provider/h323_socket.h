// One connection for call signalling, with the calls that use it.
#pragma once

#include "common/lib/list.h"
#include "common/os/serial_ptr.h"
#include "common/protocol/h323/h323_forward.h"
#include "common/protocol/h323/transport_address.h"
#include "common/protocol/inet/socket.h"
#include "common/protocol/inet/unauthenticated_peers.h"
#include "common/protocol/inet/unread_answers.h"

#include <map>

namespace tarv_os {

struct h323_owned_socket : list_element {};

// A signaling owns this object until the connection has ended. The object can move to another
// signaling while events are waiting, so events refer to it by its number in the module.
class h323_socket : public h323_owned_socket, public unauthenticated_peer {
public:
    MEM_CLASS(h323_socket, "h323_socket")

    enum class direction : uint8_t { in, out };

    // A call that the peer has begun and one of ours may have the same reference value.
    struct call_key {
        direction begun;
        uint16_t reference;
        friend auto operator<=>(const call_key&, const call_key&) = default;
    };

    h323_socket(h323_signaling& owner, socket_provider& provider, direction made,
                const transport_address& peer);
    ~h323_socket();

    socket* create(uint32_t options, const char* name); // null if the provider can't create one
    void move_to(h323_signaling& owner);
    void on_event(event& e); // may delete this object

    void send_tpkt(packet message); // waits until the connection is up
    void shut_down();
    void abort();

    void keep(); // calls to an endpoint need it, so it stays open between calls
    bool is_kept() const { return kept_; }

    void join(call_key key, h323_call& call);
    void leave(call_key key, const h323_call& call);
    h323_call* find_call(call_key key) const;

    context_t number() const { return number_; }
    direction made() const { return made_; }
    bool is_shutting_down() const { return shutdown_sent_; }
    socket_provider* provider() const { return provider_; }
    const transport_address& peer() const { return peer_; } // the called or calling address
    // The actual addresses of the socket's two ends.
    transport_address local_end() const;
    transport_address remote_end() const;
    const text& certified_name() const { return certified_name_; } // name in a trusted certificate
    void set_trace(bool on);

private:
    void on_accepted(socket_event_accept_complete& e);
    void on_connected(socket_event_connect_complete& e);
    void on_received(socket_event_recv_result& e);
    void on_sent(socket_event_send_result&);
    void on_ended(socket_event_shutdown& e);
    void ask_for_header() { ask_for(0); }
    void ask_for(int body_length);
    void send_waiting();
    void add_if_idle();
    void update_buffered_bytes();
    std::vector<serial_ptr<h323_call>> calls() const;

    h323_signaling* owner_;
    serial_ptr<socket_provider> provider_;
    serial_ptr<socket> connection_;
    const context_t number_;
    const direction made_;
    const transport_address peer_;
    text certified_name_;

    bool connected_ = false;
    bool shutdown_sent_ = false;
    bool kept_ = false;
    int body_length_ = 0; // requested from the socket; 0 while a header is expected
    queue waiting_;
    unread_answers unread_;
    std::multimap<call_key, h323_call*> calls_; // each call removes itself
};

} // namespace tarv_os
