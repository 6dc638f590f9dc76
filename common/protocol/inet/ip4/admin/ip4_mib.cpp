#include "common/protocol/inet/ip4/admin/ip4_mib.h"

#include "common/protocol/inet/ip4/ethernet/ethif.h"

namespace tarv_os {

namespace {

constexpr uint32_t enterprise_specific_trap = 6;
constexpr uint32_t link_down_trap = 2, link_up_trap = 3;

mib2_table::row with_address(mib2_table::row index, ip4_addr address) {
    for (const uint8_t byte : address.bytes())
        index.push_back(byte);
    return index;
}

std::optional<ip4_addr> address_in(std::span<const uint32_t> arcs) {
    if (arcs.size() != 4 || std::ranges::max(arcs) > 0xff)
        return {};
    return ip4_addr{arcs[0] << 24 | arcs[1] << 16 | arcs[2] << 8 | arcs[3]};
}

// The highest address whose arcs aren't greater than `arcs`; null if there is none.
std::optional<ip4_addr> address_up_to(std::span<const uint32_t> arcs) {
    uint32_t value = 0;
    for (size_t i = 0; i < 4; ++i) {
        const uint32_t rest = 0xffffffff >> 8 * i;
        if (i == arcs.size())
            return value ? std::optional(ip4_addr{value - 1}) : std::nullopt;
        if (arcs[i] > 0xff)
            return ip4_addr{value | rest};
        value |= arcs[i] << 8 * (3 - i);
    }
    return ip4_addr{value};
}

} // namespace

ip4_mib::ip4_mib(serial& stack, serial* agent, const interface_table& interfaces,
                 const route_table& routes, const ip4_counters& counters, const ip_layers& layers)
    : stack_(stack), agent_(agent), interfaces_(interfaces), routes_(routes), counters_(counters),
      layers_(layers),
      if_table_(mib2_group::interfaces, 2, 22, std::bind_front(&ip4_mib::next_interface, this),
                std::bind_front(&ip4_mib::interface_cell, this)),
      address_table_(mib2_group::ip, 20, 5, std::bind_front(&ip4_mib::next_address, this),
                     std::bind_front(&ip4_mib::address_cell, this)),
      route_table_(mib2_group::ip, 21, 13, std::bind_front(&ip4_mib::next_route, this),
                   std::bind_front(&ip4_mib::route_cell, this)),
      neighbour_table_(mib2_group::ip, 22, 4, std::bind_front(&ip4_mib::next_neighbour, this),
                       std::bind_front(&ip4_mib::neighbour_cell, this)) {}

// ---- Registration and traps

void ip4_mib::register_all() {
    serial* agent = agent_.get();
    if (!agent)
        return;
    if_number_.register_mib(*agent, stack_);
    if_table_.register_mib(*agent, stack_);
    counters_.ip.register_mib(*agent, stack_);
    for (const mib2_table* table : {&address_table_, &route_table_, &neighbour_table_})
        table->register_mib(*agent, stack_);
    routing_discards_.register_mib(*agent, stack_);
    mib2_register(*agent, stack_, mib2_group::icmp);
    mib2_register(*agent, stack_, mib2_group::tcp, 1, 12);
    mib2_register(*agent, stack_, mib2_group::tcp, 14, 15);
    layers_.tcp->register_mib(*agent, stack_);
    mib2_register(*agent, stack_, mib2_group::udp, 1, 4);
}

void ip4_mib::interface_attached(const netif& interface) {
    send_trap(link_up_trap, interface.index);
    if (!interface.is_lan())
        send_trap(link_down_trap, interface.index);
}

// A binding is a chain of two variables, name and value.
void ip4_mib::send_trap(uint32_t specific, int if_num) {
    packet bindings =
        mib_var{mib_type::oid, oid_make(1, 3, 6, 1, 2, 1, 2, 2, 1, 1, if_num)}.to_packet();
    bindings.chain_append(mib_integer(if_num).to_packet());
    stack_.send(agent_, mib_event_trap{enterprise_specific_trap, specific, std::move(bindings)});
}

// ---- Requests

bool ip4_mib::answer(serial* sender, event& e) {
    return dispatch<&ip4_mib::on_get, &ip4_mib::on_getnext, &ip4_mib::on_set>(*this, e, sender);
}

std::optional<mib_binding> ip4_mib::lookup(const mib_request& request) {
    if_number_[1] = static_cast<uint32_t>(interfaces_.all().size());
    for (const mib2_scalars* scalars :
         std::initializer_list<const mib2_scalars*>{&if_number_, &counters_.ip, &routing_discards_})
        if (request.code == scalars->code())
            return scalars->lookup(request);
    for (const mib2_table* table : {&if_table_, &address_table_, &route_table_, &neighbour_table_})
        if (request.code == table->code())
            return table->lookup(request);
    if (request.code == mib2_code(mib2_group::icmp, 0))
        return counters_.icmp.lookup(request);
    std::optional<mib_binding> of_tcp = layers_.tcp->mib_lookup(request);
    return of_tcp ? of_tcp : layers_.udp->mib_lookup(request);
}

void ip4_mib::on_get(mib_event_get& e, serial* sender) {
    mib_event_get_result result{.vb = e.vb, .sid = e.sid, .err = mib_error::no_such_name};
    if (const std::optional<mib_binding> found = lookup({e.context, e.name, false}))
        result = {.vb = e.vb, .sid = e.sid, .value = found->var.to_packet()};
    stack_.send(serial_ref(sender), std::move(result));
}

void ip4_mib::on_getnext(mib_event_getnext& e, serial* sender) {
    mib_event_getnext_result result{.vb = e.vb, .sid = e.sid, .err = mib_error::no_such_name};
    if (const std::optional<mib_binding> found = lookup({e.context, e.name, true}))
        result = {.vb = e.vb, .sid = e.sid, .value = found->var.to_packet(), .name = found->name};
    stack_.send(serial_ref(sender), std::move(result));
}

void ip4_mib::on_set(mib_event_set& e, serial* sender) {
    const bool missing = e.context == if_table_.code() && !lookup({e.context, e.name, false});
    stack_.send(serial_ref(sender),
                mib_event_set_result{e.vb, e.sid,
                                     missing ? mib_error::no_such_name : mib_error::read_only});
}

// ---- Rows. All indexes except those of routes begin with an interface index.

netif* ip4_mib::interface_in(const row& index, size_t size) const {
    return index.size() == size ? interfaces_.at(static_cast<int>(index[0])) : nullptr;
}

std::optional<ip4_mib::row> ip4_mib::next_interface(const row& after) const {
    for (const netif* interface : interfaces_.all())
        if (const row index{static_cast<uint32_t>(interface->index)}; index > after)
            return index;
    return {};
}

std::optional<ip4_mib::row> ip4_mib::next_address(const row& after) const {
    for (const netif* interface : interfaces_.all())
        if (const row index =
                with_address({static_cast<uint32_t>(interface->index)}, interface->ip.addr());
            index > after)
            return index;
    return {};
}

std::optional<ip4_mib::row> ip4_mib::next_route(const row& after) const {
    const std::optional<ip4_addr> next = routes_.next_destination(address_up_to(after));
    return next ? std::optional(with_address({}, *next)) : std::nullopt;
}

std::optional<ip4_mib::row> ip4_mib::next_neighbour(const row& after) const {
    const uint32_t first = after.empty() ? 0 : after[0];
    for (const ethif* lan : interfaces_.lans()) {
        const auto index = static_cast<uint32_t>(lan->index);
        if (index < first)
            continue;
        if (const auto next = lan->neighbours().next(
                index == first ? address_up_to(std::span(after).subspan(1)) : std::nullopt))
            return with_address({index}, *next);
    }
    return {};
}

// ---- Cells

std::optional<mib_var> ip4_mib::interface_cell(const mib_cell& cell) const {
    const netif* interface = interface_in(cell.row, 1);
    return interface ? interface->if_entry(cell.column) : std::nullopt;
}

std::optional<mib_var> ip4_mib::address_cell(const mib_cell& cell) const {
    const netif* interface = interface_in(cell.row, 5);
    if (!interface || address_in(std::span(cell.row).subspan(1)) != interface->ip.addr())
        return {};
    const mib_var columns[] = {
        mib_address(interface->ip.addr().mapped()), mib_integer(interface->index),
        mib_address(interface->ip.mask().mapped()), mib_integer(1), mib_integer(interface->mtu())};
    return columns[cell.column - 1];
}

std::optional<mib_var> ip4_mib::route_cell(const mib_cell& cell) const {
    const std::optional<ip4_addr> destination = address_in(cell.row);
    const ip_route* route = destination ? routes_.route_to(*destination) : nullptr;
    if (!route)
        return {};
    const mib_var no_metric = mib_integer(-1), direct = mib_integer(3), by_hand = mib_integer(2);
    const mib_var columns[] = {mib_address(route->net().mapped()),
                               mib_integer(std::max(route->if_num, 1)),
                               mib_integer(route->metric),
                               no_metric,
                               no_metric,
                               no_metric,
                               mib_address(route->gateway.mapped()),
                               direct,
                               by_hand,
                               mib_integer(0), // age of the route
                               mib_address(route->mask.mapped()),
                               no_metric,
                               {mib_type::oid, oid_make(0, 0)}};
    return columns[cell.column - 1];
}

std::optional<mib_var> ip4_mib::neighbour_cell(const mib_cell& cell) const {
    const ethif* lan = as_lan(interface_in(cell.row, 5));
    const std::optional<ip4_addr> address =
        lan ? address_in(std::span(cell.row).subspan(1)) : std::nullopt;
    const std::optional<mac_addr> mac = address ? lan->neighbours().mac_of(*address) : std::nullopt;
    if (!mac)
        return {};
    const mib_var dynamic = mib_integer(3);
    const mib_var columns[] = {mib_integer(lan->index),
                               {mib_type::octets, octets(*mac)},
                               mib_address(address->mapped()),
                               dynamic};
    return columns[cell.column - 1];
}

} // namespace tarv_os
