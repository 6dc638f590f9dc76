// A text as a document may contain it. Bytes that aren't UTF-8 are converted from Latin-1, and
// forbidden characters are left out. Because of a single one, such as in the name of a phone, a
// browser rejects the whole document, and even closes a websocket.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace tarv_os {

enum class control_characters : uint8_t { allowed, forbidden };

class valid_text {
public:
    // `text` must outlive this object.
    valid_text(std::string_view text, control_characters controls);
    valid_text(const valid_text&) = delete;

    std::string_view view() const { return text_; }

private:
    std::string_view text_;
    std::string converted_; // empty if the text is plain ASCII
};

} // namespace tarv_os
