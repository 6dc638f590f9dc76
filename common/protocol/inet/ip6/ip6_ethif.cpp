#include "common/protocol/inet/ip6/ip6_ethif.h"

#include "common/os/vars.h"
#include "common/protocol/inet/ip6/ip6_addr.h"
#include "common/protocol/inet/ip6/ip6_lists.h"
#include "common/protocol/inet/ip6/ip6_trace.h"
#include "common/voip/ph_event.h"

namespace tarv_os {

constexpr uint32_t discovery_step_ticks = 25;

ip6_ethif::ip6_ethif(modular& owner, arguments args, ip6_api& stack, ethernet_if& port)
    : modular_entity(owner, args), icmp6(stack), serial(owner, "ETHIF6", 0), config_context(this) {
    static constexpr ethernet_if::filter types[] = {{ether_type::ip6, 0}};
    access_ = port.create_prot_if(types, *this, "IP6");
    if (!access_)
        assertion_failed("protif missing");
    access_->attach();
    access_->recv_ready();
    mac_ = access_->get_mac_addr();
}

// ---- Configuration

bool ip6_ethif::cmd(bool is_new, arguments options) {
    parse(options);
    IP6_TRACE("ip6:ini ethif if=%i %s mac=%m", index, if_name(), mac_);
    apply_roles(is_new);
    addresses.remove_all();
    stack.routes().remove_interface(index);
    nd_clock now;
    set_up(now);
    if (is_new)
        step_timer_.start(discovery_step_ticks);
    return true;
}

void ip6_ethif::apply_roles(bool is_new) {
    if (is_new)
        parameters.is_router = router_;
    reset_required |=
        router_ != static_cast<bool>(parameters.is_router) || (parameters.proxy_nd && !proxy_);
    parameters.proxy_nd = proxy_;
    parameters.mcast_as_eth_bcast = multicast_as_broadcast_;
}

void ip6_ethif::set_up(nd_clock& now) {
    for (const uint8_t group : {1, 2}) // the groups of all nodes and of all routers
        for (const uint8_t scope : {1, 2})
            if (group == 1 || parameters.is_router)
                addresses.join_group(ip6_group(scope, group));
    stack.routes().add({ip6_link_local_net, 64, {}, index});
    addresses.add_from_prefix(ip6_link_local_net, 0, {}, now);
    if (mode_ == addressing::fixed)
        set_up_fixed(now);
    for (const auto& [net, length, gateway] : read_ip6_route_list(routes_.value()))
        stack.routes().add({net, length, gateway, index, ip6_route_flag::configured});
}

// Sets up the configured addresses. An address without a host part only names a prefix.
void ip6_ethif::set_up_fixed(nd_clock& now) {
    std::vector<ip6_list_entry> given = read_ip6_addr_list(addresses_.value());
    std::erase_if(given,
                  [](const ip6_list_entry& entry) { return ip_addr_is_unspecified(entry.addr); });
    int number = 0;
    for (const ip6_list_entry& entry : given) {
        if (entry.addr == ip6_masked(entry.addr, 64))
            continue;
        IP6_TRACE("ip6:ini setup a%i %a", number++, entry.addr);
        addresses.add(entry.addr, ip6_laddr::configured, {}, now);
    }
    number = 0;
    const auto add_net = [&](const ip_addr& net, int length) {
        IP6_TRACE("ip6:ini setup n%i %a/%i", number++, net, length);
        if (length == 64)
            addresses.add_from_prefix(net, ip6_laddr::configured, {}, now);
        stack.routes().add({net, length, {}, index, ip6_route_flag::own_prefix});
    };
    for (const ip6_list_entry& entry : given) {
        add_net(entry.addr, 64);
        if (entry.prefix_length && entry.prefix_length != 64)
            add_net(entry.addr, entry.prefix_length);
    }
    if (!ip_addr_is_any(gateway_)) {
        IP6_TRACE("ip6:ini setup g%i %a", 0, gateway_.value());
        stack.routes().add({{}, 0, gateway_, index});
    }
}

// ---- The port

void ip6_ethif::set_multicast(const mac_addr& group, bool receive) {
    IP6_TRACE("ip6:set mcast if=%i addr=%m enable=%i", index, group, receive);
    access_->set_multicast(group, receive);
}

bool ip6_ethif::xmit(const mac_addr& dst, packet whole) {
    if (!is_up())
        return false;
    IP6_TRACE("ip6:out ...if=%i eth=(src=%m dst=%m) packet=%x", index, mac_, dst, 0);
    access_->xmit_frame({dst, mac_, ether_type::ip6}, std::move(whole));
    return true;
}

void ip6_ethif::serial_event(serial*, event& e) {
    using i = ip6_ethif;
    if (!dispatch<&i::on_frame, &i::on_link_info, &i::on_restart, &i::on_config_result,
                  &i::on_dyn_config>(*this, e))
        debug::printf("ip6:err ethif unexpected event=0x%x", e.number());
}

void ip6_ethif::on_frame(ph_event_recv_result& e) {
    access_->recv_ready();
    if (disabled_)
        return;
    ethernet_header header;
    take_header(e.data, header); // if the frame is too short, the stack counts it as an error
    IP6_TRACE("ip6:inp ethif if=%i (src=%m dst=%m)", index, header.src, header.dst);
    stack.packet_in(std::move(e.data), *this, mac_is_group(header.dst));
}

void ip6_ethif::on_link_info(ph_event_link_info& e) {
    link_up_ = e.link_up;
    IP6_TRACE("ip6:ini ethif if=%i link-up=%i", index, link_up_);
    nd_link_state(link_up_);
}

void ip6_ethif::serial_timeout(context_t) {
    step_timer_.start(discovery_step_ticks);
    if (!disabled_)
        nd_timer();
}

// ---- Commands

packet ip6_ethif::path_cmd(serial& requester, arguments words, const char*) {
    const str::view name = words.empty() ? "" : words[0];
    if (str::equal_nocase(name, "icmp"))
        return packet(command(words.subspan(1)));
    if (str::equal_nocase(name, "ethif"))
        return packet::empty_packet();
    if (name == "xml-info")
        return xml_info(words);
    if (name != "form")
        return packet("usage:\r\nicmp|ethif\r\n");
    form_ = words.subspan(1);
    const bool taken = mod_form(*this, requester, full_name(), form_);
    form_ = {};
    return taken ? packet() : xml_info(words);
}

void ip6_ethif::print_extra(config_lines& lines) {
    const auto store = [&](config_text& option, const std::string& list) {
        const std::string word = lib_string(" /%s", option.name());
        if (str::contains(lines.add, word + " "))
            return; // the form has the whole list in one field
        if (!option.empty() && !str::contains(lines.rem + " ", word + " "))
            lines.rem += word;
        if (!list.empty())
            lines.add += word + " " + list;
        option.set(list);
    };
    store(routes_, ip6_route_list_of_form(form_));
    store(addresses_, ip6_addr_list_of_form(form_));
}

packet ip6_ethif::xml_info(arguments words) {
    xml_io xml;
    const xml_io::index info = xml.add_tag(xml_io::none, "info");
    xml.add_flag(info, "primary", index == 1);
    xml.add_attrib(info, "userlevel", str::args_value(words, "/userlevel"));
    for (const ip6_list_entry& entry : read_ip6_addr_list(addresses_.value())) {
        const xml_io::index address = xml.add_tag(info, "address");
        xml.add_attrib_printf(address, "addr", "%a", entry.addr);
        xml.add_attrib_unsigned(address, "prefix", entry.prefix_length);
    }
    for (const ip6_route* route : stack.routes().all())
        if (!route->prefix_length && route->if_num == index && route->has_gateway()) {
            xml.add_attrib_printf(info, "act-gw1", "%a", route->gateway);
            break;
        }
    xml_form(xml, info, {});
    for (const ip6_list_entry& entry : read_ip6_route_list(routes_.value())) {
        const xml_io::index route = xml.add_tag(info, "route");
        xml.add_attrib_printf(route, "addr", "%a/%i", entry.addr, entry.prefix_length);
        xml.add_attrib_printf(route, "gw", "%a", entry.gateway);
    }
    add_state(xml, info);
    return xml.encode();
}

} // namespace tarv_os
