#include "common/protocol/inet/ip6/nd/held_packets.h"

#include "common/protocol/inet/ip6/ip6_trace.h"

namespace tarv_os {

constexpr size_t most_held_packets = 33;

void held_packets::report_loss() {
    debug::printf("ip6:dis discard queued packet 0x%x", 0);
}

void held_packets::hold(held_packet waiting) {
    if (packets_.size() == most_held_packets) {
        report_loss();
        packets_.pop_front();
    }
    if (waiting.reason == held_packet::waits_for::source)
        waiting.of_tentative_source = std::make_unique<pqladst>();
    packets_.push_back(std::move(waiting));
    IP6_TRACE("ip6:nde queued packet if=%i 0x%x (#%i)", if_num_, 0, packets_.size());
}

static bool waits_for(const held_packet& held, held_packet::waits_for reason,
                      const ip_addr& address) {
    return held.reason == reason &&
           address == (reason == held_packet::waits_for::source ? held.src : held.next_hop);
}

bool held_packets::has(held_packet::waits_for reason, const ip_addr& address) const {
    return std::ranges::any_of(
        packets_, [&](const held_packet& held) { return waits_for(held, reason, address); });
}

std::list<held_packet> held_packets::take(held_packet::waits_for reason, const ip_addr& address) {
    std::list<held_packet> taken;
    for (auto next = packets_.begin(); next != packets_.end();)
        if (const auto at = next++; waits_for(*at, reason, address))
            taken.splice(taken.end(), packets_, at);
    return taken;
}

void held_packets::drop(held_packet::waits_for reason, const ip_addr& address) {
    for (size_t left = take(reason, address).size(); left--;)
        IP6_TRACE("ip6:del queued %s packet if=%i 0x%x (#%i)",
                  reason == held_packet::waits_for::source ? "dad" : "nde", if_num_, 0,
                  packets_.size() + left);
}

} // namespace tarv_os
