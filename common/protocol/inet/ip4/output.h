// Sends datagrams: adds the header, finds the interface, and splits them into fragments.
#pragma once

#include "common/protocol/inet/ip4/ip4_counters.h"
#include "common/protocol/inet/ip4/route_errors.h"
#include "common/protocol/inet/ip4/route_table.h"

namespace tarv_os {

class ip4_input;

class ip4_output {
public:
    using tos_table = std::array<uint8_t, 4>; // the TOS byte for each priority
    static constexpr tos_table default_tos{0x00, 0xb8, 0x68, 0x68};

    ip4_output(const interface_table& interfaces, const route_table& routes, route_errors& errors,
               ip4_input& input, ip4_counters& counters)
        : interfaces_(interfaces), routes_(routes), errors_(errors), input_(input),
          counters_(counters) {}

    // Without an interface, the datagram is sent by route, and a source of 0 is filled in. With an
    // interface, the caller must set the source.
    void send(const ip_envelope& envelope, packet data);

    ip4_header make_header(const ip_envelope& envelope); // assigns the next identification
    void send_via(netif& interface, ip4_addr next_hop, ip4_header header, packet data,
                  uint8_t priority);
    uint8_t priority_of(uint8_t type_of_service) const;

    tos_table tos = default_tos;

private:
    struct datagram {
        ip4_header header;
        packet data;
        uint8_t priority;
    };

    void send_by_route(datagram d);
    void send_on_lan(ethif& lan, datagram d);
    void send_on_link(netif& link, datagram d);
    void send_via(netif& interface, ip4_addr next_hop, datagram d);
    void report(ip_alarm cause, int if_num, const datagram& d);

    const interface_table& interfaces_;
    const route_table& routes_;
    route_errors& errors_;
    ip4_input& input_;
    ip4_counters& counters_;
    uint16_t identification_ = 0;
};

} // namespace tarv_os
