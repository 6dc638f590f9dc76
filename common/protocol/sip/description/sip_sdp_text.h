// SDP as text, to pass on media that are unknown here.
#pragma once

#include "common/lib/str.h"
#include "common/media/sdp/sdp.h"

#include <string>
#include <vector>

namespace tarv_os {

// "m=audio 6000 RTP/AVP 8 0"
struct sip_media_line {
    explicit sip_media_line(std::string_view section);
    bool is_open() const { return port != "0"; }
    bool is_srtp() const { return str::contains(profile, "/SAVP"); }
    bool is_plain_with_key() const { return has_key && is_open() && !is_srtp(); }
    std::string refused() const { return lib_string("%s 0 %s %s\r\n", kind, profile, formats); }

    std::string kind, port, profile, formats;
    bool has_key = false;
};

// True if the lines offer audio, all of it with SRTP.
bool sip_have_only_srtp(const auto& lines) {
    bool any = false;
    for (const sip_media_line& line : lines) {
        if (line.kind != "m=audio" || !line.is_open())
            continue;
        if (!line.is_srtp())
            return false;
        any = true;
    }
    return any;
}

struct sip_sdp_text {
    explicit sip_sdp_text(std::string_view description);
    std::string join() const;

    // Returns the direction of a media section, or of the session if the section has none.
    sdp::direction direction_of(const std::string& section) const;
    static void set_direction(std::string& section, sdp::direction which);
    static void end_last_line(std::string& section); // adds a missing line end
    void set_origin(const std::string& origin);
    void hide_user();          // removes the user name from the origin line
    bool limits_audio() const; // true if any audio isn't "sendrecv"
    // Changes audio from "recvonly" to "sendrecv". Returns false if there is none.
    bool let_held_audio_send();
    // True for RTP/AVP with an SDES key. Many phones offer optional SRTP in this way, and some
    // later refuse any other profile.
    bool has_optional_key() const;
    // The SDES key of the first open video, such as "inline:...". Empty if it has none.
    std::string_view video_key() const;
    // Replaces the key of the video. Without a key it becomes plain RTP.
    void set_video_key(std::string_view key);

    std::string head;                  // the lines before the first "m=" line
    std::vector<std::string> sections; // media sections, each from its "m=" line
};

} // namespace tarv_os
