#include "common/lib/document/xml_body.h"

namespace tarv_os {

// ---- Reading

xml_body_reader::xml_body_reader(str::view body, size_t limit)
    : document_(std::string(body.substr(0, limit))),
      complete_(document_.read() == xml_io::result::complete) {}

xml_body_reader::xml_body_reader(const packet& body, int limit)
    : xml_body_reader(body.copy_head(limit).str()) {}

xml_body_reader::xml_body_reader(xml_io::unlimited_nodes unlimited, str::view body)
    : document_(unlimited, std::string(body)),
      complete_(document_.read() == xml_io::result::complete) {}

xml_body_element xml_body_reader::root() const {
    return {&document_, complete_ ? 0 : xml_io::none};
}

xml_body_element xml_body_reader::root(std::string_view name) const {
    return root().is(name) ? root() : xml_body_element();
}

const xml_prefixes& xml_body_element::no_prefix() {
    static const xml_prefixes only_empty{""};
    return only_empty;
}

std::string_view xml_body_element::name() const {
    if (!document_)
        return {};
    return {document_->text(node_), document_->text_length(node_)};
}

std::string_view xml_body_element::local_name() const {
    const size_t colon = name().rfind(':');
    return colon == std::string_view::npos ? name() : name().substr(colon + 1);
}

bool xml_body_element::is(std::string_view wanted, const xml_prefixes& prefixes) const {
    const size_t colon = name().rfind(':');
    return local_name() == wanted &&
           prefixes.contains(name().substr(0, colon == std::string_view::npos ? 0 : colon));
}

xml_prefixes
xml_body_element::prefixes_of(std::initializer_list<std::string_view> namespaces) const {
    constexpr auto attribute = xml_io::node_type::attribute;
    constexpr std::string_view declaration = "xmlns:";
    if (!document_)
        return no_prefix();

    xml_prefixes prefixes;
    for (auto i = document_->get_first(attribute, node_); i != xml_io::none;
         i = document_->get_next(attribute, node_, i)) {
        const std::string_view name = document_->text(i), value = document_->text(i + 1);
        if (std::ranges::find(namespaces, value) == namespaces.end())
            continue;
        if (name == "xmlns")
            prefixes.insert("");
        else if (name.starts_with(declaration))
            prefixes.insert(name.substr(declaration.size()));
    }
    return prefixes.empty() ? no_prefix() : prefixes;
}

xml_body_element xml_body_element::first_child() const {
    return {document_, document_ ? document_->get_tag(node_) : xml_io::none};
}

xml_body_element xml_body_element::next_sibling() const {
    return {document_, document_->get_next_tag(document_->parent(node_), nullptr, node_)};
}

xml_body_element xml_body_element::child(std::string_view name,
                                         const xml_prefixes& prefixes) const {
    xml_body_element found = first_child();
    while (found && !found.is(name, prefixes))
        found = found.next_sibling();
    return found;
}

std::vector<xml_body_element> xml_body_element::children() const {
    std::vector<xml_body_element> all;
    for (xml_body_element each = first_child(); each; each = each.next_sibling())
        all.push_back(each);
    return all;
}

std::vector<xml_body_element> xml_body_element::children(std::string_view name,
                                                         const xml_prefixes& prefixes) const {
    std::vector<xml_body_element> named = children();
    std::erase_if(named, [&](xml_body_element each) { return !each.is(name, prefixes); });
    return named;
}

text xml_body_element::attribute(const char* name) const {
    return document_ ? document_->get_attrib(node_, name) : nullptr;
}

bool xml_body_element::flag_attribute(const char* name) const {
    return document_ && document_->get_attrib_bool(node_, name);
}

int32_t xml_body_element::number_attribute(const char* name, int32_t absent) const {
    const text value = attribute(name);
    return value ? str::to_int(value, 10) : absent;
}

std::string xml_body_element::text_attribute(const char* name) const {
    return std::string(str::view(document_ ? document_->get_attrib(node_, name) : nullptr));
}

std::vector<std::pair<const char*, const char*>> xml_body_element::attributes() const {
    constexpr auto attribute = xml_io::node_type::attribute;
    std::vector<std::pair<const char*, const char*>> all;
    for (auto i = document_ ? document_->get_first(attribute, node_) : xml_io::none;
         i != xml_io::none; i = document_->get_next(attribute, node_, i))
        all.emplace_back(document_->text(i), document_->text(i + 1));
    return all;
}

std::string xml_body_element::source() const {
    if (!document_)
        return {};
    std::string start = "<" + std::string(name()), inner;
    for (const auto& [attribute, value] : attributes())
        start.append(" ").append(attribute).append("=\"").append(xml_escape(value)).append("\"");
    // Skip children that the element has only by reference: references may be circular.
    for (auto i = document_->get_first(node_); i != xml_io::none && document_->parent(i) == node_;
         i = document_->get_next(node_, i))
        if (document_->type(i) == xml_io::node_type::element)
            inner += xml_body_element(document_, i).source();
        else if (document_->type(i) == xml_io::node_type::content)
            inner += document_->is_cdata(i) ? xml_escape(document_->text(i)) : document_->text(i);
    return inner.empty() ? start + "/>" : start + ">" + inner + "</" + std::string(name()) + ">";
}

// Joins the pieces between comments and CDATA sections. Entities are decoded last, because they
// give UTF-8 in every document.
text xml_body_element::joined_content(character_set bytes) const {
    constexpr auto content = xml_io::node_type::content;
    auto i = document_ ? document_->get_first(content, node_) : xml_io::none;
    if (i == xml_io::none)
        return {};

    std::string joined;
    for (; i != xml_io::none; i = document_->get_next(content, node_, i)) {
        const char* raw = document_->text(i);
        std::string piece = bytes == character_set::latin1 ? str::latin1_to_utf8(raw) : raw;
        if (!document_->is_cdata(i))
            xml_decode_entities(piece.data(), piece.data());
        joined += up_to_zero(piece);
    }
    return joined;
}

text xml_body_element::content() const {
    return joined_content(character_set::as_it_is);
}

text xml_body_element::content_as_utf8() const {
    const bool latin1 = document_ && str::equal_nocase(document_->encoding(), "ISO-8859-1");
    return joined_content(latin1 ? character_set::latin1 : character_set::as_it_is);
}

uint32_t xml_body_element::number() const {
    return str::to_unsigned(content(), 10);
}

// ---- Writing

xml_body_node xml_body_node::attribute(const char* name, document_text value) const {
    document_->add_attrib(node_, name, value);
    return *this;
}

xml_body_node xml_body_node::number_attribute(const char* name, int64_t value) const {
    document_->add_attrib_int(node_, name, value);
    return *this;
}

xml_body_node xml_body_node::text_if_any(const char* name, std::string_view value) const {
    return value.empty() ? *this : attribute(name, value);
}

xml_body_node xml_body_node::number_if_any(const char* name, int64_t value) const {
    return value ? number_attribute(name, value) : *this;
}

xml_body_node xml_body_node::flag(const char* name, bool value) const {
    return value ? attribute(name, "true") : *this;
}

void xml_body_node::add_xml(std::string_view elements) const {
    if (!elements.empty())
        document_->add_content(node_, elements);
}

xml_body_node xml_body_node::add(std::string_view name) const {
    return {*document_, document_->add_tag(node_, document_->keep(name))};
}

xml_body_node xml_body_node::add(std::string_view name, document_text content) const {
    const xml_body_node child = add(name);
    document_->add_content_escaped(child.node_, content.view());
    return child;
}

void xml_body_node::add_if_given(std::string_view name, document_text content) const {
    if (!content.is_none())
        add(name, content);
}

void xml_body_node::add_number(std::string_view name, int64_t value) const {
    add(name, std::to_string(value));
}

static std::string_view declaration_line(xml_declaration declaration) {
    switch (declaration) {
    case xml_declaration::plain:
        return "<?xml version=\"1.0\"?>\r\n";
    case xml_declaration::utf8:
        return "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\r\n";
    case xml_declaration::none:
        break;
    }
    return "";
}

xml_body_writer::xml_body_writer(xml_declaration declaration, const char* root)
    : declaration_(declaration) {
    document_.add_tag(xml_io::none, root);
}

packet xml_body_writer::to_packet() {
    packet body(declaration_line(declaration_));
    document_.encode(body);
    return body;
}

std::string xml_body_writer::str(size_t limit) {
    std::string body = to_packet().str();
    return body.size() <= limit ? body : std::string();
}

} // namespace tarv_os
