#include "common/dect/master/feature_codes/crossed_offers.h"

#include "common/voip/media/channels.h"

namespace tarv_os {

// The answer to one side: a codec that the other side has offered, and the other side's key. RFC
// 4568: the key in an answer has the tag of the offered key.
static call_media chosen(const coder_entry& coder, srtp_key key, const srtp_key& answered) {
    channels choice{.type = channels_type::remote, .coders = {coder}};
    if (key.suite == answered.suite) { // otherwise neither side encrypts
        key.tag = answered.tag;
        choice.key = key;
    }
    return {
        .channels = choice.encode(), .command = channels_command::select, .channel = any_channel};
}

std::optional<crossed_offers> cross_offers(const call_media& first, const call_media& second) {
    channels one = channels::decode(first.channels);
    const channels other = channels::decode(second.channels);
    if (other.coders.empty() && !one.coders.empty())
        return crossed_offers{.to_second = first};
    if (one.coders.empty() && !other.coders.empty())
        return crossed_offers{.to_first = second};
    const std::optional<size_t> common = one.match_first(other);
    if (!common)
        return {};
    return crossed_offers{.to_first = chosen(other.coders[*common], other.key, one.key),
                          .to_second = chosen(one.coders[0], one.key, other.key)};
}

} // namespace tarv_os
