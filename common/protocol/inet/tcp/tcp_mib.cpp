#include "common/protocol/inet/tcp/tcp_mib.h"

#include "common/protocol/inet/tcp/tcp_socket.h"

namespace tarv_os {

namespace {

constexpr uint32_t van_jacobson = 4; // value of tcpRtoAlgorithm

// Converts the index of a row in the table of connections: interface, remote address, local
// address, remote port, local port.
socket_key connection_key(mib2_table::row row) {
    row.resize(11);
    return {.local_port = static_cast<uint16_t>(row[10]),
            .local_addr = ip_addr::v4(row[5], row[6], row[7], row[8]),
            .if_num = static_cast<int>(row[0]),
            .remote_port = static_cast<uint16_t>(row[9]),
            .remote_addr = ip_addr::v4(row[1], row[2], row[3], row[4])};
}

std::optional<mib2_table::row> connection_row(const ip_socket* socket) {
    if (!socket)
        return {};
    mib2_table::row row{static_cast<uint32_t>(socket->if_num)};
    for (const ip_addr& address : {socket->remote_addr, socket->local_addr})
        row.insert(row.end(), address.v4_bytes(), address.v4_bytes() + 4);
    row.insert(row.end(), {socket->remote_port, socket->local_port});
    return row;
}

std::optional<mib_var> connection_cell(const ip_socket* found, uint32_t column) {
    if (!found)
        return {};
    const tcp_state state = static_cast<const tcp_socket*>(found)->state();
    const mib_var columns[] = {
        mib_integer(static_cast<uint32_t>(state == tcp_state::init ? tcp_state::listen : state)),
        mib_address(ip_addr::v4(found->local_addr.v4_bytes())), mib_integer(found->local_port),
        mib_address(ip_addr::v4(found->remote_addr.v4_bytes())), mib_integer(found->remote_port)};
    return columns[column - 1];
}

} // namespace

tcp_mib::tcp_mib(const socket_table& sockets)
    : before_table_(mib2_group::tcp, 1, retransmitted_segments,
                    {{1, mib_type::integer, van_jacobson},
                     {2, mib_type::integer},
                     {3, mib_type::integer},
                     {4, mib_type::integer},
                     {now_established, mib_type::gauge}}),
      behind_table_(mib2_group::tcp, in_errors, out_resets),
      connections_(
          mib2_group::tcp, 13, 5,
          [&sockets](const mib2_table::row& after) {
              return connection_row(after.empty() ? sockets.first()
                                                  : sockets.after(connection_key(after)));
          },
          [&sockets](const mib_cell& cell) {
              return connection_cell(sockets.find(connection_key(cell.row)), cell.column);
          }) {}

void tcp_mib::count_reset() {
    count(out_segments);
    count(out_resets);
}

void tcp_mib::count_step(tcp_state from, tcp_state to) {
    const auto stands = [](tcp_state state) {
        return state == tcp_state::established || state == tcp_state::close_wait;
    };
    before_table_[now_established] += stands(to) - stands(from);
    if (from == tcp_state::init && to != tcp_state::closed)
        count(to == tcp_state::syn_sent ? active_opens : passive_opens);
    else if (to == tcp_state::closed && stands(from))
        count(established_resets);
    else if (to == tcp_state::closed &&
             (from == tcp_state::syn_sent || from == tcp_state::syn_received))
        count(attempt_fails);
}

void tcp_mib::register_mib(serial& agent, serial& stack) const {
    connections_.register_mib(agent, stack);
}

std::optional<mib_binding> tcp_mib::lookup(const mib_request& request) const {
    if (request.code == connections_.code())
        return connections_.lookup(request);
    for (const mib2_scalars* scalars : {&before_table_, &behind_table_})
        if (request.code == scalars->code())
            return scalars->lookup(request);
    return {};
}

} // namespace tarv_os
