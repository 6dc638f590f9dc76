// The commands "icmp ..." of an interface.
#include "common/lib/str.h"
#include "common/protocol/inet/ip6/nd/icmp6.h"

namespace tarv_os {

static std::string parameter_lines(const ip6_link_parameters& parameters) {
    using p = ip6_link_parameters;
    static constexpr std::pair<const char*, uint32_t p::*> all[] = {
        {"is_router", &p::is_router},
        {"ignore_checksum", &p::ignore_checksum},
        {"hop_limit", &p::hop_limit},
        {"reachable_time_ms", &p::reachable_time_ms},
        {"retrans_time_ms", &p::retrans_time_ms},
        {"link_mtu", &p::link_mtu},
        {"dad_xmits", &p::dad_xmits},
        {"mcast_solicit_xmits", &p::mcast_solicit_xmits},
        {"ucast_solicit_xmits", &p::ucast_solicit_xmits},
        {"rtr_fast_solicit_interval_ms", &p::rtr_fast_solicit_interval_ms},
        {"rtr_slow_solicit_interval_ms", &p::rtr_slow_solicit_interval_ms},
        {"rtr_max_fast_solicits", &p::rtr_max_fast_solicits},
        {"rtr_advertisment_interval_ms", &p::rtr_advertisment_interval_ms},
        {"router_lifetime_sec", &p::router_lifetime_sec},
        {"delay_first_probe_sec", &p::delay_first_probe_sec},
        {"stale_entry_ttl_sec", &p::stale_entry_ttl_sec},
        {"valid_lifetime_sec", &p::valid_lifetime_sec},
        {"preferred_lifetime_sec", &p::preferred_lifetime_sec},
        {"mcast_as_eth_bcast", &p::mcast_as_eth_bcast},
        {"proxy_nd", &p::proxy_nd},
    };
    std::string lines;
    for (const auto& [name, member] : all)
        lines += lib_string("%s=%u\r\n", name, parameters.*member);
    return lines;
}

static bool has_word(arguments words, size_t place, const char* name) {
    return place < words.size() && str::equal_nocase(words[place], name);
}

// Runs a command about neighbours. Returns null if the words are unknown.
std::optional<std::string> icmp6::neighbour_command(arguments words) {
    nd_clock now;
    if (has_word(words, 0, "dump"))
        return neighbours_.text(now);
    if (has_word(words, 0, "xdump"))
        return neighbours_.xml();
    if (has_word(words, 0, "add")) {
        const str::ip_text address = str::to_ip(str::args_value(words, "/addr"));
        const std::optional<mac_addr> mac = str::parse_mac(str::args_value(words, "/mac"));
        const auto state =
            static_cast<nd_state>(str::to_unsigned(str::args_value(words, "/st")) % 10);
        if (address && mac && state >= nd_state::incomplete && state <= nd_state::probe)
            neighbours_.add(address.address, *mac, state, now);
        return "";
    }
    if (!has_word(words, 0, "del") || words.size() < 2)
        return {};
    if (has_word(words, 1, "all")) {
        neighbours_.remove_all();
        return "<ok>\r\n";
    }
    const ip_addr address = str::to_ip(words[1]).address;
    if (ip_addr_is_unspecified(address))
        return {};
    return neighbours_.remove(address) ? "<ok>\r\n" : "<nok>\r\n";
}

std::string icmp6::command(arguments words) {
    nd_clock now;
    const auto dumps = [&](const char* what) {
        return has_word(words, 0, what) && has_word(words, 1, "dump");
    };
    if (dumps("vars"))
        return parameter_lines(parameters);
    if (dumps("stats"))
        return lib_string("recv_packets=%i\r\nrecv_err_packets=%i\r\nforw_packets=%i\r\n",
                          counters.received, counters.errors, counters.forwarded);
    if (dumps("la"))
        return addresses.text(now);
    if (dumps("re"))
        return routers_.text(now);
    const std::optional<std::string> answer =
        has_word(words, 0, "nd") ? neighbour_command(words.subspan(1)) : std::nullopt;
    return answer.value_or("usage:\r\nvars dump\r\nnd dump|add|del\r\nla dump\r\nping <dst>\r\n");
}

void icmp6::add_state(xml_io& xml, xml_io::index parent) const {
    nd_clock now;
    addresses.add_xml(xml, parent, now);
    routers_.add_xml(xml, parent, now);
}

} // namespace tarv_os
