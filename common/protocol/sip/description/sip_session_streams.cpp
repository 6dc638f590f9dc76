#include "common/protocol/sip/description/sip_session_streams.h"

#include "common/lib/str.h"

#include <algorithm>

namespace tarv_os {

// True if the record has a codec for the stream. Media that are unknown here, such as text or VP8
// video, have none.
static bool is_named_stream(const channels& record, size_t number) {
    return std::ranges::any_of(record.coders, [&](const coder_entry& entry) {
        return entry.number == number && entry.coder != coder::unknown_audio &&
               entry.coder != coder::unknown_video;
    });
}

void sip_session_streams::note(str::view peers_description, const sdp::session& session,
                               const channels& record, directions count) {
    // Limits the memory, because an INVITE can have a thousand media lines.
    constexpr size_t most_kept = 64;
    streams_.clear();
    for (const std::string& section : sip_sdp_text(peers_description).sections) {
        const size_t place = streams_.size();
        if (place == most_kept)
            return;
        stream& each = streams_.emplace_back(sip_media_line(section));
        each.is_known = is_named_stream(record, place + 1);
        if (count == directions::followed && place < session.sections.size())
            each.direction = session.sections[place].direction;
    }
}

bool sip_session_streams::fits(const std::vector<std::string>& own, role as) const {
    const bool answer = as == role::answer;
    const auto fits_there = [&](const stream& there, const std::string& section) {
        const sip_media_line here(section);
        return here.kind == there.line.kind &&
               (!answer || !here.is_open() ||
                (there.line.is_open() && here.is_srtp() == there.line.is_srtp()));
    };
    return (answer ? own.size() == streams_.size() : own.size() >= streams_.size()) &&
           std::equal(streams_.begin(), streams_.end(), own.begin(), fits_there);
}

// Returns the first "c=" line of the sections, or nothing if the session has one for all.
static std::string address_line(const std::vector<std::string>& sections) {
    for (std::string_view rest : sections)
        while (!rest.empty())
            if (const std::string_view line = str::take_line(rest); line.starts_with("c="))
                return std::string(line) + "\r\n";
    return {};
}

// Returns the kind of section that belongs to the peer's media line. An offer of fax alone takes
// the place of the audio, and one of audio alone that of the fax (RFC 3264, section 8.3.3).
std::string sip_session_streams::kind_for(const sip_media_line& there,
                                          const std::vector<std::string>& offer) const {
    const auto has_line = [&](const char* kind) {
        return std::ranges::any_of(streams_,
                                   [&](const stream& each) { return each.line.kind == kind; });
    };
    const auto offers = [&](const char* kind) {
        return std::ranges::any_of(
            offer, [&](const std::string& section) { return section.starts_with(kind); });
    };
    if (there.kind == "m=audio" && !offers("m=audio") && !has_line("m=image"))
        return "m=image";
    if (there.kind == "m=image" && !offers("m=image") && !has_line("m=audio"))
        return "m=audio";
    return there.kind;
}

// Puts our sections in the order of the peer's media lines. A section prefers a line that agrees
// with it about SRTP.
void sip_session_streams::arrange(std::vector<std::string>& own, source from, role as) const {
    const bool answer = as == role::answer;
    std::ranges::for_each(own, sip_sdp_text::end_last_line);
    const std::string address = address_line(own);
    std::vector<std::string> kinds;
    for (const stream& there : streams_)
        kinds.push_back(answer ? there.line.kind : kind_for(there.line, own));

    std::vector<std::string> arranged(streams_.size());
    enum class srtp : bool { must_agree, may_differ };
    const auto place = [&](srtp rule) {
        for (size_t i = 0; i < streams_.size(); ++i) {
            const sip_media_line& there = streams_[i].line;
            const bool can_answer =
                there.is_open() && (streams_[i].is_known || from == source::other_side);
            if (!arranged[i].empty() || (answer && !can_answer))
                continue;
            const bool may_differ = rule == srtp::may_differ || kinds[i] != there.kind;
            const auto found = std::ranges::find_if(own, [&](const std::string& section) {
                const sip_media_line here(section);
                return here.kind == kinds[i] && (may_differ || here.is_srtp() == there.is_srtp()) &&
                       (!answer || here.is_open());
            });
            if (found == own.end())
                continue;
            arranged[i] = std::move(*found);
            own.erase(found);
        }
    };
    place(srtp::must_agree);
    if (!answer || std::ranges::all_of(arranged, &std::string::empty))
        place(srtp::may_differ);
    for (size_t i = 0; i < streams_.size(); ++i)
        if (arranged[i].empty())
            arranged[i] = streams_[i].line.refused() + address; // 0.0.0.0 would mean hold
    if (!answer)
        std::ranges::move(own, std::back_inserter(arranged));
    own = std::move(arranged);
}

// Returns the direction that an answer may have: it sends only if the offer receives, and vice
// versa.
static sdp::direction allowed_by(sdp::direction offered, sdp::direction wanted) {
    using enum sdp::direction;
    const auto sends = [](sdp::direction which) { return which == sendonly || which == sendrecv; };
    const auto receives = [](sdp::direction which) {
        return which == recvonly || which == sendrecv;
    };
    const bool may_receive = receives(wanted) && sends(offered);
    if (sends(wanted) && receives(offered))
        return may_receive ? sendrecv : sendonly;
    return may_receive ? recvonly : inactive;
}

bool sip_session_streams::fit(sip_sdp_text& description, source from, role as) const {
    if (streams_.empty())
        return false;
    bool changed = !fits(description.sections, as);
    if (changed)
        arrange(description.sections, from, as);
    if (as == role::offer)
        return changed;
    for (size_t i = 0; i < streams_.size(); ++i) {
        std::string& section = description.sections[i];
        const sdp::direction wanted = description.direction_of(section);
        const sdp::direction allowed = allowed_by(streams_[i].direction, wanted);
        if (allowed == wanted)
            continue;
        description.set_direction(section, allowed);
        changed = true;
    }
    return changed;
}

} // namespace tarv_os
