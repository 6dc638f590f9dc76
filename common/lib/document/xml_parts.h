// Finds where the parts of an XML text end, for both readers.
#pragma once

#include "common/lib/document/document.h"

#include <cstring>

namespace tarv_os {

enum class xml_part : uint8_t {
    tag_name = 1,
    attribute_name = 2,
    name_and_blanks = 4, // before the '=', where blanks are skipped
    plain_value = 8,
};

inline constexpr document_parts xml_parts = [] {
    document_parts parts{};
    const auto all_but = [&](xml_part part, std::string_view ends) {
        for (int c = 1; c < 256; ++c)
            if (ends.find(static_cast<char>(c)) == ends.npos)
                parts[c] |= static_cast<uint8_t>(part);
    };
    all_but(xml_part::tag_name, "/> \t\r\n");
    all_but(xml_part::attribute_name, "=> \t\r\n");
    all_but(xml_part::name_and_blanks, "=<>");
    all_but(xml_part::plain_value, "\"'&");
    return parts;
}();

inline char* skip_xml(char* at, xml_part part) {
    return skip_document_part(at, xml_parts, static_cast<uint8_t>(part));
}

// The quote that ends an attribute's value, or the end of the text.
inline char* end_of_xml_value(char* at, char quote, bool& has_entities) {
    while (*(at = skip_xml(at, xml_part::plain_value)) && *at != quote && *at != '&')
        ++at; // the other kind of quote is part of the value
    if (*at != '&')
        return at;
    has_entities = true;
    return strchrnul(at, quote);
}

} // namespace tarv_os
