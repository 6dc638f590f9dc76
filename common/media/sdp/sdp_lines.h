// A session description cut into lines and tokens, all of them views into its text.
#pragma once

#include "common/media/sdp/sdp.h"

namespace tarv_os::sdp {

// The lines that matter of the session's own part or of a media section: what stands behind "=".
struct part {
    static constexpr size_t max_attributes = 100;

    std::optional<std::string_view> origin; // of each kind the first
    std::optional<std::string_view> connection;
    std::string_view media;
    std::vector<std::string_view> attributes;
};

struct lines {
    part session;
    std::vector<part> sections; // at most max_sections
};
std::optional<lines> split_lines(std::string_view description); // none for a line without "="

// What follows the name at the start of an attribute, in whatever case; none for another attribute.
std::optional<std::string_view> behind(std::string_view name, std::string_view attribute);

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
