// The TCP and TLS connections of a transport.
#pragma once

#include "common/lib/certificate_names.h"
#include "common/lib/list.h"
#include "common/os/serial_ptr.h"
#include "common/protocol/inet/socket.h"
#include "common/protocol/inet/unauthenticated_peers.h"
#include "common/protocol/inet/unread_answers.h"
#include "common/protocol/sip/transport/sip_protocol.h"
#include "common/protocol/sip/transport/sip_stream.h"

#include <map>
#include <unordered_map>

namespace tarv_os {

class sip_transaction;

enum class tsip_direction : uint8_t { incoming, outgoing };

struct tsip_listed : list_element {};

// A connection ends with its socket, unless it is permanent. The context of the socket is the
// number of the connection.
class tsip_conn : public tsip_listed, public unauthenticated_peer {
public:
    MEM_CLASS(tsip_conn, "tsip_conn");

    enum class states : uint8_t { closed, accepted, connecting, connected, shutting_down };

    struct queued_message {
        packet data;
        serial_ptr<sip_transaction> transaction;
    };

    tsip_conn(tsip_direction direction, const sip_socket_addr& remote);

    const tsip_conn_ref ref;
    const tsip_direction direction;
    const sip_socket_addr remote;

    states state = states::closed;
    bool permanent = false;
    serial_ptr<socket> stream_socket;
    sip_stream received;
    std::vector<queued_message> send_queue; // messages to send when the connection is up
    std::string host;                       // name of the host to which we connect
    // Names in the peer's certificate. Before the certificate arrives, the host to which we
    // connect.
    certificate_names peer;
    uint32_t last_activity = 0; // uptime in seconds; 0 means that it is never idle
    sip_transport_error error = sip_no_transport_error;
    bool has_sent_message = false; // true after the peer has sent a complete message
    int unfinished_rounds = 0;     // number of checks since the last complete message
    unread_answers unread;
    bool aborted = false;

private:
    friend class tsip_conn_table;
    uint64_t place_ = 0; // position of the connection in its list
};

// Owns the connections, in one list for each direction.
class tsip_conn_table {
public:
    // Creates a connection and appends it to the list for its direction.
    tsip_conn& add(tsip_direction direction, const sip_socket_addr& remote);
    void move_to_end(tsip_conn& connection);
    void erase(tsip_conn& connection);

    bool empty() const { return by_number_.empty(); }
    tsip_conn* find(tsip_conn_ref ref) const; // returns null if the connection is closed
    // Finds the connections to an address, with one of two port numbers, in the order of their
    // list. 0 means that there is no second port.
    std::vector<tsip_conn*> find(tsip_direction direction, const sip_socket_addr& remote,
                                 uint16_t alt_port = 0) const;
    // Returns the connections in the order of their list. While you loop over the result,
    // connections may be added, removed or moved.
    std::vector<tsip_conn_ref> all(tsip_direction direction) const;

private:
    // Key of a connection: direction, remote address, and position in the list.
    using remote_key = std::tuple<tsip_direction, sip_socket_addr, uint64_t>;

    static remote_key key_of(const tsip_conn& connection);
    tsip_conn& append(std::unique_ptr<tsip_conn> connection);
    std::unique_ptr<tsip_conn> take_out(tsip_conn& connection);

    std::array<owning_list<tsip_conn, tsip_listed>, 2> lists_; // one list for each direction
    std::unordered_map<uint64_t, tsip_conn*> by_number_;
    std::map<remote_key, tsip_conn*> by_remote_;
    uint64_t last_place_ = 0;
};

} // namespace tarv_os
