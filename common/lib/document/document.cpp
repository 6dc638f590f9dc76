#include "common/lib/document/document.h"

namespace tarv_os {

void text_arena::grow(size_t n) {
    const size_t size = std::max<size_t>(n, 1024 << std::min<size_t>(blocks_.size(), 6));
    blocks_.push_back(std::make_unique_for_overwrite<char[]>(size));
    free_ = blocks_.back().get();
    left_ = size;
}

void text_arena::clear() {
    blocks_.clear();
    free_ = few_.data();
    left_ = few_.size();
}

void packet_writer::put_long(std::string_view piece) {
    flush();
    if (piece.size() > area_.size())
        to_.put_tail(piece);
    else
        put(piece);
}

void packet_writer::join(packet content) {
    flush();
    to_.join(std::move(content));
}

void packet_writer::flush() {
    to_.put_tail(area_.data(), static_cast<int>(std::exchange(used_, 0)));
}

} // namespace tarv_os
