#include "common/protocol/sip/description/sip_answer_shape.h"

#include <algorithm>

namespace tarv_os {

namespace {

class answer_shape {
public:
    answer_shape(const channels& answer, const channels_descriptor& offer)
        : answer_(answer), offer_(offer), shaped_(answer) {
        shaped_.coders.clear();
    }

    channels by_profile();
    channels by_kind();
    channels as_one_stream();

private:
    // Puts the answer's entries for these codecs on the stream. `adjust` may change an entry, or
    // leave it out by returning false. Returns false if the stream gets no entry.
    bool put(uint64_t coders, uint16_t stream, auto adjust) {
        bool any = false;
        for (coder_entry entry : answer_.coders) {
            entry.number = stream;
            if (coder_among(coders, entry.coder) && adjust(entry)) {
                shaped_.add_coder(entry);
                any = true;
            }
        }
        return any;
    }
    bool put_alternative(const coder_entry& offered);

    const channels& answer_;
    const channels_descriptor& offer_;
    channels shaped_;
};

// Puts the answer for this offered stream. Audio goes only to the stream with SRTP.
bool answer_shape::put_alternative(const coder_entry& offered) {
    for (const uint64_t kind : {t38_coders, video_coders})
        if (coder_among(kind, offered.coder))
            return put(kind, offered.number, [](coder_entry&) { return true; });
    if (!offer_.is_srtp_stream(offered.number) || !coder_among(audio_stream_coders, offered.coder))
        return false;
    return put(~(t38_coders | video_coders), offered.number, [](coder_entry& entry) {
        entry.flags |= coder_entry::srtp;
        return true;
    });
}

// The offer has audio on two streams, with and without SRTP, and the answer accepts both: keeps
// only the stream with SRTP.
channels answer_shape::by_profile() {
    uint16_t last_stream = 0;
    for (coder_entry offered : offer_.record.coders) {
        if (offered.number <= last_stream)
            continue;
        last_stream = offered.number;
        if (put_alternative(offered))
            continue;
        offered.port = offered.multicast_port = 0;
        shaped_.add_coder(offered);
    }
    return shaped_;
}

channels answer_shape::by_kind() {
    std::vector<uint64_t> unanswered{t38_coders, video_coders, audio_coders | audio_companions};
    bool fax_alone = false; // the offer begins with T.38, and the answer accepts it
    for (const coder_entry& offered : offer_.record.coders) {
        const auto found = std::ranges::find_if(
            unanswered, [&](uint64_t kind) { return coder_among(kind, offered.coder); });
        if (found == unanswered.end())
            continue;
        const uint64_t kind = *found;
        unanswered.erase(found);

        const bool answered = put(kind, offered.number, [&](coder_entry& entry) {
            if (answer_.key.suite)
                entry.flags |= coder_entry::srtp;
            if (fax_alone) {
                entry.addr = entry.multicast_addr = {};
                entry.port = entry.multicast_port = 0;
            }
            return kind != t38_coders || entry.port;
        });
        if (!answered) {
            coder_entry refused = offered;
            refused.addr = {};
            refused.port = refused.multicast_port = 0;
            shaped_.add_coder(refused);
        }
        if (answered && kind == t38_coders && &offered == &offer_.record.coders.front())
            fax_alone = true;
    }
    return shaped_;
}

channels answer_shape::as_one_stream() {
    const bool fax_alone =
        !channels_has_our_ports(answer_.type) && channels_first_coder(answer_) == coder::t38udp;
    for (coder_entry entry : answer_.coders) {
        entry.number = 1;
        if (answer_.key.suite)
            entry.flags |= coder_entry::srtp;
        if (fax_alone && !shaped_.coders.empty()) { // a codec after T.38: refuse it
            entry.addr = {};
            entry.port = 0;
        }
        shaped_.add_coder(entry);
    }
    return shaped_;
}

} // namespace

channels sip_shape_answer(const channels& answer, const channels_descriptor& offer) {
    answer_shape shape(answer, offer);
    if (channels_has_srtp_alternatives(answer))
        return shape.by_profile();
    return channels_mixes_media_kinds(offer.record) ? shape.by_kind() : shape.as_one_stream();
}

} // namespace tarv_os
