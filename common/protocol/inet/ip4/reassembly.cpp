#include "common/protocol/inet/ip4/reassembly.h"

#include "common/protocol/inet/core/ip_api.h"

namespace tarv_os {

constexpr size_t most_reassembly_queues = 64;
constexpr size_t most_pieces_apart = 64; // links of 576 bytes can't make more

packet ip4_reassembly::add(const ip4_header& header, packet data) {
    if (data.empty() || header.offset + data.length() > ip_max_length)
        return {};
    const key datagram{header.src, header.dst, header.protocol, header.identification};
    auto found = queues_.find(datagram);
    if (found == queues_.end()) {
        if (queues_.size() == most_reassembly_queues)
            return {};
        found = queues_.emplace(datagram, std::make_unique<ip_fq>()).first;
    }
    ip_fq& queue = *found->second;
    queue.pieces.add(header.offset, std::move(data));
    queue.has_last |= !header.more_fragments;
    packet whole = queue.has_last && queue.pieces.size() == 1 ? queue.pieces.take(0) : packet();
    if (whole || queue.pieces.size() > most_pieces_apart)
        queues_.erase(found);
    return whole;
}

void ip4_reassembly::second_passes() {
    for (auto at = queues_.begin(); at != queues_.end();)
        at = --at->second->seconds_left ? std::next(at) : queues_.erase(at);
}

} // namespace tarv_os
