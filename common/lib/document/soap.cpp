#include "common/lib/document/soap.h"

#include <cstring>

namespace tarv_os {

static const char* local_name(const char* name) {
    const char* colon = strchr(name, ':');
    return colon ? colon + 1 : name;
}

static text decoded(std::string raw) {
    raw.resize(xml_decode_entities(raw.data(), raw.data()));
    return raw;
}

// ---- Reading parameters

xml_io::index soap_reader::child(const char* name) const {
    return *this ? document_->get_tag(element_, name) : xml_io::none;
}

xml_io::index soap_reader::next_child(const char* name) {
    if (!in_array_)
        return child(name);
    last_item_ = last_item_ == xml_io::none ? child(name)
                                            : document_->get_next_tag(element_, name, last_item_);
    return last_item_;
}

const char* soap_reader::content(xml_io::index element) const {
    if (element == xml_io::none)
        return "";
    const auto first = document_->get_first(xml_io::node_type::content, element);
    return first == xml_io::none ? "" : document_->text(first);
}

const char* soap_reader::type() const {
    const char* type = *this ? document_->get_attrib(element_, "xsi:type") : nullptr;
    return type ? local_name(type) : "";
}

soap_reader soap_reader::enter_struct(const char* name) {
    const xml_io::index found = next_child(name);
    return found == xml_io::none ? soap_reader() : soap_reader(*document_, found);
}

soap_reader soap_reader::enter_array(const char* name) {
    soap_reader entered = enter_struct(name);
    entered.in_array_ = true;
    return entered;
}

text soap_reader::get_string(const char* name) {
    const char* raw = content(next_child(name));
    return *raw ? decoded(raw) : text();
}

bool soap_reader::get_bool(const char* name) const {
    return !strcmp(content(child(name)), "true");
}

int32_t soap_reader::get_int(const char* name) const {
    return str::to_int(content(child(name)));
}

uint32_t soap_reader::get_hex(const char* name) const {
    return str::to_unsigned(content(child(name)), 16);
}

uint32_t soap_reader::get_vx_version() const {
    for (auto at = child(nullptr); at != xml_io::none;
         at = document_->get_next_tag(element_, nullptr, at))
        if (const char* number; str::match_prefix("vx", document_->text(at), &number))
            return str::to_unsigned(number);
    return 0;
}

// ---- Opening a message

// Finds a part of the envelope by its local name, because each element may use a different prefix
// for the same namespace, or none.
static xml_io::index part_of_envelope(const xml_io& document, std::string_view name) {
    auto at = document.get_tag(0);
    while (at != xml_io::none && local_name(document.text(at)) != name)
        at = document.get_next_tag(0, nullptr, at);
    return at;
}

soap_message::soap_message(const packet& received, int limit, soap_references references)
    : xml_(str::as_utf8(received.copy_head(limit).str())), empty_(!*xml_.resume_position()),
      is_xml_(xml_.decode(references == soap_references::resolved)) {
    if (is_xml_)
        open();
}

void soap_message::open() {
    if (strcmp(local_name(xml_.text(0)), "Envelope"))
        return;
    if (const auto header = part_of_envelope(xml_, "Header"); header != xml_io::none)
        read_ids(header);
    const auto body = part_of_envelope(xml_, "Body");
    const auto method = body == xml_io::none ? body : xml_.get_tag(body);
    if (method == xml_io::none)
        return;
    soap_reader::operator=({xml_, method});
    method_ = local_name(xml_.text(method));
}

void soap_message::read_ids(xml_io::index header) {
    for (auto at = xml_.get_tag(header); at != xml_io::none;
         at = xml_.get_next_tag(header, nullptr, at)) {
        const char* id = xml_.text(xml_.get_first(xml_io::node_type::content, at));
        const std::string_view name = local_name(xml_.text(at));
        if (id && name == "MessageID")
            message_id_ = decoded(id);
        else if (id && name == "RelatesTo")
            relates_to_ = decoded(id);
    }
}

soap_style soap_message::style() const {
    const bool literal = *this && xml_.get_attrib(element(), "xmlns");
    return literal ? soap_style::literal : soap_style::encoded;
}

const char* soap_message::method_namespace() const {
    const std::string_view name = str::view(xml_.text(element()));
    const size_t colon = name.find(':');
    const std::string declaration =
        colon == name.npos ? "xmlns" : lib_string("xmlns:%s", name.substr(0, colon));
    const char* found = nullptr;
    for (auto at = element(); !found && at != xml_io::none; at = xml_.parent(at))
        found = xml_.get_attrib(at, declaration.c_str());
    return found;
}

// ---- Writing

soap_writer::soap_writer(xml_io& document, soap_style style) : document_(document), style_(style) {}

soap_writer::soap_writer(xml_io& document, const char* name_space, const char* method,
                         const soap_envelope& envelope)
    : soap_writer(document, envelope.style) {
    const bool has_ids = envelope.message_id || envelope.relates_to;
    const auto top = document.add_tag(xml_io::none, "soap:Envelope");
    if (!str::view(name_space).starts_with('*')) {
        constexpr const char* encoding = "http://schemas.xmlsoap.org/soap/encoding/";
        document.add_attrib(top, "xmlns:xsi", "http://www.w3.org/2001/XMLSchema-instance");
        document.add_attrib(top, "xmlns:xsd", "http://www.w3.org/2001/XMLSchema");
        document.add_attrib(top, "xmlns:soap", "http://schemas.xmlsoap.org/soap/envelope/");
        if (style_ == soap_style::encoded) {
            document.add_attrib(top, "xmlns:SOAP-ENC", encoding);
            document.add_attrib(top, "soap:encodingStyle", encoding);
        }
        if (has_ids)
            document.add_attrib(top, "xmlns:wsa",
                                "http://schemas.xmlsoap.org/ws/2004/08/addressing");
        document.add_attrib(top, "xmlns:i", name_space);
    }
    if (has_ids) {
        element_ = document.add_tag(top, "soap:Header");
        if (envelope.message_id)
            put_string("wsa:MessageID", envelope.message_id);
        if (envelope.relates_to)
            put_string("wsa:RelatesTo", envelope.relates_to);
    }
    element_ = document.add_tag(document.add_tag(top, "soap:Body"), method);
    if (style_ == soap_style::literal)
        document.add_attrib(element_, "xmlns", name_space);
}

xml_io::index soap_writer::add(const char* name) {
    count_item();
    return document_.add_tag(element_, name);
}

// Counts an item of an array. The count is stored in the document, so that all copies of a writer
// share it.
void soap_writer::count_item() {
    if (array_type_ == xml_io::none)
        return;
    const std::string_view type = document_.text(array_type_);
    const size_t count = type.rfind('[') + 1;
    document_.set_text(array_type_, lib_string("%s%u]", type.substr(0, count),
                                               str::to_unsigned(type.substr(count)) + 1));
}

soap_writer soap_writer::begin_struct(const char* name, const char* type) {
    soap_writer inner(document_, style_);
    inner.element_ = add(name);
    document_.add_attrib(inner.element_, "xsi:type", type);
    return inner;
}

soap_writer soap_writer::begin_array(const char* name, const char* item_type) {
    soap_writer array = begin_struct(name);
    if (style_ == soap_style::encoded) {
        constexpr const char* attribute = "SOAP-ENC:arrayType";
        document_.add_attrib_printf(array.element_, attribute, "%s[0]", item_type);
        array.array_type_ = document_.get_attrib_index(array.element_, attribute);
    }
    document_.add_content(array.element_, ""); // forces an end tag, even without items
    return array;
}

soap_writer& soap_writer::put_bool(const char* name, bool value) {
    document_.add_content(add(name), value ? "true" : "false");
    return *this;
}

soap_writer& soap_writer::put_int(const char* name, int32_t value) {
    document_.add_content(add(name), std::to_string(value));
    return *this;
}

soap_writer& soap_writer::put_hex(const char* name, uint32_t value) {
    document_.add_content(add(name), lib_string("%x", value));
    return *this;
}

soap_writer& soap_writer::put_string(const char* name, str::view value) {
    const auto element = add(name);
    if (!value.empty())
        document_.add_content_escaped(element, value);
    return *this;
}

soap_writer& soap_writer::put_wstring(const char* name, std::u16string_view value) {
    document_.add_content_escaped(add(name), str::ucs2_to_utf8(value));
    return *this;
}

soap_writer& soap_writer::put_packet(packet element) {
    count_item();
    document_.add_packet(element_, std::move(element));
    return *this;
}

soap_writer& soap_writer::put_packet_element(const char* name, const packet& text) {
    const auto element = add(name);
    if (text)
        document_.add_packet(element, xml_escape_packet(text));
    else
        document_.add_attrib(element, "xsi:null", "1");
    return *this;
}

} // namespace tarv_os
