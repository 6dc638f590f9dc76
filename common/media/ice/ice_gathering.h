// The own candidates of an ICE agent (RFC 5245, section 4.1).
#pragma once

#include "common/media/ice/ice_user.h"
#include "common/media/stun.h"

namespace tarv_os {

uint32_t ice_priority(candidate_type type, uint32_t local_preference, media_flow flow);

// Asks the STUN servers how the IPv4 sockets look from outside, and makes the candidates.
class ice_gathering {
public:
    ice_gathering(ice_sockets& sockets, const ice_settings& settings, const labelled_trace& trace,
                  bool t38)
        : sockets_(sockets), settings_(settings), trace_(trace), flows_(t38 ? 3 : 2) {}

    bool ask_servers(); // false: there is nobody to ask
    bool ask_again();   // false: it has been done often enough
    // True: one server has told all.
    bool receive(const media_arrival& arrival, const packet& message);

    void add_candidates(candidate_section& audio, candidate_section& t38);
    uint16_t port_of(ip_family family, media_flow flow) const; // 0 without that socket

private:
    struct question {
        stun_transaction transaction{};
        packet request;    // none once it is answered
        media_port base;   // where the answer came in
        media_port mapped; // what it said
    };
    using questions = std::array<question, 3>; // by flow

    void send_open_questions(size_t server);
    void add_address(const ip_addr& addr, uint32_t preference, candidate_section& audio,
                     candidate_section& t38);
    void add_stream(candidate_section& to, media_flow flow, const ip_addr& addr,
                    uint32_t preference);

    ice_sockets& sockets_;
    const ice_settings& settings_;
    const labelled_trace& trace_;
    const size_t flows_;
    std::array<questions, 2> servers_;
    const questions* answers_ = nullptr; // of the server that has told all
    int repetitions_ = 0;
    uint32_t components_ = 0; // so many have got a preference, which differs for each
};

} // namespace tarv_os
