// Splits an XML document, which arrives in pieces, into the children of its top element.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace tarv_os {

class xml_element_stream {
public:
    void append(std::string_view piece);
    std::optional<std::string> next(); // the text of a complete element; none until more arrives

    // Only wrong nesting is detected here. Other errors show when an element is parsed.
    bool is_broken() const { return broken_; }
    bool is_complete() const { return complete_ && !broken_; } // the top element has ended
    unsigned line() const { return line_; }

private:
    enum class outcome : uint8_t { none, element };
    outcome read_character(char c);
    bool ends_markup() const;
    outcome end_markup();
    std::string_view markup() const {
        return std::string_view(text_).substr(markup_, at_ - markup_);
    }

    std::string text_;   // text from the start of the current element or tag
    size_t at_ = 0;      // after the last character examined
    size_t element_ = 0; // start of the current element
    size_t markup_ = 0;  // start of the current tag, comment or section
    bool in_markup_ = false;
    char quote_ = 0;                // around the current attribute value, or 0
    std::vector<std::string> open_; // the open elements, outermost first
    unsigned line_ = 1;
    bool complete_ = false;
    bool broken_ = false;
};

} // namespace tarv_os
