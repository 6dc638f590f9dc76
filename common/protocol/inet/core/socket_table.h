// Finds sockets by their local and remote ends.
#pragma once

#include "common/lib/ip_addr.h"

#include <map>
#include <span>
#include <vector>

namespace tarv_os {

class ip_socket;

// The addresses, ports and interface of a socket. A member that isn't set stands for any value.
struct socket_key {
    uint16_t local_port = 0;
    ip_addr local_addr;
    int if_num = 0;
    uint16_t remote_port = 0;
    ip_addr remote_addr;

    friend bool operator==(const socket_key&, const socket_key&) = default;
};

// A table of sockets, which it doesn't own. A socket leaves the table when it is destroyed. Several
// sockets may share a key: the first one holds it, and the others follow, newest first.
class socket_table {
    // A key in the form in which it is compared: member by member, addresses as little-endian
    // words.
    struct rank {
        uint16_t local_port;
        uint64_t local_front, local_back;
        int if_num;
        uint16_t remote_port;
        uint64_t remote_front, remote_back;
        friend auto operator<=>(const rank&, const rank&) = default;
    };
    using map = std::multimap<rank, ip_socket*>;

public:
    // A socket's place in the table. It stays the same while the socket's ends change.
    class membership {
    public:
        membership() = default;
        membership(const membership&) = delete;
        ~membership() { leave(); }
        explicit operator bool() const { return table_ != nullptr; }
        void leave();

    private:
        friend class socket_table;
        socket_table* table_ = nullptr;
        map::iterator at_;
    };

    explicit socket_table(bool is_ip6) : is_ip6_(is_ip6) {}
    socket_table(const socket_table&) = delete;

    void enter(ip_socket& socket); // the socket must not be in a table yet

    ip_socket* find(const socket_key& key) const;
    ip_socket* find_first(std::initializer_list<socket_key> keys) const;
    std::vector<ip_socket*> sharers_of(const ip_socket& holder) const;
    bool has_local_port(uint16_t port) const;

    ip_socket* first() const;
    ip_socket* after(const socket_key& key) const;
    // The first socket of each key, in the order of the keys.
    std::vector<ip_socket*> holders() const;

private:
    rank rank_of(const socket_key& key) const;
    ip_socket* at(map::const_iterator place) const;

    const bool is_ip6_;
    map sockets_;
};

} // namespace tarv_os
