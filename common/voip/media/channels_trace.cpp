#include "common/lib/enum_words.h"
#include "common/voip/media/channels.h"

namespace tarv_os {

constexpr enum_words<channels_type> type_names{"",     "LOCAL",   "REMOTE", "RELAY",
                                               "H323", "H323EFC", "SKINNY", ""};
constexpr enum_words<candidate_type> candidate_names{"HOST", "SRFLX", "PRFLX", "RELAY"};
constexpr const char* hidden = "********";

std::string coder_entry_text(const coder_entry& e) {
    return lib_string("%u:%s/%u(%u) %s xmit(%u) recv(%u) %#a:%u (%#a:%u) flags=%x", e.number,
                      coder_text(e.coder), e.rate, e.pt,
                      e.flags & coder_entry::silence_compression ? "s" : ".", e.xmit, e.recv,
                      e.addr, e.port, e.multicast_addr, e.multicast_port, e.flags);
}

// Formats the number in the byte order of the packet.
static std::string bytes_of(uint16_t number) {
    return lib_string("%2.2x%2.2x", number & 0xff, number >> 8);
}

static void trace_candidate(trace_text& out, const candidate& c) {
    out.print("\r\n    %s:%s addr([%a]:%u/%u)", c.foundation.empty() ? " " : c.foundation.c_str(),
              candidate_names[c.type], c.addr, c.rtp_port, c.rtcp_port);
    if (!ip_addr_is_any(c.related_addr) || c.related_rtp_port || c.related_rtcp_port)
        out.print(" related([%a]:%u/%u)", c.related_addr, c.related_rtp_port, c.related_rtcp_port);
    if (c.rtp_priority || c.rtcp_priority)
        out.print(" prio(%u/%u)", c.rtp_priority, c.rtcp_priority);
}

void candidate_section::trace(trace_text& out, const char* name) const {
    if (empty())
        return;
    out.print("\r\n      CANDIDATES:%s,count(%i),fingerprint(%.*H),usr(%s),pwd(%s)%s", name,
              candidates.size(), fingerprint.length, fingerprint.view(), usr,
              pwd.empty() ? "" : hidden, lite ? ",lite" : "");
    for (const candidate& c : candidates)
        trace_candidate(out, c);
}

void channels_trace(trace_text& out, const packet& p) {
    if (!p) {
        out.print("\r\n      CHANNELS:-");
        return;
    }
    const channels c = channels::decode(p);
    trace_text whole(SIZE_MAX);
    whole.print("\r\n      CHANNELS:%s,id(%x),guid(%.*H),flags(%x)", type_names[c.type], c.id,
                c.device.size(), c.device, c.flags);
    if (c.key.suite)
        whole.print("\r\n      KEY:%s%s%s", bytes_of(c.key.tag), bytes_of(c.key.suite), hidden);
    for (const coder_entry& entry : c.coders)
        whole.print("\r\n    %s", coder_entry_text(entry));
    c.audio.trace(whole, "AUDIO");
    c.video.trace(whole, "VIDEO");
    c.collab.trace(whole, "COLLAB");
    c.t38.trace(whole, "T38");
    out.print_fitting(whole.str());
}

} // namespace tarv_os
