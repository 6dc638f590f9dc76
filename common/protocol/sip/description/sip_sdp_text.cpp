#include "common/protocol/sip/description/sip_sdp_text.h"

#include <algorithm>

namespace tarv_os {

namespace {

constexpr std::string_view line_end = "\r\n";

struct told_direction {
    size_t at, length; // position of a word such as "sendrecv"
    sdp::direction which;
};

std::optional<told_direction> find_direction(std::string_view lines) {
    for (std::string_view rest = lines; !rest.empty();) {
        const auto name = str::after_prefix(str::take_line(rest), "a=");
        for (const auto which : {sdp::direction::inactive, sdp::direction::recvonly,
                                 sdp::direction::sendonly, sdp::direction::sendrecv})
            if (name == sdp::direction_name(which))
                return told_direction{static_cast<size_t>(name->data() - lines.data()),
                                      name->size(), which};
    }
    return {};
}

} // namespace

sip_media_line::sip_media_line(std::string_view section)
    : has_key(str::contains(section, "\na=crypto:")) {
    std::string_view rest = str::take_line(section);
    for (std::string* word : {&kind, &port, &profile})
        *word = str::take_word(rest);
    formats = str::trim(rest);
}

sip_sdp_text::sip_sdp_text(std::string_view description) {
    while (!description.empty()) {
        const size_t next = description.find("\nm=", 1);
        const size_t end = next == description.npos ? description.size() : next + 1;
        const std::string_view part = description.substr(0, end);
        if (part.starts_with("m="))
            sections.emplace_back(part);
        else
            head = part;
        description.remove_prefix(end);
    }
}

std::string sip_sdp_text::join() const {
    std::string whole = head;
    for (const std::string& section : sections)
        whole += section;
    return whole;
}

sdp::direction sip_sdp_text::direction_of(const std::string& section) const {
    const auto found = find_direction(section);
    const auto otherwise = found ? found : find_direction(head);
    return otherwise ? otherwise->which : sdp::direction::sendrecv;
}

void sip_sdp_text::set_direction(std::string& section, sdp::direction which) {
    const char* name = sdp::direction_name(which);
    if (const auto found = find_direction(section)) {
        section.replace(found->at, found->length, name);
    } else {
        end_last_line(section);
        section += lib_string("a=%s\r\n", name);
    }
}

void sip_sdp_text::end_last_line(std::string& section) {
    if (!section.ends_with('\n'))
        section += line_end;
}

bool sip_sdp_text::limits_audio() const {
    return std::ranges::any_of(sections, [this](const std::string& section) {
        return section.starts_with("m=audio") && direction_of(section) != sdp::direction::sendrecv;
    });
}

bool sip_sdp_text::let_held_audio_send() {
    bool changed = false;
    for (std::string& section : sections)
        if (section.starts_with("m=audio") && direction_of(section) == sdp::direction::recvonly) {
            set_direction(section, sdp::direction::sendrecv);
            changed = true;
        }
    return changed;
}

bool sip_sdp_text::has_optional_key() const {
    return std::ranges::any_of(sections, [](const std::string& section) {
        return sip_media_line(section).is_plain_with_key();
    });
}

std::string_view sip_sdp_text::video_key() const {
    for (const std::string_view section : sections) {
        const sip_media_line line(section);
        const size_t key = section.find("inline:");
        if (line.kind == "m=video" && line.is_open() && line.has_key && key != section.npos)
            return section.substr(key, section.find_first_of(line_end, key) - key);
    }
    return {};
}

void sip_sdp_text::set_video_key(std::string_view key) {
    const std::string former(video_key()), profile = "RTP/SAVP";
    for (std::string& section : sections) {
        const size_t at = former.empty() ? section.npos : section.find(former);
        if (!section.starts_with("m=video") || at == section.npos)
            continue;
        if (!key.empty()) {
            section.replace(at, former.size(), key);
            continue;
        }
        const size_t line = section.rfind("a=crypto", at);
        section.erase(line, at + former.size() + line_end.size() - line);
        if (const size_t srtp = section.find(profile); srtp != section.npos)
            section.replace(srtp, profile.size(), "RTP/AVP");
    }
}

void sip_sdp_text::set_origin(const std::string& origin) {
    const size_t at = head.find("o=");
    if (at != head.npos)
        head.replace(at, head.find_first_of(line_end, at) - at, "o=" + origin);
}

void sip_sdp_text::hide_user() {
    const size_t at = head.find("o=");
    if (at != head.npos)
        head.replace(at, head.find_first_of(" \r\n", at) - at, "o=-");
}

} // namespace tarv_os
