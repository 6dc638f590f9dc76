// The loopback interface, index 0, which has the address ::1.
#pragma once

#include "common/protocol/inet/ip6/ip6_api.h"

namespace tarv_os {

class ip6_localif final : public ip6_netif {
public:
    MEM_CLASS(ip6_localif, "ip6_localif")

    explicit ip6_localif(ip6_api& stack);

    bool is_up() const override { return true; }
    const char* if_name() const override { return "LOCAL"; }
    ip6_netif_type type() const override { return ip6_netif_type::loopback; }
    std::optional<ip_addr> select_source(const ip_addr& dst) const override { return dst; }
    ip_addr address(int slot) const override;
    bool output(const ip_addr&, const ip_addr&, packet whole, uint8_t) override;
    void icmp_in(const ip6_header& header, packet message) override;
    void send_error(const icmp_header&, const ip6_header&, packet) override;

private:
    ip6_api& stack_;
};

} // namespace tarv_os
