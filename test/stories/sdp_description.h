// SDP as a phone reads it, parsed without the code under test.
#pragma once

#include <algorithm>
#include <iterator>
#include <sstream>
#include <string>
#include <vector>

namespace tarv_os {

struct media_direction {
    bool sends = true, receives = true;

    static media_direction from_text(std::string_view text) {
        return {text == "sendrecv" || text == "sendonly", text == "sendrecv" || text == "recvonly"};
    }
    const char* text() const {
        return sends ? receives ? "sendrecv" : "sendonly" : receives ? "recvonly" : "inactive";
    }
    media_direction with(media_direction other_side) const {
        return {sends && other_side.receives, receives && other_side.sends};
    }
    bool operator==(const media_direction&) const = default;
};

inline constexpr char srtp_suite_of_phones[] = "AES_CM_128_HMAC_SHA1_80";

struct sdp_stream {
    std::string kind, formats; // such as "audio" and "RTP/AVP 8"
    unsigned port = 0;         // 0: the stream is refused
    std::string addr = {};
    media_direction direction = {};
    std::string key = {}; // SRTP key for the media that the author of this SDP sends

    bool is_audio() const { return kind == "audio" && port; }
    bool is_video() const { return kind == "video"; }
    bool is_secure() const { return formats.starts_with("RTP/SAVP"); }
    std::string profile() const { return formats.substr(0, formats.find(' ')); }
    std::vector<std::string> payload_types() const {
        std::istringstream words(formats.substr(profile().size()));
        return {std::istream_iterator<std::string>(words), {}};
    }
};

struct sdp_description {
    std::string text, owner;
    unsigned version = 0;
    std::vector<sdp_stream> streams;

    explicit sdp_description(const std::string& body = {}) : text(body) {
        std::istringstream lines(body);
        sdp_stream session;
        for (std::string line; std::getline(lines, line);) {
            while (!line.empty() && line.back() == '\r')
                line.pop_back();
            std::istringstream words(line.substr(std::min<size_t>(2, line.size())));
            sdp_stream& at = streams.empty() ? session : streams.back();
            if (line.starts_with("o=")) {
                std::string user, id, rest;
                words >> user >> id >> version;
                std::getline(words, rest);
                owner = id + rest;
            } else if (line.starts_with("c=IN IP4 ")) {
                at.addr = line.substr(9);
            } else if (line.starts_with("m=")) {
                sdp_stream begun = session;
                words >> begun.kind >> begun.port >> std::ws;
                std::getline(words, begun.formats);
                streams.push_back(begun);
            } else if (line.starts_with("a=crypto:") && at.key.empty()) {
                std::string number, suite, key;
                words >> number >> suite >> key;
                if (suite == srtp_suite_of_phones)
                    at.key = key.substr(0, key.find('|'));
            } else if (line.starts_with("a=sendrecv") || line.starts_with("a=sendonly") ||
                       line.starts_with("a=recvonly") || line.starts_with("a=inactive")) {
                at.direction = media_direction::from_text(line.substr(2));
            }
        }
    }
    const sdp_stream* audio() const {
        const auto found = std::ranges::find_if(streams, &sdp_stream::is_audio);
        return found == streams.end() ? nullptr : &*found;
    }
};

} // namespace tarv_os
