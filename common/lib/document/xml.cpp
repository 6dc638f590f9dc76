#include "common/lib/document/xml.h"

#include "common/lib/document/valid_text.h"
#include "common/lib/str.h"

#include <cstring>

namespace tarv_os {

xml_io::xml_io(std::string text, bool keep_whitespace) : xml_io(nullptr, keep_whitespace) {
    own_text_ = std::move(text);
    resume_ = end_ = buffer_ = own_text_.data();
}

xml_io::xml_io(char* buffer, bool keep_whitespace)
    : nodes_(max_nodes), buffer_(buffer), keep_whitespace_(keep_whitespace), resume_(buffer),
      end_(buffer) {}

xml_io::xml_io(unlimited_nodes, std::string text) : own_text_(std::move(text)) {
    resume_ = end_ = buffer_ = own_text_.data();
}

void xml_io::reset() {
    nodes_.clear();
    packets_.clear();
    texts_.clear();
    state_ = {};
    current_ = none;
    resume_ = end_ = buffer_;
    encoding_ = nullptr;
}

// ---- Building

xml_io::index xml_io::append(node_type type, index parent, const char* text, size_t length) {
    if (parent < nodes_.size() && nodes_[parent].type != node_type::element)
        return none;
    return nodes_.add(parent,
                      {.type = type, .length = static_cast<uint32_t>(length), .text = text});
}

xml_io::index xml_io::add_tag(index parent, const char* name) {
    const index added = append(node_type::element, parent, name, strlen(name));
    return added == none ? 0 : added;
}

void xml_io::add_content(index element, document_text content) {
    const valid_text text(content.view(), control_characters::forbidden);
    append(node_type::content, element, keep(text.view()), text.view().size());
}

void xml_io::add_content_escaped(index element, std::string_view content) {
    add_content(element, xml_escape(content));
}

void xml_io::add_packet(index element, packet content) {
    if (content && append(node_type::packet, element, nullptr, packets_.size()) != none)
        packets_.push_back(std::move(content));
}

void xml_io::add_attrib(index element, const char* name, document_text value) {
    if (value.is_none() || !nodes_.has_room(2) ||
        append(node_type::attribute, element, name, strlen(name)) == none)
        return;
    const valid_text text(value.view(), control_characters::forbidden);
    append(node_type::value, element, keep(text.view()), text.view().size());
}

void xml_io::add_attrib_bool(index element, const char* name, bool value) {
    add_attrib(element, name, value ? "true" : "false");
}

void xml_io::add_flag(index element, const char* name, bool set) {
    if (set)
        add_attrib_bool(element, name, true);
}

void xml_io::add_attrib_int(index element, const char* name, int64_t value) {
    add_attrib(element, name, std::to_string(value));
}

void xml_io::add_attrib_unsigned(index element, const char* name, uint64_t value) {
    add_attrib(element, name, std::to_string(value));
}

void xml_io::add_attrib_hex(index element, const char* name, uint64_t value) {
    add_attrib_printf(element, name, "0x%x", value);
}

void xml_io::add_attrib_hexstring(index element, const char* name, std::span<const uint8_t> bytes) {
    add_attrib_printf(element, name, "%H", bytes);
}

void xml_io::add_attrib_id8(index element, const char* name, const id8& value) {
    add_attrib_printf(element, name, "%I", value);
}

void xml_io::add_attrib_ipv4(index element, const char* name, const uint8_t* address) {
    add_attrib_printf(element, name, "%A", address);
}

void xml_io::add_attrib_ip(index element, const char* name, const ip_addr& address) {
    add_attrib_printf(element, name, "%a", address);
}

void xml_io::add_attrib_ip_prefix(index element, const char* name, const ip_addr& address,
                                  int prefix) {
    if (prefix)
        add_attrib_printf(element, name, "%a/%i", address, prefix);
    else
        add_attrib_ip(element, name, address);
}

void xml_io::add_attrib_utf16(index element, const char* name, std::u16string_view value) {
    add_attrib(element, name, str::ucs2_to_utf8(value));
}

void xml_io::add_attrib_url_decoded(index element, const char* name, const char* value) {
    if (value)
        add_attrib(element, name, str::url_decode(value));
}

void xml_io::set_text(index node, std::string_view text) {
    nodes_[node].text = keep(text);
    nodes_[node].length = static_cast<uint32_t>(text.size());
}

void xml_io::remove_attrib(index element, const char* name) {
    for (index i = nodes_.first_child(element); i != none; i = nodes_.next_child(element, i))
        if (nodes_[i].type == node_type::attribute && !strcmp(nodes_[i].text, name))
            nodes_[i].removed = true;
}

// ---- Navigation

// Returns the element that `parent` refers to, or `parent` if it refers to none.
xml_io::index xml_io::referred(index parent) const {
    return parent < nodes_.size() && nodes_[parent].refers_to ? nodes_[parent].refers_to : parent;
}

xml_io::index xml_io::get_first(index parent) const {
    return nodes_.first_child(referred(parent));
}

xml_io::index xml_io::get_first(node_type type, index parent) const {
    return nodes_.first_child(referred(parent), type);
}

xml_io::index xml_io::get_next(index parent, index after) const {
    return nodes_.next_child(referred(parent), after);
}

xml_io::index xml_io::get_next(node_type type, index parent, index after) const {
    return nodes_.next_child(referred(parent), after, type);
}

// The first element of that name, starting with `from`. Without a name returns `from`.
xml_io::index xml_io::find_tag(std::string_view name, index from, index parent) const {
    while (name.data() && from != none && view(from) != name)
        from = get_next(node_type::element, parent, from);
    return from;
}

static std::string_view name_or_any(const char* name) {
    return name ? name : std::string_view();
}

xml_io::index xml_io::get_tag(index parent, const char* name, const char* prefix) const {
    index tag = get_first(node_type::element, parent);
    if (!prefix)
        return find_tag(name_or_any(name), tag, parent);
    for (; tag != none; tag = get_next(node_type::element, parent, tag)) {
        const std::string_view whole = view(tag);
        const size_t colon = whole.find(':');
        if (colon != whole.npos && !strncmp(whole.data(), prefix, colon) &&
            (!name || whole.substr(colon + 1) == name))
            return tag;
    }
    return none;
}

xml_io::index xml_io::get_next_tag(index parent, const char* name, index after) const {
    return find_tag(name_or_any(name), get_next(node_type::element, parent, after), parent);
}

xml_io::index xml_io::find_path(index element, const char* path, const char*& attribute) const {
    std::string_view rest = path;
    const size_t at = rest.find('@');
    attribute = at == rest.npos ? nullptr : path + at + 1;
    rest = rest.substr(0, at);
    while (!rest.empty()) {
        const std::string_view step = rest.substr(0, rest.find('/'));
        element = find_tag(step, get_first(node_type::element, element), element);
        if (element == none)
            return none;
        rest.remove_prefix(std::min(step.size() + 1, rest.size()));
    }
    return element;
}

// ---- Attributes

xml_io::index xml_io::get_attrib_index(index element, const char* name) const {
    const std::string_view wanted = name;
    index i = get_first(node_type::attribute, element);
    while (i != none && (nodes_[i].removed || view(i) != wanted))
        i = get_next(node_type::attribute, element, i);
    if (i == none || i + 1 == nodes_.size()) // the text may have ended after the name
        return none;
    return i + 1;
}

const char* xml_io::get_attrib(index element, const char* name) const {
    const index value = get_attrib_index(element, name);
    return value == none ? nullptr : text(value);
}

bool xml_io::get_attrib_bool(index element, const char* name, bool* present) const {
    const char* value = found(get_attrib(element, name), present);
    return value && strcmp(value, "false");
}

int32_t xml_io::get_attrib_dec(index element, const char* name, bool* present) const {
    return str::to_int(found(get_attrib(element, name), present), 10);
}

int32_t xml_io::get_attrib_int(index element, const char* name, bool* present) const {
    return str::to_int(found(get_attrib(element, name), present));
}

uint32_t xml_io::get_attrib_unsigned(index element, const char* name, bool* present) const {
    return str::to_unsigned(found(get_attrib(element, name), present));
}

uint32_t xml_io::get_attrib_hex(index element, const char* name, bool* present) const {
    return str::to_unsigned(found(get_attrib(element, name), present), 16);
}

ip_addr xml_io::get_attrib_ip(index element, const char* name, bool* present) const {
    return str::to_ip(found(get_attrib(element, name), present)).address;
}

ip_addr xml_io::get_attrib_ip6(index element, const char* name, bool* present) const {
    const auto parsed = str::to_ip6_prefix(get_attrib(element, name));
    if (present)
        *present = parsed.valid;
    return parsed.address;
}

} // namespace tarv_os
