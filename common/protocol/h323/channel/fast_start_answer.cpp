#include "common/protocol/h323/channel/fast_start.h"

namespace tarv_os {

void adopt_sdes_keys(channels& peer, channels& own, const fast_start_rules& rules) {
    const bool peer_has_dtls = !peer.audio.fingerprint.empty();
    const bool sdes =
        own.key.suite && peer.key.suite &&
        (rules.keying == srtp_keying::sdes_dtls || rules.keying == srtp_keying::sdes ||
         (rules.keying == srtp_keying::dtls_sdes && !peer_has_dtls));
    if (!sdes)
        own.key = peer.key = {};
    if (sdes || rules.no_dtls || !peer_has_dtls || own.audio.fingerprint.empty())
        own.audio.fingerprint = peer.audio.fingerprint = {};
}

namespace {

const coder_entry* entry_for(const channels& descriptor, uint16_t number) {
    const auto found = std::ranges::find(descriptor.coders, number, &coder_entry::coder);
    return found == descriptor.coders.end() ? nullptr : &*found;
}

// Uses the peer's packet times, up to a limit. If the peer gives a packet time for only one
// direction, it counts for both.
void adopt_packet_times(media_stream& stream, const coder_entry& peer) {
    constexpr uint16_t longest = 80;
    stream.xmit = std::min(peer.xmit ? peer.xmit : peer.recv, longest);
    stream.recv = std::min(peer.recv ? peer.recv : peer.xmit, longest);
}

media_stream stream_to(const coder_entry& peer, uint16_t own_payload_type) {
    return {.coder = peer.coder,
            .remote = {peer.addr, peer.port},
            .silence = (peer.flags & coder_entry::silence_compression) != 0,
            .xmit_type = dynamic_payload_type(peer.pt),
            .recv_type = dynamic_payload_type(own_payload_type)};
}

// Values of the selection that are the same for all codecs.
media_selection common_ground(const channels& peer, const channels& own) {
    media_selection selection{.peer_id = peer.id};
    if (own.key.suite && peer.key.suite) {
        selection.own_key = own.key;
        selection.peer_key = peer.key;
    }
    const coder_entry *own_dtmf = entry_for(own, coder::dtmf),
                      *peer_dtmf = entry_for(peer, coder::dtmf);
    if (own_dtmf && peer_dtmf) {
        selection.own_dtmf_type = dynamic_payload_type(own_dtmf->pt);
        selection.peer_dtmf_type = dynamic_payload_type(peer_dtmf->pt);
    }
    return selection;
}

struct entry_pair {
    const coder_entry* own = nullptr;
    const coder_entry* peer = nullptr;
};

struct chosen_pairs {
    entry_pair audio, video, collab;

    entry_pair& slot_for(uint16_t coder) {
        const uint64_t bit = coder_bit(coder);
        return bit & video_coders ? video : bit & collaboration_coders ? collab : audio;
    }
};

chosen_pairs choose_pairs(const channels& peer, const channels& own, bool peers_preference) {
    chosen_pairs chosen;
    const auto first = std::ranges::find_if(
        peer.coders, [](const coder_entry& entry) { return entry.coder != coder::switch_pcm; });
    if (const coder_entry* fax = entry_for(own, coder::t38udp);
        fax && first != peer.coders.end() && first->coder == coder::t38udp)
        chosen.audio = {fax, &*first};

    for (const coder_entry& preferred : (peers_preference ? peer : own).coders)
        for (const coder_entry& other : (peers_preference ? own : peer).coders) {
            const auto pair =
                peers_preference ? entry_pair{&other, &preferred} : entry_pair{&preferred, &other};
            entry_pair& slot = chosen.slot_for(pair.own->coder);
            // A codec that is switched off can't be the first one.
            const bool is_off = pair.own->flags & coder_entry::off;
            if (!slot.own && entries_match(own, *pair.own, peer, *pair.peer) &&
                (!is_off || chosen.audio.own))
                slot = pair;
        }
    return chosen;
}

// The answer repeats the peer's two elements, so it keeps their number and payload type.
bool answer_pair(element_list& out, const channels& own, entry_pair pair,
                 const media_stream& stream, bool with_key) {
    coder_entry entry = *pair.own;
    entry.coder = pair.peer->coder;
    entry.number = pair.peer->number;
    entry.pt = pair.peer->pt;
    const transport_address here{entry.addr, entry.port};
    return out.add_media(own, entry, {.packet_time = stream.xmit, .rtp = here, .channel = here}) &&
           out.add_media(own, entry,
                         {.reverse = true,
                          .packet_time = stream.recv,
                          .rtp = stream.remote,
                          .with_key = with_key});
}

} // namespace

bool has_common_codec(const channels& peer, const channels& own) {
    return choose_pairs(peer, own, false).audio.own;
}

std::optional<fast_start_answer> select_answer(const channels& peer, const channels& own,
                                               answer_policy policy,
                                               const packet_list& from_call_layer,
                                               const fast_start_rules& rules) {
    const chosen_pairs chosen = choose_pairs(peer, own, policy.peers_preference);
    if (!chosen.audio.own)
        return {};
    fast_start_answer answer{.selection = common_ground(peer, own)};
    media_selection& selection = answer.selection;
    selection.multicast = {chosen.audio.peer->multicast_addr, chosen.audio.peer->multicast_port};

    element_list out(rules);
    uint64_t coders = 0;
    for (const entry_pair& pair : {chosen.audio, chosen.video, chosen.collab}) {
        if (!pair.own)
            continue;
        const bool is_audio = pair.own == chosen.audio.own;
        media_stream stream = stream_to(*pair.peer, pair.peer->pt);
        stream.xmit = pair.own->xmit;
        stream.recv = pair.own->recv;
        if (is_audio && policy.peers_packet_times && (pair.peer->xmit || pair.peer->recv))
            adopt_packet_times(stream, *pair.peer);
        if (!answer_pair(out, own, pair, stream, is_audio))
            continue;
        selection.stream_for(stream.coder) = stream;
        answer.opened.xmit.push_back(pair.peer->number);
        coders |= coder_bit(stream.coder) | (stream.coder == coder::switch_pcm ? audio_coders : 0);
    }
    if (!selection.audio.coder)
        return {};
    answer.opened.recv = answer.opened.xmit;

    if (selection.peer_dtmf_type) {
        if (policy.peers_dtmf_type || !selection.own_dtmf_type)
            selection.own_dtmf_type = selection.peer_dtmf_type;
        out.add_media(own,
                      {.coder = coder::dtmf,
                       .number = chosen.audio.peer->number,
                       .pt = selection.own_dtmf_type},
                      {.reverse = true, .rtp = selection.audio.remote});
    }
    out.add_sdes_key(selection.own_key);
    out.add_vendor_item(from_call_layer);
    out.add_ice(own, coders);
    answer.elements = out.take();
    return answer;
}

media_selection adopt_answer(const channels& answer, const channels& own) {
    media_selection selection = common_ground(answer, own);
    for (const coder_entry& entry : answer.coders) {
        const auto proposed = std::ranges::find_if(own.coders, [&](const coder_entry& candidate) {
            return coder_compatible(candidate.coder, entry.coder, coder_match::exclusive);
        });
        media_stream& stream = selection.stream_for(entry.coder);
        if (proposed == own.coders.end() || stream.coder)
            continue;
        stream = stream_to(entry, proposed->pt);
        const bool is_audio = &stream == &selection.audio;
        // Vendor-specific elements have no packet time.
        const bool names_time = entry.xmit || entry.recv;
        adopt_packet_times(stream, is_audio && !names_time ? *proposed : entry);
        if (is_audio)
            selection.multicast = {entry.multicast_addr, entry.multicast_port};
    }
    return selection;
}

} // namespace tarv_os
