#include "common/protocol/sip/description/sip_coder_selection.h"

#include <algorithm>
#include <functional>
#include <ranges>

namespace tarv_os {

namespace {

constexpr uint16_t selected_streams = 10; // number of streams, counted from 0 to 9

// Returns the place for an active entry of that codec. Null for companions of speech, such as DTMF.
coder_entry* active_slot(sip_active_coders& active, uint16_t coder) {
    if (coder_among(audio_coders | t38_coders | coder_bit(coder::xparent), coder))
        return &active.audio;
    return coder_among(video_coders, coder) ? &active.video : nullptr;
}

bool entries_match(const coder_entry& a, const coder_entry& b) {
    return coders_match(a.coder, b.coder) && (a.rate == b.rate || !a.rate || !b.rate);
}

uint16_t shorter_packet_time(uint16_t a, uint16_t b) {
    return a && b ? std::min(a, b) : std::max(a, b);
}

class offer_selection {
public:
    offer_selection(const channels_descriptor& offer, const channels& answer, sip_coder_order order)
        : offer_(offer), answer_(answer), order_(order) {}

    std::vector<coder_entry> answer_stream(uint16_t number);
    sip_active_coders active;

private:
    bool follows_answer() const { return order_ == sip_coder_order::of_answer; }
    bool is_video_without_variant(const coder_entry& offered) const;
    bool other_profile(const coder_entry& offered, const coder_entry& answered) const;
    void consider(coder_entry offered, coder_entry answered);

    const channels_descriptor& offer_;
    const channels& answer_;
    const sip_coder_order order_;
    std::vector<coder_entry> chosen_; // the codecs of the current stream
};

// True for a video codec that is offered only with SRTP, or only without.
bool offer_selection::is_video_without_variant(const coder_entry& offered) const {
    return coder_among(video_coders, offered.coder) &&
           std::ranges::none_of(offer_.record.coders, [&](const coder_entry& other) {
               return other.coder == offered.coder &&
                      entry_is_srtp(other) != entry_is_srtp(offered);
           });
}

// True if the offer has the same audio with and without SRTP, and this entry isn't the variant that
// the answer accepts.
bool offer_selection::other_profile(const coder_entry& offered, const coder_entry& answered) const {
    if (!offer_.srtp_alternatives || is_video_without_variant(offered))
        return false;
    const bool both_encrypted = offer_.record.key.suite && answer_.key.suite;
    return entry_is_srtp(offered) != (follows_answer() ? both_encrypted : entry_is_srtp(answered));
}

void offer_selection::consider(coder_entry offered, coder_entry answered) {
    if (!entries_match(offered, answered))
        return;
    if (other_profile(offered, answered) || !entry_has_port(offered))
        answered.port = answered.multicast_port = 0;
    answered.number = offered.number;
    answered.xmit = answered.recv = offered.xmit = offered.recv =
        shorter_packet_time(offered.recv, answered.recv);

    const bool known = std::ranges::any_of(chosen_, [&](const coder_entry& entry) {
        return entry.coder == answered.coder && entry.port == answered.port &&
               entry.flags == answered.flags;
    });
    if (known)
        return;
    chosen_.push_back(answered);

    coder_entry* slot = active_slot(active, offered.coder);
    if (slot && !slot->coder && entry_has_port(offered) && entry_has_port(answered))
        *slot = offered;
}

std::vector<coder_entry> offer_selection::answer_stream(uint16_t number) {
    std::vector<coder_entry> stream = offer_.record.coders;
    std::erase_if(stream, [&](const coder_entry& entry) { return entry.number != number; });
    if (stream.empty())
        return {};
    if (follows_answer()) {
        for (const coder_entry& answered : answer_.coders)
            for (const coder_entry& offered : stream)
                consider(offered, answered);
    } else {
        for (const coder_entry& offered : stream)
            for (const coder_entry& answered : answer_.coders)
                consider(offered, answered);
    }
    if (chosen_.empty()) {
        coder_entry& refused = chosen_.emplace_back(stream.front());
        refused.addr = refused.multicast_addr = {};
        refused.port = refused.multicast_port = 0;
    }
    std::ranges::stable_partition(chosen_, entry_has_port); // the first entry represents its stream
    return std::exchange(chosen_, {});
}

} // namespace

sip_active_coders sip_select_from_answer(const channels& offer, const channels& answer) {
    sip_active_coders active;
    const auto select = [&](const coder_entry& entry) {
        coder_entry* slot = active_slot(active, entry.coder);
        if (slot && !slot->coder && entry_has_port(entry))
            *slot = entry;
    };
    const auto is_offered = [&](const coder_entry& entry) {
        return std::ranges::any_of(offer.coders, std::bind_front(entries_match, entry));
    };
    // The answer may also list codecs that weren't offered, even first. The peer receives them, but
    // it sends only offered ones.
    std::ranges::for_each(answer.coders | std::views::filter(is_offered), select);
    std::ranges::for_each(answer.coders, select);
    return active;
}

sip_active_coders sip_select_for_offer(const channels_descriptor& offer,
                                       channels_descriptor& answer, sip_coder_order order) {
    offer_selection selection(offer, answer.record, order);
    channels result;
    for (uint16_t number = 0; number < selected_streams; ++number)
        for (const coder_entry& entry : selection.answer_stream(number))
            result.add_coder(entry);
    answer.record.coders = std::move(result.coders);
    answer.srtp_streams = offer.srtp_streams;
    return selection.active;
}

void sip_settle_keying(channels& offer, channels& answer, const sip_keying_rules& rules) {
    const uint8_t keying = rules.keying;
    const bool offers_sdes = offer.key.suite, offers_dtls = channels_has_fingerprint(offer);
    const bool impossible = keying == srtp_keying::no_srtp || (!offers_sdes && !offers_dtls) ||
                            (keying == srtp_keying::dtls && !offers_dtls) ||
                            (keying == srtp_keying::sdes && !offers_sdes);
    const bool prefers_dtls = keying == srtp_keying::dtls_sdes || keying == srtp_keying::dtls;
    const bool both_sdes = offers_sdes && answer.key.suite;
    const bool both_dtls = offers_dtls && channels_has_fingerprint(answer);
    const bool takes_dtls = !impossible && (prefers_dtls || !both_sdes);
    const bool takes_sdes = !impossible && both_sdes && !(prefers_dtls && both_dtls);

    if (!takes_dtls) {
        channels_remove_fingerprints(offer);
        if (rules.own_fingerprint)
            channels_remove_fingerprints(answer);
    }
    if (!takes_sdes) {
        offer.key = {};
        if (rules.own_key)
            answer.key = {};
    }
}

} // namespace tarv_os
