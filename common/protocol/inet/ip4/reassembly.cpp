#include "common/protocol/inet/ip4/reassembly.h"

#include "common/protocol/inet/core/fair_share.h"
#include "common/protocol/inet/core/ip_api.h"

namespace tarv_os {

constexpr size_t most_reassembly_queues = 64;
constexpr size_t most_pieces_apart = 64; // an MTU of 576 can't cause more

// Returns the end of the list if there is no room for another queue.
ip4_reassembly::queue_list::iterator ip4_reassembly::queue_for(const ip4_header& header) {
    const ip_fq::key datagram{header.src, header.dst, header.protocol, header.identification};
    const auto found = std::ranges::find(
        queues_, datagram, [](const auto& queue) -> const auto& { return queue->datagram; });
    if (found != queues_.end())
        return found;
    if (queues_.size() == most_reassembly_queues) {
        const auto evicted = find_entry_to_evict(
            queues_, header.src, [](const ip_fq& queue) { return std::get<0>(queue.datagram); });
        if (evicted == queues_.end())
            return evicted;
        queues_.erase(evicted);
    }
    return queues_.insert(queues_.end(), std::make_unique<ip_fq>(datagram));
}

packet ip4_reassembly::add(const ip4_header& header, packet data) {
    if (data.empty() || header.offset + data.length() > ip_max_length)
        return {};
    const auto found = queue_for(header);
    if (found == queues_.end())
        return {};
    ip_fq& queue = **found;
    queue.pieces.add(header.offset, std::move(data));
    queue.has_last |= !header.more_fragments;
    packet whole = queue.has_last && queue.pieces.size() == 1 ? queue.pieces.take(0) : packet();
    if (whole || queue.pieces.size() > most_pieces_apart)
        queues_.erase(found);
    return whole;
}

void ip4_reassembly::every_second() {
    queues_.remove_if([](const auto& queue) { return !--queue->seconds_left; });
}

} // namespace tarv_os
