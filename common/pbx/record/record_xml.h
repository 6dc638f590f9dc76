// XML elements of records as text, for the directory and for listings.
#pragma once

#include "common/lib/document/record_io.h"

namespace tarv_os {

// Returns the element that `write` adds to the given node.
template <std::invocable<xml_body_node> Write>
std::string xml_text_of(Write write) {
    xml_io document;
    write(xml_body_node(document, xml_io::none));
    return document.encode().str();
}

template <class Record>
requires requires {
    Record::element_name;
}
std::string xml_text_of(const Record& record) {
    return xml_text_of([&](xml_body_node top) { add_record(top, record); });
}

// Appends an element of that name, which `fill` completes.
template <std::invocable<xml_body_node> Fill>
void append_xml(packet& out, const char* name, Fill fill) {
    xml_io document;
    fill(xml_body_node(document, xml_io::none).add(name));
    document.encode(out);
}

// Reads stored XML without the size limit for documents of peers: a user's contacts alone may
// exceed that.
class stored_xml : public xml_body_reader {
public:
    explicit stored_xml(std::string_view text) : xml_body_reader(xml_io::unlimited_nodes(), text) {}
};

// Converts hexadecimal digits to bytes. Missing bytes are zero.
template <class Bytes>
Bytes bytes_of_hex(std::string_view digits) {
    Bytes bytes;
    str::hex_to_bytes(digits, bytes);
    return bytes;
}
template <class Bytes>
std::optional<Bytes> bytes_if_any(std::string_view digits) { // none for an empty text
    return digits.empty() ? std::nullopt : std::optional(bytes_of_hex<Bytes>(digits));
}

inline std::optional<guid> guid_of_hex(std::string_view digits) { // none unless exactly 32 digits
    guid id;
    const bool whole = digits.size() == 2 * id.size() && str::hex_to_bytes(digits, id) == id.size();
    return whole ? std::optional(id) : std::nullopt;
}

inline std::string hex_of_bytes(std::span<const uint8_t> bytes) {
    return lib_string("%H", bytes);
}
template <class Bytes>
text hex_if_any(const std::optional<Bytes>& bytes) {
    return bytes ? text(hex_of_bytes(*bytes)) : text();
}

} // namespace tarv_os
