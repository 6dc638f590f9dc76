#include "common/protocol/sip/negotiation/sip_session_streams.h"

#include "common/protocol/sip/message/sip_text.h"

#include <algorithm>

namespace tarv_os {

static bool is_media_line(std::string_view line) {
    return line.starts_with("m=");
}

// What has no name here, such as text or video in VP8, has no coder to be written.
static bool is_named_stream(const channels& record, size_t number) {
    return std::ranges::any_of(record.coders, [&](const coder_entry& entry) {
        return entry.number == number && entry.coder != coder::unknown_audio &&
               entry.coder != coder::unknown_video;
    });
}

void sip_session_streams::note(str::view peers_description, const channels& record) {
    streams_.clear();
    for (std::string_view rest = peers_description; const auto line = sip_next_line(rest);) {
        if (!is_media_line(*line))
            continue;
        std::string_view words = *line;
        const std::string_view kind = str::take_word(words);
        str::take_word(words); // the port
        streams_.push_back({.kind = std::string(kind),
                            .refusal = lib_string("%s 0 %s\r\n", kind, words),
                            .named = is_named_stream(record, streams_.size() + 1)});
    }
}

std::string sip_session_streams::fit(std::string description, source from, role as) const {
    std::string fitted;
    std::vector<std::string> own;
    for (std::string_view rest = description; const auto line = sip_next_line(rest);) {
        if (is_media_line(*line))
            own.emplace_back();
        (own.empty() ? fitted : own.back()).append(*line).append("\r\n");
    }
    const bool answer = as == role::answer;
    const auto same_kind = [](const stream& there, const std::string& here) {
        return here.starts_with(there.kind);
    };
    const bool fits = (answer ? own.size() == streams_.size() : own.size() >= streams_.size()) &&
                      std::equal(streams_.begin(), streams_.end(), own.begin(), same_kind);
    if (streams_.empty() || fits)
        return description;

    // Fax takes the place of the sound (RFC 3264, section 8.3.3).
    const auto is_sound = [](std::string_view each) { return each.starts_with("m=audio"); };
    const bool fax_alone = !answer && std::ranges::none_of(own, is_sound);
    for (const stream& each : streams_) {
        const std::string_view kind = each.kind;
        const std::string_view wanted = fax_alone && is_sound(kind) ? "m=image" : kind;
        const auto found =
            std::ranges::find_if(own, [&](const auto& mine) { return mine.starts_with(wanted); });
        const bool can_answer = each.named || !answer || from == source::other_side;
        if (found == own.end() || !can_answer) {
            fitted += each.refusal;
        } else {
            fitted += *found;
            own.erase(found);
        }
    }
    if (!answer)
        for (const std::string& further : own)
            fitted += further;
    return fitted;
}

} // namespace tarv_os
