// Cuts a document of any length, which comes in pieces, into the elements within its top element.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace tarv_os {

class xml_element_stream {
public:
    void append(std::string_view piece);
    std::optional<std::string> next(); // the text of a whole element; none until more has come

    // A tag that closes another element than the last is found here. Who reads the elements finds
    // their other faults.
    bool is_broken() const { return broken_; }
    bool is_complete() const { return complete_ && !broken_; } // the top element has ended
    unsigned line() const { return line_; }

private:
    enum class outcome : uint8_t { none, element };
    outcome take(char c);
    bool ends_markup() const;
    outcome end_markup();
    std::string_view markup() const {
        return std::string_view(text_).substr(markup_, at_ - markup_);
    }

    std::string text_;   // from the start of what is being read
    size_t at_ = 0;      // behind what has been looked at
    size_t element_ = 0; // where the element starts, while in one
    size_t markup_ = 0;  // where the tag, comment or section starts, while in one
    bool in_markup_ = false;
    char quote_ = 0;                // that began an attribute's value, while in one
    std::vector<std::string> open_; // the elements around here, the top one first
    unsigned line_ = 1;
    bool complete_ = false;
    bool broken_ = false;
};

} // namespace tarv_os
