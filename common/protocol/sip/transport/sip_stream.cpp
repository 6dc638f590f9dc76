#include "common/protocol/sip/transport/sip_stream.h"

#include "common/os/debug.h"
#include "common/protocol/sip/message/sip_message.h"
#include "common/protocol/sip/message/sip_text.h"

#include <algorithm>

namespace tarv_os {

// Removes up to `wanted` bytes, and returns their number.
static uint64_t drop_up_to(packet& data, uint64_t wanted) {
    const uint64_t dropped = std::min<uint64_t>(wanted, data.length());
    data.drop_head(static_cast<int>(dropped));
    return dropped;
}

void sip_stream::put(packet received) {
    to_skip_ -= drop_up_to(received, to_skip_);
    if (frame_ && buffer_.size() > max_buffer)
        discard(received);
    packet_cursor at;
    for (auto bytes = received.next_buffer(at); !bytes.empty(); bytes = received.next_buffer(at))
        buffer_ += bytes;
}

// Discards only bytes that belong to the refused message.
void sip_stream::discard(packet& received) {
    constexpr size_t shown = 100;
    discarded_ += drop_up_to(received, frame_->total - buffer_.size() - discarded_);
    debug::printf("SIP: Discarding: %u (%u,%u)", discarded_, buffer_.size(), frame_->total);
    if (buffer_.size() + discarded_ < frame_->total)
        return;
    debug::printf("SIP: Discarded: %u bytes", frame_->total);
    debug::printf("SIP: Discarded: %s...", std::string_view(buffer_).substr(0, shown));
    consume(buffer_.size());
}

std::optional<sip_stream::piece> sip_stream::next(const trace_switch& trace) {
    // Skip keep-alives, which are blank lines, and single line ends that answer them (RFC 5626,
    // section 3.5.1).
    if (const size_t blank = std::min(buffer_.find_first_not_of("\r\n"), buffer_.size())) {
        trace("SIP: Header length: %u", 0);
        consume(blank);
    }
    if (!frame_)
        frame_ = find_frame();
    if (!frame_ && buffer_.size() > max_buffer)
        return refuse({.header = buffer_.size(), .total = buffer_.size()});
    if (!frame_)
        return {};

    const frame found = *frame_;
    trace("SIP: Header length: %u", found.header);
    if (found.header > max_header)
        return refuse(found);
    trace("SIP: Content length: %u", found.content);
    if (found.total > buffer_.size()) {
        if (!discarded_)
            trace("SIP: Message length: %u (%u)", found.total, buffer_.size());
        return {};
    }
    packet message(std::string_view(buffer_).substr(0, found.total));
    message.set_sort_key(static_cast<int32_t>(found.header));
    consume(found.total);
    return piece{.message = std::move(message)};
}

// Continues where the last search stopped. Otherwise a peer that sends single bytes would cost much
// computing time.
std::optional<sip_stream::frame> sip_stream::find_frame() {
    const std::string_view bytes = buffer_;
    for (size_t end = bytes.find('\n', searched_); end != bytes.npos;
         end = bytes.find('\n', end + 1)) {
        // This always finds a character, because the buffer starts with the text of a message.
        const size_t before = bytes.find_last_not_of('\r', end - 1);
        if (bytes[before] != '\n')
            continue;
        const size_t header = before - (bytes[before - 1] == '\r');
        const uint32_t content = sip_content_length(bytes.substr(0, header));
        return frame{.header = header, .content = content, .total = uint64_t{content} + end + 1};
    }
    searched_ = bytes.size();
    return {};
}

sip_stream::piece sip_stream::refuse(const frame& refused) {
    debug::printf("Error: SIP message header too large: %u bytes", refused.header);
    piece result{.too_large = buffer_.substr(0, refused.header)};
    const uint64_t here = std::min<uint64_t>(refused.total, buffer_.size());
    to_skip_ = refused.total - here;
    consume(here);
    return result;
}

void sip_stream::consume(size_t length) {
    buffer_.erase(0, length);
    if (buffer_.empty())
        buffer_.shrink_to_fit(); // connections are idle most of the time
    searched_ = 0;
    frame_.reset();
    discarded_ = 0;
}

// Returns the next header field, including its continuation lines.
static std::optional<std::string> next_header_field(std::string_view& lines) {
    const auto first = sip_next_line(lines);
    if (!first)
        return {};
    std::string field(*first);
    while (lines.starts_with(' ') || lines.starts_with('\t'))
        field.append("\r\n").append(*sip_next_line(lines));
    return field;
}

packet sip_too_large_answer(std::string_view header_block) {
    static constexpr std::string_view copied[] = {"To", "From", "Via", "CSeq", "Call-ID"};
    if (!header_block.starts_with("INVITE "))
        return {};
    std::string answer = "SIP/2.0 513 Message Too Large\r\n";
    while (const auto field = next_header_field(header_block)) {
        const auto header = sip_split_pair(*field, ':');
        const auto named = [&](std::string_view name) {
            return str::equal_nocase(header->name, name);
        };
        if (!header || std::ranges::none_of(copied, named))
            continue;
        answer += *field;
        if (named("To") && sip_get_tag(header->value).empty())
            answer += ";tag=1928301774";
        answer += "\r\n";
    }
    return packet(answer + "Content-Length: 0\r\n\r\n");
}

} // namespace tarv_os
