#include "test/unit/rig/memory/memory_network.h"

#include "common/lib/str.h"
#include "common/os/debug.h"
#include "test/unit/rig/memory/memory_socket.h"

namespace tarv_os {

// ---- Hosts

static module_of<memory_host> memory_host_kind("test_memory_host");

memory_host::memory_host(arguments args)
    : socket_provider("NET"), module_entity(args[0]),
      mask(str::to_ip("ffff:ffff:ffff:ffff:ffff:ffff:ffff:ff00").address) {}

memory_host::~memory_host() = default;

socket* memory_host::create_socket(socket_type type, uint32_t options, serial& user,
                                   context_t context, const char* name, bool) {
    auto made = std::make_unique<memory_socket>(*network_, *this, type, name);
    made->options = options;
    made->bind(user, context);
    if (const module_entity* module = user.owner())
        made->module = module->instance_name();
    const serial* key = made.get();
    return sockets_.emplace(key, std::move(made)).first->second.get();
}

void memory_host::drop(const serial* socket) {
    sockets_.erase(socket);
}

// Returns whether the module that uses a socket is running. Such a module must not return a socket
// before its connection has ended, as the real TCP asserts. A module that is deleted at the end of
// a test can't wait for that.
static bool has_running_user(const memory_socket& socket, const serial* sender) {
    return socket.module ? modman::find(socket.module.c_str()) != nullptr : serial_is_alive(sender);
}

void memory_host::serial_event(serial* sender, event& e) {
    if (auto* close = e.as<serial_event_close>()) {
        const auto closing = sockets_.find(close->closing);
        if (closing != sockets_.end() && closing->second->is_in_use() &&
            has_running_user(*closing->second, sender))
            fail(lib_string("%s was given back before it had ended", closing->second->name())
                     .c_str());
        drop(close->closing);
    } else if (auto* route = e.as<socket_event_get_local_addr>()) {
        route->if_unknown = route->if_num > 1;
        route->addr = route->if_unknown ? ip_addr{} : addr_;
        route->mask = mask;
    } else if (auto* local = e.as<socket_event_addr_check_local>()) {
        local->result = ip_addr_match_mask(local->addr, addr_, mask);
    } else if (auto* inside = e.as<socket_event_addr_check_private>()) {
        inside->result = ip_addr_match_mask(inside->addr, addr_, mask);
    } else if (auto* own = e.as<socket_event_addr_check_local_host>()) {
        own->result = own->addr == addr_;
    }
}

// ---- The network

memory_network::memory_network() = default;
memory_network::~memory_network() {
    serial_queue_run(); // modules that have just ended may still have to close their sockets
}

memory_host& memory_network::add_host(const char* instance_name, const ip_addr& addr) {
    modman::start_cmdline(lib_string("test_memory_host %s", instance_name).c_str());
    memory_host& host =
        *hosts_.emplace_back(&dynamic_cast<memory_host&>(*modman::find(instance_name)));
    host.network_ = this;
    host.addr_ = addr;
    return host;
}

void memory_network::carry(memory_datagram datagram) {
    if (!joins(datagram.from.addr, datagram.to.addr))
        return;
    const auto send = [this](const memory_datagram& sent) {
        after_ways(1, sent.from.addr, sent.to.addr, [this, sent] { deliver(sent); });
    };
    switch (fate ? fate(datagram) : datagram_fate::arrives) {
    case datagram_fate::lost:
        return;
    case datagram_fate::reordered:
        return overtaken_.push_back(std::move(datagram));
    case datagram_fate::duplicated:
        send(datagram);
        break;
    case datagram_fate::arrives:
        break;
    }
    send(datagram);
    for (const memory_datagram& late : std::exchange(overtaken_, {}))
        send(late);
}

void memory_network::after_ways(uint32_t ways, const ip_addr& from, const ip_addr& to,
                                std::function<void()> happens) {
    under_way_.after(delay && from != to ? ways * delay(from, to) : 0, std::move(happens));
}

void memory_network::deliver(const memory_datagram& datagram) {
    for (auto [at, end] = bound_.equal_range({false, datagram.to}); at != end; ++at) {
        if (!at->second->takes(datagram))
            continue;
        at->second->receive(datagram);
        if (!ip_addr_is_multicast(datagram.to.addr))
            return;
    }
}

// Breaks connections in the order of their ports, since an order by the sockets' addresses in
// memory would differ from run to run.
void memory_network::unplug(const ip_addr& host) {
    unplugged_.push_back(host);
    for (const auto& each : hosts_) {
        std::vector<memory_socket*> sockets;
        for (const auto& [key, socket] : each->sockets_)
            sockets.push_back(socket.get());
        std::ranges::sort(sockets, {}, [](const memory_socket* s) {
            return std::tuple(s->local_port, s->remote_port);
        });
        for (memory_socket* socket : sockets)
            socket->lose_connection_with(host);
    }
}

void memory_network::plug_in(const ip_addr& host) {
    std::erase(unplugged_, host);
}

bool memory_network::joins(const ip_addr& one, const ip_addr& other) const {
    return one == other || std::ranges::none_of(unplugged_, [&](const ip_addr& host) {
               return host == one || host == other;
           });
}

// RTP takes even ports, and RTCP the next higher one.
uint16_t memory_network::free_port(socket_type type, const ip_addr& host) {
    const bool rtp = type == socket_type::rtp;
    const uint16_t low = rtp ? 16384 : 32768, high = rtp ? 65534 : 65535;
    uint16_t& port = last_port_[{host, type}];
    for (int tried = low; tried <= high; ++tried) {
        port = port < low || port >= high ? low : port + (rtp ? 2 : 1);
        if (!bound_.contains({type == socket_type::stream, {host, port}}))
            return port;
    }
    fail("no free port");
}

memory_socket* memory_network::listener_at(const memory_endpoint& where) const {
    for (auto [at, end] = bound_.equal_range({true, where}); at != end; ++at)
        if (at->second->listens())
            return at->second;
    return nullptr;
}

} // namespace tarv_os
