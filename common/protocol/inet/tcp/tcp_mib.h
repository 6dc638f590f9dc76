// The group "tcp" of MIB-II (RFC 1213).
#pragma once

#include "common/protocol/inet/core/mib2.h"
#include "common/protocol/inet/core/socket_table.h"
#include "common/protocol/inet/tcp/tcp_state.h"

namespace tarv_os {

class tcp_mib {
public:
    enum counter : uint8_t {
        active_opens = 5,
        passive_opens,
        attempt_fails,
        established_resets,
        now_established,
        in_segments,
        out_segments,
        retransmitted_segments,
        in_errors = 14,
        out_resets,
    };

    explicit tcp_mib(const socket_table& sockets);

    void count(counter which) { ++(which < in_errors ? before_table_ : behind_table_)[which]; }
    void count_reset();
    void count_step(tcp_state from, tcp_state to);

    // Registers only the table of connections.
    void register_mib(serial& agent, serial& stack) const;
    std::optional<mib_binding> lookup(const mib_request& request) const;

private:
    mib2_scalars before_table_;
    mib2_scalars behind_table_;
    mib2_table connections_;
};

} // namespace tarv_os
