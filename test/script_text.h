// The text that script elements point into.
#pragma once

#include "test/test.h"

#include <memory>
#include <string>

namespace tarv_os {

// A part of a script's text, and the parsed nodes that point into it. It exists as long as any
// script_element refers to it.
struct script_text {
    static constexpr char closing_tags[] = "</steps></test>";
    explicit script_text(size_t size); // the buffer has room for the closing tags after the text

    char* end(); // end of the text read so far

    size_t size; // includes the zero byte at the end
    std::unique_ptr<char[]> buffer;
    xml_io document;
    std::vector<bool> was_read; // for each element and attribute
};

} // namespace tarv_os
