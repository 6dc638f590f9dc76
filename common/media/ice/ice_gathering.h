// Gathers the local candidates of an ICE agent (RFC 5245, section 4.1).
#pragma once

#include "common/media/ice/ice_user.h"
#include "common/media/stun.h"

namespace tarv_os {

uint32_t ice_priority(candidate_type type, uint32_t local_preference, media_flow flow);

// Asks the STUN servers for the public addresses of the IPv4 sockets, and creates the candidates.
class ice_gathering {
public:
    ice_gathering(ice_sockets& sockets, const ice_settings& settings, const labelled_trace& trace,
                  bool t38)
        : sockets_(sockets), settings_(settings), trace_(trace), flows_(t38 ? 3 : 2) {}

    bool query_servers(); // false if there is no server to ask
    bool retransmit();    // false after the last retransmission
    // Returns true once a server has answered for all sockets.
    bool receive(const media_arrival& arrival, const packet& message);

    void add_candidates(candidate_section& audio, candidate_section& t38);
    uint16_t port_of(ip_family family, media_flow flow) const; // 0 if there is no such socket

private:
    struct binding {
        stun_transaction transaction{};
        packet request;    // empty once it was answered
        media_port base;   // local address at which the answer arrived
        media_port mapped; // address reported by the server
    };
    using bindings = std::array<binding, 3>; // indexed by media_flow

    void send_open_requests(size_t server);
    void add_address(const ip_addr& addr, uint32_t preference, candidate_section& audio,
                     candidate_section& t38);
    void add_stream(candidate_section& to, media_flow flow, const ip_addr& addr,
                    uint32_t preference);

    ice_sockets& sockets_;
    const ice_settings& settings_;
    const labelled_trace& trace_;
    const size_t flows_;
    std::array<bindings, 2> servers_;
    // Answers of the first server that has answered for all sockets.
    const bindings* answers_ = nullptr;
    int retransmissions_ = 0;
    // Number of components so far. It gives each component a different preference.
    uint32_t components_ = 0;
};

} // namespace tarv_os
