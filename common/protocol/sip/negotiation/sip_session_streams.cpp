#include "common/protocol/sip/negotiation/sip_session_streams.h"

#include "common/lib/str.h"

#include <algorithm>

namespace tarv_os {

// What has no name here, such as text or video in VP8, has no coder to be written.
static bool is_named_stream(const channels& record, size_t number) {
    return std::ranges::any_of(record.coders, [&](const coder_entry& entry) {
        return entry.number == number && entry.coder != coder::unknown_audio &&
               entry.coder != coder::unknown_video;
    });
}

void sip_session_streams::note(str::view peers_description, const sdp::session& session,
                               const channels& record, directions count) {
    streams_.clear();
    for (const std::string& section : sip_sdp_text(peers_description).sections) {
        std::string_view words = section;
        words = words.substr(0, words.find('\r'));
        const std::string_view kind = str::take_word(words);
        str::take_word(words); // the port
        const size_t place = streams_.size();
        streams_.push_back({.kind = std::string(kind),
                            .refusal = lib_string("%s 0 %s\r\n", kind, words),
                            .named = is_named_stream(record, place + 1)});
        if (count == directions::followed && place < session.sections.size())
            streams_.back().direction = session.sections[place].direction;
    }
}

// Each in the place of one that the peer has named.
std::vector<std::string> sip_session_streams::arrange(std::vector<std::string> own, source from,
                                                      role as) const {
    const bool answer = as == role::answer;
    const auto same_kind = [](const stream& there, const std::string& here) {
        return here.starts_with(there.kind);
    };
    if ((answer ? own.size() == streams_.size() : own.size() >= streams_.size()) &&
        std::equal(streams_.begin(), streams_.end(), own.begin(), same_kind))
        return own;

    // Fax takes the place of the sound (RFC 3264, section 8.3.3).
    const auto is_sound = [](std::string_view each) { return each.starts_with("m=audio"); };
    const bool fax_alone = !answer && std::ranges::none_of(own, is_sound);
    std::vector<std::string> arranged;
    for (const stream& each : streams_) {
        const std::string_view kind = each.kind;
        const std::string_view wanted = fax_alone && is_sound(kind) ? "m=image" : kind;
        const auto found =
            std::ranges::find_if(own, [&](const auto& mine) { return mine.starts_with(wanted); });
        const bool can_answer = each.named || !answer || from == source::other_side;
        if (found == own.end() || !can_answer) {
            arranged.push_back(each.refusal);
        } else {
            arranged.push_back(std::move(*found));
            own.erase(found);
        }
    }
    if (!answer)
        std::ranges::move(own, std::back_inserter(arranged));
    return arranged;
}

// What an answer may say: sending where the offer receives, and the other way round.
static sdp::direction allowed_by(sdp::direction offered, sdp::direction said) {
    const auto allows = [&](sdp::direction own, sdp::direction peers) {
        const auto has = [](sdp::direction which, sdp::direction part) {
            return which == part || which == sdp::direction::sendrecv;
        };
        return has(said, own) && has(offered, peers);
    };
    const bool sends = allows(sdp::direction::sendonly, sdp::direction::recvonly);
    const bool receives = allows(sdp::direction::recvonly, sdp::direction::sendonly);
    return sends      ? receives ? sdp::direction::sendrecv : sdp::direction::sendonly
           : receives ? sdp::direction::recvonly
                      : sdp::direction::inactive;
}

void sip_session_streams::fit(sip_sdp_text& description, source from, role as) const {
    if (streams_.empty())
        return;
    description.sections = arrange(std::move(description.sections), from, as);
    if (as == role::offer)
        return;
    for (size_t i = 0; i < streams_.size(); ++i) {
        std::string& section = description.sections[i];
        const sdp::direction said = description.direction_of(section);
        if (const auto allowed = allowed_by(streams_[i].direction, said); allowed != said)
            description.set_direction(section, allowed);
    }
}

} // namespace tarv_os
