#include "common/protocol/inet/ip6/ip6_fragments.h"

#include "common/os/kernel.h"
#include "common/protocol/inet/core/fair_share.h"
#include "common/protocol/inet/core/ip_api.h"
#include "common/protocol/inet/ip6/ip6_trace.h"

namespace tarv_os {

constexpr size_t most_unfinished_packets = 128;
constexpr size_t most_fragments = 16;
constexpr uint32_t reassembly_stamps = 60000; // 7.5 seconds in units of the time stamp

bool ip6_fragment_header::read(byte_reader& in) {
    uint16_t place = 0;
    const bool whole = in.u8(next_header) && in.skip(1) && in.u16(place) && in.u32(identification);
    offset = place & ~7;
    more = place & 1;
    return whole;
}

void ip6_fragment_header::write(byte_writer& out) const {
    out.u8(next_header).u8(0).u16(offset | more).u32(identification);
}

static bool is_complete(const ip6_packet_fragment& entry) {
    int end = 0;
    for (const auto& [offset, data] : entry.fragments) {
        if (offset != end)
            return false;
        end += data.length();
    }
    return entry.has_last;
}

// Returns the end of the list if there is no room for another entry.
ip6_fragments::entry_list::iterator ip6_fragments::entry_for(const ip6_packet& fragment,
                                                             const ip6_fragment_header& place) {
    const auto found = std::ranges::find_if(entries_, [&](const auto& entry) {
        return entry->identification == place.identification &&
               entry->header.src == fragment.header.src && entry->header.dst == fragment.header.dst;
    });
    if (found != entries_.end())
        return found;
    if (entries_.size() == most_unfinished_packets) {
        const auto evicted =
            find_entry_to_evict(entries_, fragment.header.src,
                                [](const ip6_packet_fragment& entry) { return entry.header.src; });
        if (evicted == entries_.end())
            return evicted;
        entries_.erase(evicted);
    }
    auto made = std::make_unique<ip6_packet_fragment>(
        fragment.from, fragment.header, place.identification, kernel::get_timestamp());
    made->header.next_header = place.next_header;
    return entries_.insert(entries_.end(), std::move(made));
}

std::optional<ip6_packet> ip6_fragments::add(ip6_packet fragment,
                                             const ip6_fragment_header& place) {
    const int length = fragment.data.length();
    IP6_TRACE("ip6: fragment data-in if=%i hdr=%s m=%i o=%i ident=%x len=%i", fragment.from->index,
              fragment.header.str(), place.more, place.offset / 8, place.identification, length);
    const bool sound =
        length && !(place.more && length % 8) && place.offset + length <= ip_max_length;
    const auto found = sound ? entry_for(fragment, place) : entries_.end();
    if (found == entries_.end() || (*found)->fragments.size() == most_fragments ||
        !(*found)->fragments.try_emplace(place.offset, std::move(fragment.data)).second) {
        IP6_TRACE("ip6:fragment error");
        return {};
    }
    ip6_packet_fragment& entry = **found;
    entry.has_last |= !place.more;
    if (!is_complete(entry))
        return {};
    ip6_packet whole{entry.from, entry.header};
    for (auto& [offset, data] : entry.fragments)
        whole.data.join(std::move(data));
    whole.header.payload_length = static_cast<uint16_t>(whole.data.length());
    entries_.erase(found);
    return whole;
}

void ip6_fragments::expire() {
    if (entries_.empty())
        return;
    const uint32_t now = kernel::get_timestamp();
    entries_.remove_if(
        [&](const auto& entry) { return now - entry->received >= reassembly_stamps; });
}

void ip6_fragments::dump() const {
    int number = 0;
    for (const auto& entry : entries_) {
        debug::printf("ip6: frag %i - if=%i %a->%a nxt=0x%x ident=0x%x pc=%x lr=%i rcpt-time-ms=%i",
                      number++, entry->from->index, entry->header.src, entry->header.dst,
                      entry->header.next_header, entry->identification, entry->fragments.size(),
                      entry->has_last, entry->received);
        for (const auto& [offset, data] : entry->fragments)
            debug::printf("ip6:       p - off=%i len=%i", offset / 8, data.length());
    }
}

} // namespace tarv_os
