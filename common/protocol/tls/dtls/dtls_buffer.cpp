#include "common/protocol/tls/dtls/dtls_buffer.h"

#include "common/os/debug.h"

#include <algorithm>

namespace tarv_os {

static int end_of(const packet& fragment) {
    return fragment.sort_key() + fragment.length();
}

void dtls_buffer::put_fragment(uint8_t message_type, uint32_t message_length, uint32_t offset,
                               packet fragment) {
    if (!type_ || !length_) {
        type_ = message_type;
        length_ = message_length;
    }
    const auto fragment_length = static_cast<uint32_t>(fragment.length());
    if (message_type != type_ || message_length != length_ || offset > length_ ||
        fragment_length > length_ - offset)
        return;
    const int start = static_cast<int>(offset);
    fragment.set_sort_key(start);

    auto next = std::ranges::find_if(
        fragments_, [&](const packet& other) { return other.sort_key() >= start; });
    if (next != fragments_.begin() && end_of(*std::prev(next)) >= start) {
        packet& before = *std::prev(next);
        fragment.drop_head(end_of(before) - start);
        before.join(std::move(fragment));
        while (next != fragments_.end() && end_of(before) >= next->sort_key()) {
            next->drop_head(end_of(before) - next->sort_key());
            before.join(std::move(*next));
            next = fragments_.erase(next);
        }
        return;
    }
    while (next != fragments_.end() && end_of(fragment) >= end_of(*next))
        next = fragments_.erase(next);
    if (next != fragments_.end() && end_of(fragment) >= next->sort_key()) {
        fragment.drop_tail(end_of(fragment) - next->sort_key());
        fragment.join(std::move(*next));
        *next = std::move(fragment);
        return;
    }
    fragments_.insert(next, std::move(fragment));
}

bool dtls_buffer::is_complete() const {
    return !fragments_.empty() && fragments_[0].sort_key() == 0 &&
           static_cast<uint32_t>(fragments_[0].length()) == length_;
}

packet dtls_buffer::get_message(uint8_t& type) {
    if (!is_complete())
        return {};
    type = type_;
    packet message = std::move(fragments_[0]);
    clear();
    return message;
}

void dtls_buffer::clear() {
    fragments_.clear();
    type_ = 0;
    length_ = 0;
}

void dtls_buffer::dump() const {
    debug::printf("Buffer type=%u length=%u complete=%s", type_, length_,
                  is_complete() ? "true" : "false");
    for (const packet& fragment : fragments_) {
        debug::printf("Fragment %x [%i-%i] length=%u", &fragment, fragment.sort_key(),
                      end_of(fragment), fragment.length());
        debug::dump_packet(fragment);
    }
}

dtls_buffers::dtls_buffers() {
    for (auto& buffer : buffers_)
        buffer = std::make_unique<dtls_buffer>();
}

void dtls_buffers::reset(uint32_t next) {
    for (const auto& buffer : buffers_)
        buffer->clear();
    next_ = next;
}

} // namespace tarv_os
