// A session description split into lines and tokens, which are views into its text.
#pragma once

#include "common/media/sdp/sdp.h"

namespace tarv_os::sdp {

// The attributes that are read, with the text at their start, whose case is ignored.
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
    std::optional<uint32_t> number; // at the start of `value`; mostly a payload type
};

// The lines that are read, from the session part or a media section, without their type and "=".
struct part {
    static constexpr size_t max_attributes = 100;

    std::optional<std::string_view> origin; // only the first line of each type
    std::optional<std::string_view> connection;
    std::string_view media;
    std::vector<attribute> attributes;
};

struct lines {
    part session;
    std::vector<part> sections; // at most max_sections
};
std::optional<lines> split_lines(std::string_view description); // none for a line without "="

// What follows `beginning` in the text, ignoring case; none if the text starts differently.
std::optional<std::string_view> value_after(std::string_view beginning, std::string_view text);

class tokenizer {
public:
    static constexpr size_t max_line = 511; // longer lines are cut off

    explicit tokenizer(std::string_view line) : rest_(line.substr(0, max_line)) {}

    // The text up to the delimiter, without blanks around it; empty at the end. Text in parentheses
    // isn't split.
    std::string_view next(char delimiter = ' ');
    bool at_end() const { return rest_.empty(); }

private:
    std::string_view rest_;
};

uint16_t decimal16(std::string_view token); // the low bits of a number; 0 for none

} // namespace tarv_os::sdp
