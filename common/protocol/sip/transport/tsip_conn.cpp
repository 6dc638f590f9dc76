#include "common/protocol/sip/transport/tsip_conn.h"

#include <algorithm>

namespace tarv_os {

static uint64_t last_connection_number = 0;

tsip_conn::tsip_conn(tsip_direction direction, const sip_socket_addr& remote)
    : ref{++last_connection_number}, direction(direction), remote(remote) {}

tsip_conn_table::remote_key tsip_conn_table::key_of(const tsip_conn& connection) {
    return {connection.direction, connection.remote, connection.place_};
}

tsip_conn& tsip_conn_table::append(std::unique_ptr<tsip_conn> connection) {
    connection->place_ = ++last_place_;
    by_remote_[key_of(*connection)] = connection.get();
    auto& list = lists_[static_cast<size_t>(connection->direction)];
    return list.put_tail(std::move(connection));
}

std::unique_ptr<tsip_conn> tsip_conn_table::take_out(tsip_conn& connection) {
    by_remote_.erase(key_of(connection));
    return lists_[static_cast<size_t>(connection.direction)].remove(connection);
}

tsip_conn& tsip_conn_table::add(tsip_direction direction, const sip_socket_addr& remote) {
    tsip_conn& added = append(std::make_unique<tsip_conn>(direction, remote));
    by_number_[added.ref.number] = &added;
    return added;
}

void tsip_conn_table::move_to_end(tsip_conn& connection) {
    append(take_out(connection));
}

void tsip_conn_table::erase(tsip_conn& connection) {
    by_number_.erase(connection.ref.number);
    take_out(connection);
}

tsip_conn* tsip_conn_table::find(tsip_conn_ref ref) const {
    const auto found = by_number_.find(ref.number);
    return found == by_number_.end() ? nullptr : found->second;
}

std::vector<tsip_conn*> tsip_conn_table::find(tsip_direction direction,
                                              const sip_socket_addr& remote,
                                              uint16_t alt_port) const {
    std::vector<tsip_conn*> found;
    const auto collect = [&](const sip_socket_addr& wanted) {
        const auto end = by_remote_.upper_bound({direction, wanted, last_place_});
        for (auto at = by_remote_.lower_bound({direction, wanted, 0}); at != end; ++at)
            found.push_back(at->second);
    };
    collect(remote);
    if (alt_port && alt_port != remote.port) {
        collect({remote.addr, alt_port});
        std::ranges::sort(found, {}, &tsip_conn::place_);
    }
    return found;
}

std::vector<tsip_conn_ref> tsip_conn_table::all(tsip_direction direction) const {
    std::vector<tsip_conn_ref> refs;
    for (const tsip_conn& connection : lists_[static_cast<size_t>(direction)])
        refs.push_back(connection.ref);
    return refs;
}

} // namespace tarv_os
