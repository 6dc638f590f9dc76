#include "common/pbx/client/clean_xml.h"

#include "common/lib/document/xml.h"

#include <algorithm>

namespace tarv_os {

// Needed because the XML reader also accepts invalid names.
static bool is_xml_name(std::string_view name) {
    const auto may_begin = [](char c) {
        return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c == '_' || c == ':' || c & 0x80;
    };
    const auto may_follow = [&](char c) {
        return may_begin(c) || (c >= '0' && c <= '9') || c == '-' || c == '.';
    };
    return !name.empty() && may_begin(name[0]) && std::ranges::all_of(name, may_follow);
}

// Appends the element. False if it contains an invalid name.
static bool rewrite(const xml_io& document, xml_io::index element, std::string& out) {
    using type = xml_io::node_type;
    const std::string name = document.text(element);
    if (!is_xml_name(name))
        return false;
    out += '<' + name;
    std::string inner;
    for (auto i = document.get_first(element); i != xml_io::none; i = document.get_next(element, i))
        if (document.type(i) == type::element) {
            if (!rewrite(document, i, inner))
                return false;
        } else if (document.type(i) == type::content) {
            std::string content = document.text(i); // still encoded, unlike attributes
            content.resize(xml_decode_entities(content.data(), content.data()));
            inner += xml_escape(content);
        } else if (document.type(i) == type::attribute) {
            if (!is_xml_name(document.text(i)))
                return false;
            out.append(" ").append(document.text(i)).append("=\"");
            out.append(xml_escape(document.text(i + 1))).append("\"");
        }
    out += inner.empty() ? "/>" : '>' + inner + "</" + name + '>';
    return true;
}

std::string clean_xml(std::string_view text) {
    xml_io document{std::string(text)};
    std::string written;
    return document.decode() && rewrite(document, 0, written) ? written : "";
}

} // namespace tarv_os
