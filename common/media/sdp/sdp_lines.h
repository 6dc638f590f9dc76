// A session description cut into lines and tokens, all of them views into its text.
#pragma once

#include "common/media/sdp/sdp.h"

namespace tarv_os::sdp {

// The attributes that matter, each with what it begins with, in whatever case.
enum class attribute_name : uint8_t {
    other,
    candidate,       // "candidate:"
    crypto,          // "crypto:"
    fingerprint,     // "fingerprint:"
    fmtp,            // "fmtp:"
    gpmd,            // "gpmd:"
    ice_lite,        // "ice-lite"
    ice_pwd,         // "ice-pwd:"
    ice_ufrag,       // "ice-ufrag:"
    inactive,        // "inactive"
    ptime,           // "ptime:"
    recvonly,        // "recvonly"
    rtpmap,          // "rtpmap:"
    sctpmap,         // "sctpmap:"
    sendonly,        // "sendonly"
    sendrecv,        // "sendrecv"
    setup,           // "setup:"
    silence_supp_on, // "silenceSupp:on"
};
struct attribute {
    attribute_name name;
    std::string_view value;         // what follows the name
    std::optional<uint32_t> number; // which that begins with: a format's for most that tell of one
};

// The lines that matter of the session's own part or of a media section: what stands behind "=".
struct part {
    static constexpr size_t max_attributes = 100;

    std::optional<std::string_view> origin; // of each kind the first
    std::optional<std::string_view> connection;
    std::string_view media;
    std::vector<attribute> attributes;
};

struct lines {
    part session;
    std::vector<part> sections; // at most max_sections
};
std::optional<lines> split_lines(std::string_view description); // none for a line without "="

// What follows the beginning of the text, in whatever case; none for a text that begins otherwise.
std::optional<std::string_view> behind(std::string_view beginning, std::string_view text);

class tokenizer {
public:
    static constexpr size_t max_line = 511; // the rest of a longer one isn't read

    explicit tokenizer(std::string_view line) : rest_(line.substr(0, max_line)) {}

    // Up to the delimiter, without blanks around it; empty at the end. Text in parentheses stays
    // whole.
    std::string_view next(char delimiter = ' ');
    bool at_end() const { return rest_.empty(); }

private:
    std::string_view rest_;
};

uint16_t decimal16(std::string_view token); // the low bits of a number; 0 for none

} // namespace tarv_os::sdp
