// A message on the wire (RFC 3261, section 7).
#include "common/os/debug.h"
#include "common/protocol/sip/message/sip_message.h"
#include "common/protocol/sip/message/sip_text.h"

#include <algorithm>

namespace tarv_os {

constexpr size_t max_sent_header_text = 4096;
constexpr std::string_view sip_line_end = "\r\n";

static void trace_message_text(const char* direction, std::string_view text, size_t total) {
    constexpr size_t max_shown = 950;
    const std::string_view shown = text.substr(0, max_shown);
    debug::printf("SIP-%s(%u/%u):\r\n%s%s", direction, shown.size(), total, shown,
                  shown.size() < text.size() ? "...\r\n..." : "");
}

// ---- Decoding

// Returns the text of a header block up to the first zero byte. Joins folded lines in place.
static std::string_view unfolded(std::span<char> block) {
    const std::string_view text = up_to_zero({block.data(), block.size()});
    for (size_t at = 0; (at = text.find(sip_line_end, at)) != text.npos; at += 2) {
        const std::string_view next_line = text.substr(at + 2);
        if (next_line.starts_with(' ') || next_line.starts_with('\t'))
            block[at] = block[at + 1] = ' ';
    }
    return text;
}

// Skips lines without a colon.
static std::optional<sip_pair> next_header_field(std::string_view& lines) {
    while (const auto line = sip_next_line(lines))
        if (const auto field = sip_split_pair(*line, ':'))
            return field;
    return std::nullopt;
}

uint32_t sip_content_length(std::string_view header_block) {
    std::string copy(header_block);
    std::string_view lines = unfolded(copy);
    sip_next_line(lines);
    while (const auto field = next_header_field(lines))
        if (sip_header_index(field->name) == sip_header::content_length)
            return sip_number_or_zero(field->value);
    return 0;
}

// Returns the length of the line end and the empty line after the last header, which are at the
// start of the packet.
static int length_of_block_end(const packet& rest) {
    int start = 0, length = 0;
    return rest.find_empty_line(start, length) && start == 0 ? length : 0;
}

bool SIPMessage::decode(packet received) {
    const bool datagram = received.sort_key() == 0;
    int length = received.sort_key(), end = 0;
    if (length == 0 && !received.find_empty_line(length, end))
        length = 0;
    if (length <= 0 || static_cast<size_t>(length) >= size()) {
        debug::printf("ERROR: SIP message too large: %u bytes", received.length());
        return false;
    }
    fingerprint_ = std::hash<std::string>()(received.str());
    const size_t block = received.get_head(buffer_.data(), length);
    buffer_[block] = 0;
    used_ = block + 1;
    received.drop_head(length_of_block_end(received));
    received.set_sort_key(0);
    body_ = std::move(received);
    parts_.reset();
    if (options_.trace)
        trace_message_text("Recv", buffer_.data(), used_);

    const bool readable = parse(block);
    // A datagram without Content-Length ends with its body (RFC 3261, section 18.3). Without a
    // Content-Type, the rest may only be stray line ends.
    if (datagram && !has_stored(sip_header::content_length) && has_stored(sip_header::content_type))
        return readable;
    const uint32_t announced = sip_number_or_zero(header(sip_header::content_length));
    if (static_cast<uint32_t>(body_.length()) > announced)
        body_.drop_tail(body_.length() - static_cast<int>(announced));
    return readable;
}

// Stores a header value without copying it: refers to its place in the buffer, and ends it with a
// zero byte. The character there is no longer needed.
void SIPMessage::link_in_place(sip_header row, std::string_view value) {
    const size_t offset = value.data() - buffer_.data();
    buffer_[offset + value.size()] = 0;
    link(row, offset, value.size());
}

bool SIPMessage::parse(size_t length) {
    rows_ = {};
    values_.clear();
    std::string_view lines = unfolded(std::span(buffer_).first(length));
    if (!parse_start_line(sip_next_line(lines).value_or("")))
        return false;
    // The start line is stored like headers. So a header must not have the name of one of its
    // fields.
    while (const auto field = next_header_field(lines)) {
        const sip_header row = sip_header_index(field->name);
        link_in_place(row < sip_header::via ? sip_header::unknown : row, field->value);
    }
    return true;
}

bool SIPMessage::parse_start_line(std::string_view line) {
    const auto first = sip_next_token(line, " \t");
    const auto second = sip_next_token(line, " \t");
    if (!second)
        return false;
    const std::string_view rest = sip_trim(line, sip_line_end, sip_quotes::remove);
    kind_ = first->starts_with("SIP/2.0") ? message_kind::response : message_kind::request;
    link_in_place(is_response() ? sip_header::protocol_version : sip_header::request_method,
                  *first);
    link_in_place(is_response() ? sip_header::response_code : sip_header::request_uri, *second);
    link_in_place(is_response() ? sip_header::response_comment : sip_header::protocol_version,
                  rest);
    return true;
}

// ---- Encoding

bool SIPMessage::validate() const {
    const auto present = [&](sip_header row) {
        if (!has_stored(row))
            debug::printf("SIP: %s missing",
                          row == sip_header::protocol_version ? "Version" : sip_header_name(row));
        return has_stored(row);
    };
    if (!std::ranges::all_of(std::array{sip_header::via, sip_header::from, sip_header::to,
                                        sip_header::call_id, sip_header::cseq,
                                        sip_header::protocol_version},
                             present))
        return false;
    return is_request()
               ? present(sip_header::request_method) && present(sip_header::request_uri)
               : present(sip_header::response_code) && present(sip_header::response_comment);
}

std::string SIPMessage::header_text() const {
    std::string text;
    text.reserve(max_sent_header_text);
    const auto write_line = [&](sip_header row, std::string_view value) {
        text.append(sip_header_name(row, options_.compact))
            .append(": ")
            .append(value)
            .append(sip_line_end);
    };
    const auto write_start_line = [&](sip_header first, sip_header second, sip_header third) {
        text.append(header(first)).append(" ").append(header(second)).append(" ");
        text.append(header(third)).append(sip_line_end);
    };

    if (is_request())
        write_start_line(sip_header::request_method, sip_header::request_uri,
                         sip_header::protocol_version);
    else
        write_start_line(sip_header::protocol_version, sip_header::response_code,
                         sip_header::response_comment);
    if (!auth_text_.empty())
        write_line(auth_row_, auth_text_);
    for (auto i = static_cast<size_t>(sip_header::via);
         i < static_cast<size_t>(sip_header::unknown); ++i) {
        const auto row = static_cast<sip_header>(i);
        for (size_t n = 0; n < count_header(row); ++n)
            write_line(row, header(row, n));
        // encode() can't add Content-Length to a full message, so write it here. Without it, a peer
        // would take the body for the next message.
        if (row == sip_header::content_length && !has_header(row) && !body_.empty())
            write_line(row, std::to_string(body_.length()));
    }
    if (text.size() + raw_headers_.size() + sip_line_end.size() <= max_sent_header_text)
        text += raw_headers_;
    text += sip_line_end;
    return text;
}

bool SIPMessage::encode(packet& into) {
    if (!validate() || kind_ == message_kind::unknown)
        return false;
    if (!has_header(sip_header::content_length))
        add_header(sip_header::content_length, std::to_string(body_.length()));
    const std::string text = header_text();
    if (text.size() > max_sent_header_text) {
        debug::printf("Buffer overflow!");
        return false;
    }
    if (options_.trace)
        trace_message_text("Send", text, text.size());
    into.put_head(text);
    if (!body_.empty())
        into.join(body_.bytes_only());
    return true;
}

} // namespace tarv_os
