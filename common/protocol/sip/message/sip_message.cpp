#include "common/protocol/sip/message/sip_message.h"

#include "common/os/debug.h"
#include "common/protocol/sip/message/sip_text.h"

#include <algorithm>

namespace tarv_os {

constexpr std::string_view own_sip_version = "SIP/2.0";
constexpr size_t usual_value_count = 32;

constinit static sip_message_allocations all_messages;

static char within_one_line(char c) {
    return c == '\r' || c == '\n' ? ' ' : c;
}

static std::string as_one_line(std::string_view text) {
    std::string line(up_to_zero(text));
    std::ranges::transform(line, line.begin(), within_one_line);
    return line;
}

SIPMessage::SIPMessage(size_t length, sip_message_options options)
    : options_(options), buffer_(length > 0 && length < max_size ? length + 1 : max_size),
      room_(buffer_.size()) {
    values_.reserve(usual_value_count);
    ++all_messages.messages;
    all_messages.alloc_size += static_cast<unsigned>(size());
    all_messages.alloc_size_max = std::max(all_messages.alloc_size_max, all_messages.alloc_size);
    trace_allocations();
}

SIPMessage::~SIPMessage() {
    --all_messages.messages;
    all_messages.alloc_size -= static_cast<unsigned>(size());
    trace_allocations();
}

void SIPMessage::shrink_to_fit() {
    if (used_ < size())
        resize_buffer(used_);
}

void SIPMessage::resize_buffer(size_t size) {
    std::vector<char> resized(size);
    std::ranges::copy_n(buffer_.begin(), static_cast<std::ptrdiff_t>(used_), resized.begin());
    all_messages.alloc_size += static_cast<unsigned>(size) - static_cast<unsigned>(buffer_.size());
    all_messages.alloc_size_max = std::max(all_messages.alloc_size_max, all_messages.alloc_size);
    buffer_ = std::move(resized);
}

const sip_message_allocations& SIPMessage::allocations() {
    return all_messages;
}

void SIPMessage::trace_allocations() const {
    if (options_.trace)
        debug::printf("SIP allocations=%u alloc_size=%u alloc_size_max=%u", all_messages.messages,
                      all_messages.alloc_size, all_messages.alloc_size_max);
}

// ---- Reading

unsigned SIPMessage::response_code() const {
    return is_response() ? sip_number_or_zero(header(sip_header::response_code)) : 0;
}

bool SIPMessage::has_stored(sip_header row) const {
    return rows_.at(static_cast<size_t>(row)).count > 0;
}

size_t SIPMessage::count_header(sip_header row) const {
    if (row == sip_header::to && to_override_)
        return 1;
    return row > sip_header::unknown ? 0 : rows_[static_cast<size_t>(row)].count;
}

const char* SIPMessage::get_header(sip_header row, size_t n) const {
    return n < count_header(row) ? header(row, n).data() : nullptr;
}

std::string_view SIPMessage::header(sip_header row, size_t n) const {
    if (n >= count_header(row))
        return "";
    if (row == sip_header::to && to_override_)
        return *to_override_;
    const stored_value* value = &values_[rows_[static_cast<size_t>(row)].first];
    while (n--)
        value = &values_[value->next];
    return {&buffer_[value->offset], value->length};
}

sip_header_values SIPMessage::headers(sip_header row) const {
    sip_header_values values;
    for (size_t n = 0; n < count_header(row); ++n)
        values.add(header(row, n));
    return values;
}

// ---- The buffer

bool SIPMessage::has_room(sip_header row, size_t length) const {
    if (length < room_ - used_)
        return true;
    debug::printf("ERROR: SIP message buffer (%u) exceeded! (%u,%u,%x)", room_, row, length + 1, 0);
    return false;
}

void SIPMessage::store(size_t offset, std::string_view value) {
    std::ranges::transform(value, &buffer_[offset], within_one_line);
    buffer_[offset + value.size()] = 0;
}

void SIPMessage::link(sip_header row, size_t offset, size_t length) {
    row_values& list = rows_.at(static_cast<size_t>(row));
    if (list.count == sip_header_values::capacity)
        return;
    const auto added = static_cast<uint16_t>(values_.size());
    values_.push_back({static_cast<uint16_t>(offset), static_cast<uint16_t>(length)});
    (list.count++ ? values_[list.last].next : list.first) = added;
    list.last = added;
}

// ---- Building

void SIPMessage::set_request_line(sip_method method, str::view uri) {
    kind_ = message_kind::request;
    add_header(sip_header::request_method, sip_method_name(method));
    add_header(sip_header::request_uri, uri);
    add_header(sip_header::protocol_version, own_sip_version);
}

void SIPMessage::set_status_line(unsigned code, str::view reason) {
    const char* phrase = sip_reason_phrase(code);
    if (!phrase)
        assertion_failed("Unknown response code!");
    kind_ = message_kind::response;
    add_header(sip_header::protocol_version, own_sip_version);
    add_header(sip_header::response_code, std::to_string(code));
    add_header(sip_header::response_comment, reason.empty() ? phrase : reason);
}

bool SIPMessage::add_header(sip_header row, str::view value) {
    value = up_to_zero(value);
    if (!has_room(row, value.size()))
        return false;
    if (const size_t needed = used_ + value.size() + 1; needed > size()) {
        const std::string kept(value); // the value may point into this message
        resize_buffer(needed);
        return add_header(row, kept);
    }
    store(used_, value);
    link(row, used_, value.size());
    used_ += value.size() + 1;
    return true;
}

bool SIPMessage::add_parameter(const SIP_Generic_Parameter& parameter) {
    return add_header(parameter.get_header_index(), parameter.encode());
}

bool SIPMessage::replace_header(sip_header row, str::view value) {
    value = up_to_zero(value);
    row_values& list = rows_.at(static_cast<size_t>(row));
    if (!has_header(row) || header(row).size() < value.size()) {
        if (!has_room(row, value.size()))
            return false;
        list = {};
        return add_header(row, value);
    }
    if (row == sip_header::to && to_override_) {
        to_override_ = as_one_line(value);
        return true;
    }
    stored_value& first = values_[list.first];
    store(first.offset, value);
    first.length = static_cast<uint16_t>(value.size());
    return true;
}

bool SIPMessage::replace_parameter(const SIP_Generic_Parameter& parameter) {
    return replace_header(parameter.get_header_index(), parameter.encode());
}

void SIPMessage::copy_header(const SIPMessage& source, sip_header row) {
    for (const std::string_view value : source.headers(row))
        add_header(row, value);
}

void SIPMessage::set_auth_header(sip_header row, str::view value) {
    auth_row_ = row;
    auth_text_ = as_one_line(value);
}

bool SIPMessage::add_to_tag(uint32_t tag) {
    if (!has_header(sip_header::to))
        return false;
    const std::string_view to = header(sip_header::to);
    to_override_ = str::contains(to, "<") ? lib_string("%s;tag=%u", to, tag)
                                          : lib_string("<%s>;tag=%u", to, tag);
    return true;
}

// Escapes the name. A user may have chosen it, and it must not end its quotes.
bool SIPMessage::set_to_display_name(str::view name) {
    if (!has_header(sip_header::to) || name.empty())
        return false;
    to_override_ = lib_string("\"%s\" %s", sip_escape_quoted(as_one_line(name)),
                              sip_skip_display_name(header(sip_header::to)));
    return true;
}

// ---- Raw header lines

static bool routes_or_frames(std::string_view name) {
    using enum sip_header;
    constexpr std::array reserved = {via,  from,  to,           call_id,
                                     cseq, route, record_route, content_length};
    // other stacks accept one-letter names in both cases
    return std::ranges::count(reserved, sip_header_index(str::to_lower(name))) > 0;
}

std::string sip_raw_header_line(str::view name, str::view value) {
    const std::string line = as_one_line(name) + ": " + as_one_line(value);
    const std::string_view name_as_read = sip_split_pair(line, ':')->name;
    if (name_as_read.empty() || routes_or_frames(name_as_read))
        return "";
    // A line that begins with a blank would continue the previous header.
    return line.substr(line.find_first_not_of(str::white_space)) + "\r\n";
}

void SIPMessage::set_raw_headers(str::view lines) {
    raw_headers_.clear();
    lines = up_to_zero(lines);
    while (const auto line = sip_next_line(lines)) {
        const auto field = sip_split_pair(*line, ':');
        if (field && !routes_or_frames(field->name))
            raw_headers_.append(sip_trim(*line)).append("\r\n");
    }
}

} // namespace tarv_os
