// ICMPv6 and neighbour discovery of one interface on a link with MAC addresses. Checks incoming
// messages, and passes each to the part that handles it.
#pragma once

#include "common/lib/command_line.h"
#include "common/protocol/inet/ip6/nd/routers.h"

namespace tarv_os {

class icmp6 : public nd_link {
public:
    std::optional<ip_addr> select_source(const ip_addr& dst) const final {
        return addresses.select_source(dst);
    }
    std::optional<ip_addr> source_after_dad(const ip_addr& dst) const final {
        return addresses.source_after_dad(dst);
    }
    ip_addr address(int slot) const final { return addresses.in_slot(slot); }
    bool output(const ip_addr& src, const ip_addr& next_hop, packet whole, uint8_t marks) final;
    void icmp_in(const ip6_header& header, packet message) final;
    bool answer_as_proxy(const ip6_header& header, const packet& message) final;
    void send_error(const icmp_header& error, const ip6_header& about, packet data) final;
    void send_redirect(const ip_addr& gateway, const ip6_header& about, packet data) final;

protected:
    explicit icmp6(ip6_api& stack) : nd_link(stack) {}

    void nd_link_state(bool up);
    void nd_timer(); // must be called twice a second

    std::string command(arguments words);
    void add_state(xml_io& xml, xml_io::index parent) const;

private:
    held_packets held_{index};

protected:
    local_addresses addresses{*this, held_, routers_};

private:
    // handle_message() and handle_discovery() return 0, or the number that tells in traces why the
    // message is rejected.
    int handle_message(const ip6_header& header, packet message);
    int handle_discovery(const ip6_header& header, uint8_t type, const packet& message);
    void answer_echo(const ip6_header& header, const icmp_header& request, packet data);
    void on_neighbour_solicitation(const ip_addr& from, const nd_message& message, nd_clock& now);
    void on_neighbour_advertisement(const nd_message& message, nd_clock& now);
    void send_back(const ip_addr& src, const ip_addr& dst, const icmp_header& header, packet body);
    void step(nd_clock& now);
    std::optional<std::string> neighbour_command(arguments words);

    neighbour_cache neighbours_{*this, held_};
    routers routers_{*this, addresses, neighbours_};
};

} // namespace tarv_os
