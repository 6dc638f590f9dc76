#include "common/protocol/sip/description/sip_coder_preferences.h"

#include "common/protocol/sip/description/sip_channels_record.h"

namespace tarv_os {

// A relay with an exclusive codec needs no offer from its other leg.
static void offer_preferred_coder(channels& record, const coder_config& preferences) {
    record.add_coder({.coder = preferences.coder,
                      .number = 1,
                      .xmit = preferences.frame,
                      .recv = preferences.frame,
                      .rate = narrowband_rate});
    record.add_coder({.coder = coder::dtmf,
                      .number = 1,
                      .rate = narrowband_rate,
                      .pt = usual_dtmf_payload_type});
}

static void add_redundancy(channels& record, const channels& network) {
    const uint16_t type = channels_payload_type(network, coder::red);
    if (type != no_payload_type && !record.find_coder(coder::red))
        record.add_coder({.coder = coder::red, .rate = narrowband_rate, .pt = type});
}

// Adapts an entry for media that end here. Returns false if the entry must be removed.
static bool adapt_local_entry(coder_entry& entry, const coder_config& preferences,
                              const channels& network) {
    constexpr uint64_t dynamic =
        coder_bit(coder::xparent) | coder_bit(coder::dtmf) | coder_bit(coder::red);
    if (coder_among(audio_coders, entry.coder))
        entry.xmit = entry.recv = preferences.frame;
    if (preferences.sc)
        entry.flags |= coder_entry::silence_compression;
    if (const uint16_t theirs = channels_payload_type(network, entry.coder);
        coder_among(dynamic, entry.coder) && theirs != no_payload_type)
        entry.pt = theirs;
    return entry.coder != coder::dtmf || (preferences.dtmf && !preferences.no_rtp_dtmf);
}

bool sip_apply_preferences(channels& record, const coder_config& preferences,
                           const sip_preference_context& context) {
    const bool relay = record.type == channels_type::relay;
    if (record.coders.empty()) {
        if (relay && preferences.exclusive)
            offer_preferred_coder(record, preferences);
        return true;
    }
    if (context.red)
        add_redundancy(record, context.network);
    if (channels_first_coder(record) == coder::t38udp)
        return true;

    uint64_t tolerated = audio_companions | video_coders | collaboration_coders;
    if (!preferences.exclusive)
        tolerated |= audio_coders | coder_bit(coder::xparent);
    if (relay || context.local_fax)
        tolerated |= t38_coders;
    const uint16_t favourite = context.active_coder ? context.active_coder : preferences.coder;

    channels ordered;
    for (coder_entry entry : record.coders) {
        if (!relay && !adapt_local_entry(entry, preferences, context.network))
            continue;
        if (coders_match(favourite, entry.coder))
            ordered.insert_coder(0, entry);
        else if (coder_among(tolerated, entry.coder))
            ordered.add_coder(entry);
    }
    const uint16_t first = channels_first_coder(ordered);
    if (!first || first == coder::dtmf)
        return false;
    record.coders = std::move(ordered.coders);
    return true;
}

} // namespace tarv_os
