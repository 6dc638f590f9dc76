#include "common/protocol/sip/message/sip_body.h"

#include "common/protocol/sip/message/sip_headers_capability.h"
#include "common/protocol/sip/message/sip_message.h"
#include "common/protocol/sip/message/sip_text.h"

#include <algorithm>

namespace tarv_os {

// ---- A body to send

static sip_content_type content_type_of_kind(SIP_Body::text_kind kind) {
    switch (kind) {
    case SIP_Body::text_kind::plain:
        return sip_content_type::text_plain;
    case SIP_Body::text_kind::html:
        return sip_content_type::text_html;
    case SIP_Body::text_kind::xml:
        return sip_content_type::text_xml;
    }
    return sip_content_type::octet_stream;
}

SIP_Body::SIP_Body(sip_content_type type, sip_body_parameters parameters)
    : content_type(type), parameters(std::move(parameters)) {}

SIP_Body::SIP_Body(text_kind kind, sip_body_parameters parameters)
    : SIP_Body(content_type_of_kind(kind), std::move(parameters)) {}

SIP_Body::SIP_Body(const packet& content) {
    append(content);
}

SIP_Body::SIP_Body(str::view content) {
    append_text(content);
}

SIP_Body SIP_Body::of(sip_content_type type, str::view content, sip_body_parameters parameters) {
    SIP_Body body(type, std::move(parameters));
    body.append_text(content);
    return body;
}

size_t SIP_Body::append(const packet& bytes) {
    const size_t added = bytes.length();
    if (added)
        data.join(bytes.bytes_only());
    return added;
}

size_t SIP_Body::append_data(byte_view bytes) {
    if (!bytes.empty())
        data.put_tail(bytes);
    return bytes.size();
}

size_t SIP_Body::vprintf(const char* format, format_values values) {
    char formatted[1024];
    return append_data({formatted, lib_vformat(formatted, sizeof formatted, format, values)});
}

size_t SIP_Body::count_lines(size_t limit) const {
    const std::string text = str::copy(up_to_zero(data.str()), limit);
    size_t lines = 0;
    for (size_t at = 0; at < text.size(); ++lines) {
        const size_t end = std::min(text.find_first_of("\r\n", at), text.size() - 1);
        at = end + (text[end + 1] == '\r' || text[end + 1] == '\n' ? 2 : 1);
    }
    return lines;
}

std::string SIP_Body::content_type_text() const {
    std::string text = sip_content_type_name(content_type);
    const auto& [version, charset, type, boundary, cmd] = parameters;
    for (const auto& [name, value] : {sip_pair{"version", version},
                                      {"charset", charset},
                                      {"type", type},
                                      {"boundary", boundary},
                                      {"cmd", cmd}})
        if (!value.empty())
            text += lib_string(";%s=\"%s\"", name, value);
    return text;
}

// ---- The body of a message

bool SIPMessage::add_body(packet bytes, std::string_view content_type) {
    if (bytes.empty())
        return false;
    add_header(sip_header::content_type, content_type);
    add_header(sip_header::content_length, std::to_string(append_body_packet(bytes)));
    return true;
}

bool SIPMessage::set_body(const SIP_Body& body) {
    return add_body(body.data, body.content_type_text());
}

bool SIPMessage::set_body_text(str::view body, str::view content_type) {
    return add_body(packet(byte_view(body)), content_type.empty()
                                                 ? sip_content_type_name(sip_content_type::sdp)
                                                 : content_type);
}

size_t SIPMessage::append_body_data(byte_view bytes) {
    parts_.reset();
    body_.put_tail(bytes);
    return body_.length();
}

size_t SIPMessage::append_body_packet(const packet& bytes) {
    const size_t added = bytes.length();
    parts_.reset();
    if (added)
        body_.join(bytes.bytes_only());
    return added;
}

// ---- Parts of a body (RFC 2046, section 5.1)

constexpr int max_examined_body = 16383;
constexpr size_t max_body_parts = 3;
constexpr size_t max_part_delimiter = 99;

// Returns none if there is no Content-Type or no empty line. Parts without a type are only text for
// old peers.
static std::optional<sip_body_part> read_body_part(std::string_view text) {
    text.remove_prefix(std::min(text.find_first_not_of("\r\n"), text.size()));
    std::optional<sip_content_type> type;
    std::string_view disposition, id;
    std::optional<std::string_view> line;
    while ((line = sip_next_line(text)) && !line->empty()) {
        const std::string_view name = *sip_next_token(*line, ":");
        if (str::equal_nocase(name, "Content-Disposition"))
            disposition = *line;
        else if (str::equal_nocase(name, "Content-Type"))
            type = sip_content_type_id(*line);
        else if (str::equal_nocase(name, "Content-ID"))
            id = *line;
    }
    if (!line || !type)
        return std::nullopt;
    if (str::contains(disposition, "ms-proxy-2007fallback"))
        type = sip_content_type::none;
    return sip_body_part{*type, std::string(text), std::string(id)};
}

static std::vector<sip_body_part> parts_between(std::string_view body, std::string_view delimiter) {
    std::vector<sip_body_part> parts;
    size_t start = body.find(delimiter);
    while (start != body.npos && parts.size() < max_body_parts) {
        start += delimiter.size();
        const size_t end = body.find(delimiter, start);
        if (end == body.npos)
            break;
        if (auto part = read_body_part(body.substr(start, end - start)))
            parts.push_back(std::move(*part));
        start = end;
    }
    return parts;
}

// Returns the whole body, followed by its parts if it is a multipart body.
std::vector<sip_body_part> SIPMessage::split_body() const {
    const SIP_Content_Type announced(*this);
    sip_body_part whole{.type = has_header(sip_header::content_type) ? announced.type
                                                                     : sip_content_type::sdp,
                        .text = body_.copy_head(std::min(body_.length(), max_examined_body)).str()};
    const bool multipart = whole.type == sip_content_type::multipart_mixed ||
                           whole.type == sip_content_type::multipart_alternative;
    std::vector<sip_body_part> parts;
    if (multipart && announced.has_param("boundary"))
        parts = parts_between(
            whole.text, str::copy("--" + announced.get_param("boundary"), max_part_delimiter));
    parts.insert(parts.begin(), std::move(whole));
    return parts;
}

const sip_body_part* SIPMessage::find_body_part(sip_content_type wanted) const {
    if (body_.empty())
        return nullptr;
    if (!parts_)
        parts_ = split_body();
    const auto part = std::ranges::find(*parts_, wanted, &sip_body_part::type);
    return part == parts_->end() ? nullptr : &*part;
}

const char* SIPMessage::get_body_part(sip_content_type wanted) const {
    const sip_body_part* part = find_body_part(wanted);
    return part ? part->text.c_str() : nullptr;
}

} // namespace tarv_os
