// Script elements inside C++ tests, and how the form of an event checks one against them.
#pragma once

#include "test/script_form.h"
#include "test/script_text.h"

#include <gtest/gtest.h>

namespace tarv_os {

inline script_element element_of(std::string_view xml) {
    const auto text = std::make_shared<script_text>(xml.size() + 1);
    text->buffer[xml.copy(text->buffer.get(), xml.size())] = 0;
    EXPECT_EQ(text->document.read(), xml_io::result::complete);
    return {text, 0};
}

// The first field of the event that the element demands otherwise, "type" for another event, and ""
// when it matches.
inline std::string difference(const event& sent, std::string_view xml) {
    const auto [expected, field] = check_event(sent, element_of(xml));
    return !expected ? "type" : field ? field : "";
}

} // namespace tarv_os
