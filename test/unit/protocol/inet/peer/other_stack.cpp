#include "test/unit/protocol/inet/peer/other_stack.h"

#include <lwip/etharp.h>
#include <lwip/ethip6.h>
#include <lwip/inet_chksum.h>
#include <lwip/init.h>
#include <lwip/raw.h>
#include <lwip/tcp.h>
#include <lwip/timeouts.h>
#include <lwip/udp.h>
#include <netif/ethernet.h>

#include <algorithm>
#include <vector>

static u32_t milliseconds = 0;

// The clock of the library.
extern "C" u32_t sys_now() {
    return milliseconds;
}

static std::string bytes_of(const pbuf* p) {
    std::string bytes(p->tot_len, 0);
    pbuf_copy_partial(p, bytes.data(), p->tot_len, 0);
    return bytes;
}

static pbuf* buffer_of(const std::string& bytes, pbuf_layer layer) {
    pbuf* p = pbuf_alloc(layer, bytes.size(), PBUF_RAM);
    pbuf_take(p, bytes.data(), bytes.size());
    return p;
}

static ip_addr_t address_of(const char* text) {
    ip_addr_t address{};
    ipaddr_aton(text, &address);
    return address;
}

struct other_stack::parts {
    other_stack& host;
    std::function<void(const std::string&)> wire;
    netif interface {};
    tcp_pcb* listener = nullptr;
    tcp_pcb* connection = nullptr; // null as soon as the library may free it
    udp_pcb* datagrams = nullptr;
    raw_pcb* pinger = nullptr;
    size_t unread = 0;
    bool connected = false;
    bool closed = false;

    static parts& of(void* context) { return *static_cast<parts*>(context); }

    static err_t set_up(netif* n) {
        const uint8_t mac[] = {2, 0, 0, 0, 1, 9};
        std::copy_n(mac, n->hwaddr_len = sizeof mac, n->hwaddr);
        n->mtu = 1500;
        n->flags = NETIF_FLAG_BROADCAST | NETIF_FLAG_ETHARP | NETIF_FLAG_ETHERNET | NETIF_FLAG_MLD6;
        n->output = etharp_output;
        n->output_ip6 = ethip6_output;
        n->linkoutput = [](netif* from, pbuf* p) -> err_t {
            of(from->state).wire(bytes_of(p));
            return ERR_OK;
        };
        return ERR_OK;
    }

    void use(tcp_pcb* pcb) {
        tcp_arg(connection = pcb, this);
        tcp_err(pcb, [](void* self, err_t error) {
            of(self).connection = nullptr;
            of(self).host.failed |= error != ERR_CLSD;
        });
        tcp_recv(pcb, [](void* self, tcp_pcb*, pbuf* p, err_t) -> err_t {
            of(self).take(p);
            return ERR_OK;
        });
    }

    void take(pbuf* p) {
        host.got_fin |= !p;
        if (p) {
            host.received += bytes_of(p);
            unread += p->tot_len;
            pbuf_free(p);
        }
        if (host.got_fin && closed)
            let_go();
    }

    // Forgets the connection, which the library frees some time after both sides have closed.
    void let_go() {
        tcp_err(connection, nullptr);
        tcp_recv(connection, nullptr);
        connection = nullptr;
    }

    void work() {
        if (!connection || !connected)
            return;
        for (size_t n; host.reads && (n = std::min<size_t>(unread, 0xffff)); unread -= n)
            tcp_recved(connection, n);
        for (size_t n;
             (n = std::min<size_t>({host.to_send.size(), tcp_sndbuf(connection), 2920})) &&
             tcp_write(connection, host.to_send.data(), n, TCP_WRITE_FLAG_COPY) == ERR_OK;)
            host.to_send.erase(0, n);
        if (host.closes && host.to_send.empty() && !closed)
            closed = tcp_shutdown(connection, 0, 1) == ERR_OK;
        tcp_output(connection);
        if (closed && host.got_fin)
            let_go();
    }
};

other_stack::other_stack(std::function<void(const std::string&)> wire)
    : parts_(new parts{*this, std::move(wire)}) {
    [[maybe_unused]] static const bool started = (lwip_init(), true);
    netif* n = &parts_->interface;
    const ip_addr_t own = address_of("192.0.2.9"), mask = address_of("255.255.255.0"),
                    own6 = address_of("2001:db8::9");
    netif_add(n, ip_2_ip4(&own), ip_2_ip4(&mask), nullptr, parts_.get(), parts::set_up,
              ethernet_input);
    netif_create_ip6_linklocal_address(n, 1);
    netif_ip6_addr_set(n, 1, ip_2_ip6(&own6));
    for (const s8_t index : {0, 1})
        netif_ip6_addr_set_state(n, index, IP6_ADDR_PREFERRED);
    netif_set_default(n);
    netif_set_up(n);
    netif_set_link_up(n);
}

other_stack::~other_stack() {
    parts_->wire = [](const std::string&) {};
    if (parts_->connection)
        tcp_abort(parts_->connection);
    if (parts_->listener)
        tcp_close(parts_->listener);
    if (parts_->datagrams)
        udp_remove(parts_->datagrams);
    if (parts_->pinger)
        raw_remove(parts_->pinger);
    netif_set_down(&parts_->interface);
    netif_remove(&parts_->interface);
    for (int second = 0; second < 150; ++second) { // until the library has forgotten the connection
        milliseconds += 1000;
        for (int quarter = 0; quarter < 4; ++quarter)
            sys_check_timeouts();
    }
}

void other_stack::receive(const std::string& frame) {
    pbuf* p = buffer_of(frame, PBUF_RAW);
    if (parts_->interface.input(p, &parts_->interface) != ERR_OK)
        pbuf_free(p);
}

void other_stack::tick() {
    milliseconds += 20;
    sys_check_timeouts();
    parts_->work();
}

void other_stack::listen(uint16_t port) {
    tcp_pcb* pcb = tcp_new_ip_type(IPADDR_TYPE_ANY);
    tcp_bind(pcb, IP_ANY_TYPE, port);
    tcp_arg(parts_->listener = tcp_listen(pcb), parts_.get());
    tcp_accept(parts_->listener, [](void* self, tcp_pcb* accepted, err_t) -> err_t {
        parts::of(self).use(accepted);
        parts::of(self).connected = true;
        return ERR_OK;
    });
}

void other_stack::connect(const char* address, uint16_t port) {
    const ip_addr_t to = address_of(address);
    parts_->use(tcp_new_ip_type(IP_GET_TYPE(&to)));
    tcp_connect(parts_->connection, &to, port, [](void* self, tcp_pcb*, err_t) -> err_t {
        parts::of(self).connected = true;
        return ERR_OK;
    });
}

void other_stack::echo_datagrams(uint16_t port) {
    udp_bind(parts_->datagrams = udp_new_ip_type(IPADDR_TYPE_ANY), IP_ANY_TYPE, port);
    udp_recv(
        parts_->datagrams,
        [](void*, udp_pcb* pcb, pbuf* p, const ip_addr_t* from, u16_t from_port) {
            pbuf* copy = buffer_of(bytes_of(p), PBUF_TRANSPORT);
            const ip_addr_t to = *from;
            udp_sendto(pcb, copy, &to, from_port);
            pbuf_free(copy);
            pbuf_free(p);
        },
        nullptr);
}

void other_stack::ping(const char* address, const std::string& data) {
    const ip_addr_t to = address_of(address);
    const bool ip6 = IP_IS_V6(&to);
    raw_pcb* pcb = parts_->pinger = raw_new_ip_type(IP_GET_TYPE(&to), ip6 ? 58 : 1);
    raw_recv(
        pcb,
        [](void* self, raw_pcb*, pbuf* p, const ip_addr_t* from) -> u8_t {
            const std::string message = bytes_of(p).substr(IP_IS_V6(from) ? 40 : 20);
            if (message[0] == (IP_IS_V6(from) ? '\x81' : '\0'))
                parts::of(self).host.echoed = message.substr(8);
            return 0;
        },
        parts_.get());
    std::string request = std::string(ip6 ? "\x80\0\0\0\0\7\0\1" : "\x08\0\0\0\0\7\0\1", 8) + data;
    if (ip6) {
        pcb->chksum_reqd = 1;
        pcb->chksum_offset = 2;
    } else {
        const u16_t checksum = inet_chksum(request.data(), request.size());
        request.replace(2, 2, reinterpret_cast<const char*>(&checksum), 2);
    }
    pbuf* p = buffer_of(request, PBUF_IP);
    raw_sendto(pcb, p, &to);
    pbuf_free(p);
}
