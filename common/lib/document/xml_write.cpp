#include "common/lib/document/xml.h"
#include "common/lib/str.h"

#include <cstring>

namespace tarv_os {

enum class line_ends : uint8_t { kept, escaped };

// Passes the text to put() in pieces, with entities for special characters. Leaves out zero bytes,
// which XML doesn't allow.
template <class Put>
static void escape_xml(std::string_view text, line_ends ends, Put put) {
    size_t done = 0;
    for (size_t i = 0; i < text.size(); ++i) {
        const char c = text[i];
        std::string_view entity = str::xml_entity(c);
        if (ends == line_ends::escaped && (c == '\n' || c == '\r'))
            entity = c == '\n' ? "&#xA;" : "&#xD;";
        if (entity.empty() && c)
            continue;
        put(text.substr(done, i - done));
        put(entity);
        done = i + 1;
    }
    put(text.substr(done));
}

size_t xml_escape(const char* text, size_t n, char* out) {
    char* const begin = out;
    escape_xml({text, strnlen(text, n)}, line_ends::escaped,
               [&](std::string_view piece) { out = std::copy(piece.begin(), piece.end(), out); });
    return out - begin;
}

std::string xml_escape(std::string_view text) {
    std::string escaped;
    escape_xml(up_to_zero(text), line_ends::escaped,
               [&](std::string_view piece) { escaped += piece; });
    return escaped;
}

std::string xml_escape_latin1(std::string_view text, bool is_utf8) {
    return is_utf8 ? xml_escape(text) : xml_escape(str::latin1_to_utf8(text));
}

std::string xml_escape_utf16(std::u16string_view units) {
    return xml_escape(str::ucs2_to_utf8(units));
}

void xml_escape_to_packet(packet& into, std::string_view text) {
    packet_writer writer(into);
    escape_xml(up_to_zero(text), line_ends::kept,
               [&](std::string_view piece) { writer.put(piece); });
}

packet xml_escape_packet(const packet& from) {
    packet escaped;
    {
        packet_writer writer(escaped);
        packet_cursor at;
        for (auto part = from.next_buffer(at); !part.empty(); part = from.next_buffer(at))
            escape_xml(part, line_ends::kept, [&](std::string_view piece) { writer.put(piece); });
    }
    return escaped;
}

// ---- Documents

void xml_io::encode(packet& out) {
    if (nodes_.size())
        encode_node(0, out);
}

void xml_io::encode_node(index first, packet& out) {
    packet_writer writer(out);
    const index end = nodes_.end(first);
    index open = none; // the innermost element whose end tag isn't written yet
    for (index i = first; i != end;) {
        index next = i + 1;
        switch (nodes_[i].type) {
        case node_type::element:
            if (write_start_tag(i, writer))
                open = i;
            else
                next = nodes_.end(i);
            break;
        case node_type::content:
            writer.put(view(i));
            break;
        case node_type::packet:
            writer.join(std::exchange(packets_[nodes_[i].length], {}));
            break;
        case node_type::attribute:
        case node_type::value:
        case node_type::reference:
            break;
        }
        for (i = next; open != none && nodes_.end(open) == i;) {
            writer.put("</");
            writer.put(view(open));
            writer.put(">");
            open = open == first ? none : parent(open);
        }
    }
}

// Writes all attributes, including those that come after other nodes. Returns false for an element
// without content, which needs no end tag.
bool xml_io::write_start_tag(index element, packet_writer& out) const {
    bool has_content = false;
    out.put("<");
    out.put(view(element));
    for (index i = nodes_.first_child(element); i != none; i = nodes_.next_child(element, i)) {
        const node_type kind = type(i);
        has_content |=
            kind == node_type::element || kind == node_type::content || kind == node_type::packet;
        if (kind != node_type::attribute || nodes_[i].removed)
            continue;
        out.put(" ");
        out.put(view(i));
        out.put("=\"");
        if (i + 1 < nodes_.size())
            escape_xml(view(i + 1), line_ends::escaped,
                       [&](std::string_view piece) { out.put(piece); });
        out.put("\"");
    }
    out.put(has_content ? ">" : "/>");
    return has_content;
}

} // namespace tarv_os
