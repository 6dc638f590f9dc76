// A session description split into lines and tokens, which are views into its text.
#pragma once

#include "common/media/sdp/sdp.h"

namespace tarv_os::sdp {

// The attributes that are read. The comments show the text that identifies them, in any case.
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
    std::string_view value;         // the text after the name
    std::optional<uint32_t> number; // number at the start of `value`, usually a payload type
};

// The lines that we read from the session part or from one media section, without their type and
// "=".
struct part {
    static constexpr size_t max_attributes = 100;

    std::optional<std::string_view> origin; // of repeated lines, the first one counts
    std::optional<std::string_view> connection;
    std::string_view media;
    std::vector<attribute> attributes;
};

struct lines {
    part session;
    std::vector<part> sections; // at most max_sections
};
std::optional<lines> split_lines(std::string_view description); // none for a line without "="

// Returns the text after `beginning`, ignoring case. Returns none if the text starts differently.
std::optional<std::string_view> value_after(std::string_view beginning, std::string_view text);

class tokenizer {
public:
    static constexpr size_t max_line = 511; // longer lines are cut off

    explicit tokenizer(std::string_view line) : rest_(line.substr(0, max_line)) {}

    // Returns the text up to the delimiter, without blanks around it. Returns an empty text at the
    // end. Doesn't split text in parentheses.
    std::string_view next(char delimiter = ' ');
    bool at_end() const { return rest_.empty(); }

private:
    std::string_view rest_;
};

uint16_t decimal16(std::string_view token); // the low 16 bits of the number; 0 if there is none

} // namespace tarv_os::sdp
