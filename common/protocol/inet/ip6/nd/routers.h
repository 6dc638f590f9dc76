// Router discovery (RFC 4861, section 6). A host solicits routers and applies their advertisements;
// a router advertises itself.
#pragma once

#include "common/protocol/inet/ip6/nd/local_addresses.h"
#include "common/protocol/inet/ip6/nd/neighbour_cache.h"

namespace tarv_os {

// A router's last advertisement.
struct ip6_re {
    MEM_CLASS(ip6_re, "ip6_re")
    ip_addr address;
    nd_message advertisement;
    uint32_t received = 0; // uptime at which the advertisement arrived
};

class routers final : public local_addresses::observer {
public:
    routers(nd_link& link, local_addresses& addresses, neighbour_cache& neighbours)
        : link_(link), addresses_(addresses), neighbours_(neighbours) {}

    void link_local_is_ready(nd_clock& now) override; // also called when the link is up again
    void address_has_aged(nd_clock& now) override { start_soliciting(now); }

    void on_solicitation(const ip_addr& from, const nd_message& message, nd_clock& now);
    void on_advertisement(const ip_addr& from, const nd_message& message, nd_clock& now);
    void step(nd_clock& now);

    std::string text(nd_clock& now) const;
    void add_xml(xml_io& xml, xml_io::index parent, nd_clock& now) const;

private:
    void start_soliciting(nd_clock& now);
    void solicit(nd_clock& now);
    void advertise(nd_clock& now);

    void remember(const ip_addr& router, const nd_message& message, nd_clock& now);
    bool keep_route(ip6_route route, uint32_t lifetime, nd_clock& now); // true if the route is new
    void apply_parameters(const nd_message& message);
    void apply_prefix(const nd_prefix& advertised, nd_clock& now);

    nd_link& link_;
    local_addresses& addresses_;
    neighbour_cache& neighbours_;
    std::list<std::unique_ptr<ip6_re>> known_; // known routers, the newest first

    std::optional<uint64_t> last_solicitation_; // null unless the host is soliciting routers
    uint32_t solicitations_ = 0;                // solicitations sent since soliciting began
    uint64_t last_advertisement_ = 0;
};

} // namespace tarv_os
