#include "common/protocol/inet/core/socket_table.h"

#include "common/protocol/inet/core/ip_socket.h"

#include <cstring>
#include <endian.h>

namespace tarv_os {

static std::pair<uint64_t, uint64_t> address_words(const ip_addr& address, bool is_ip6) {
    uint64_t words[2];
    std::memcpy(words, address.bytes.data(), sizeof words);
    const uint64_t front = le64toh(words[0]), back = le64toh(words[1]);
    if (!is_ip6)
        return {back >> 32, 0};
    constexpr uint64_t ipv4_any = 0xffff0000;
    return {front, !front && back == ipv4_any ? 0 : back};
}

socket_table::rank socket_table::rank_of(const socket_key& key) const {
    const auto [local_front, local_back] = address_words(key.local_addr, is_ip6_);
    const auto [remote_front, remote_back] = address_words(key.remote_addr, is_ip6_);
    return {key.local_port,  local_front,  local_back, key.if_num,
            key.remote_port, remote_front, remote_back};
}

ip_socket* socket_table::at(map::const_iterator place) const {
    return place == sockets_.end() ? nullptr : place->second;
}

void socket_table::enter(ip_socket& socket) {
    const rank wanted = rank_of(socket.key());
    auto before = sockets_.lower_bound(wanted);
    if (before != sockets_.end() && before->first == wanted)
        ++before;
    socket.in_table.table_ = this;
    socket.in_table.at_ = sockets_.emplace_hint(before, wanted, &socket);
}

void socket_table::membership::leave() {
    if (table_)
        std::exchange(table_, nullptr)->sockets_.erase(at_);
}

ip_socket* socket_table::find(const socket_key& key) const {
    const rank wanted = rank_of(key);
    const auto found = sockets_.lower_bound(wanted);
    return found != sockets_.end() && found->first == wanted ? found->second : nullptr;
}

ip_socket* socket_table::find_first(std::initializer_list<socket_key> keys) const {
    for (const socket_key& key : keys)
        if (ip_socket* found = find(key))
            return found;
    return nullptr;
}

std::vector<ip_socket*> socket_table::sharers_of(const ip_socket& holder) const {
    std::vector<ip_socket*> sharers;
    if (holder.in_table.table_ != this)
        return sharers;
    const map::const_iterator held = holder.in_table.at_;
    for (auto next = std::next(held); next != sockets_.end() && next->first == held->first; ++next)
        sharers.push_back(next->second);
    return sharers;
}

bool socket_table::has_local_port(uint16_t port) const {
    const auto found = sockets_.lower_bound({.local_port = port});
    return found != sockets_.end() && found->first.local_port == port;
}

ip_socket* socket_table::first() const {
    return at(sockets_.begin());
}

ip_socket* socket_table::after(const socket_key& key) const {
    return at(sockets_.upper_bound(rank_of(key)));
}

std::vector<ip_socket*> socket_table::holders() const {
    std::vector<ip_socket*> all;
    const rank* last = nullptr;
    for (const auto& [key, socket] : sockets_)
        if (const rank* before = std::exchange(last, &key); !before || *before != key)
            all.push_back(socket);
    return all;
}

} // namespace tarv_os
