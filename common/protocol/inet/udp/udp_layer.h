// The UDP layer of an IP stack (RFC 768). It assigns ports, and passes datagrams to their sockets.
#pragma once

#include "common/protocol/inet/core/mib2.h"
#include "common/protocol/inet/core/socket_layer.h"

namespace tarv_os {

class udp_socket;

class udp_layer final : public socket_layer {
public:
    MEM_CLASS(udp_layer, "udp_layer")

    udp_layer(ip_api& api, serial& stack);

    void config(arguments args) override;
    socket* create_socket(socket_type type, uint32_t options, const char* name,
                          bool trace) override;
    void data_in(const ip_arrival& arrival, packet data) override;
    void xml_info(xml_io& xml, int32_t parent) const override;
    std::optional<mib_binding> mib_lookup(const mib_request& request) const override;

    // Functions that the sockets of this layer call:
    uint16_t choose_port(const udp_socket& socket); // returns 0 if no port is free
    void send_datagram(const udp_socket& socket, socket_key ends, packet data);

private:
    static constexpr uint32_t lowest_port = 2050, highest_port = 65534;
    static constexpr uint32_t lowest_rtp_port = 16384, highest_rtp_port = 32767;

    void configure_rtp(uint32_t base, uint32_t size);
    void configure_nat(uint32_t base, uint32_t size);
    bool check_and_trim(const ip_arrival& arrival, uint16_t length, uint16_t checksum,
                        packet& data);
    udp_socket* receiver_of(const ip_arrival& arrival, const socket_key& ends) const;

    port_range ports_{lowest_port, highest_port};
    port_range rtp_ports_{lowest_rtp_port, highest_rtp_port};
    port_range nat_ports_; // reserved for the NAT service
    bool rtp_error_ = false;
    bool nat_error_ = false;

    enum counter : uint8_t { in_datagrams = 1, no_ports, in_errors, out_datagrams };
    mib2_scalars counters_{mib2_group::udp, in_datagrams, out_datagrams};
};

} // namespace tarv_os
