#include "common/protocol/http/http_body.h"

#include "common/lib/str.h"

namespace tarv_os {

constexpr int max_chunk_size_line = 8;
constexpr int max_trailer_line = 8000;

http_body::http_body(const http_head& head, trace_switch trace)
    : chunked_(head.chunked), length_(head.content_length), remaining_(length_), trace_(trace) {
    if (remaining_ < 0)
        state_ = state::broken;
    else if (chunked_)
        state_ = state::chunk_size;
    else if (remaining_)
        state_ = state::bytes;
}

bool http_body::read(packet& input) {
    for (bool more = true; more && !input.empty();) {
        switch (state_) {
        case state::bytes: {
            if (chunked_)
                trace_("add chunk data: missing=%i raw_recv_data->length()=%i "
                       "post_received_len=%i post_chunk_len=%i",
                       remaining_, input.length(), length_ - remaining_, length_);
            packet piece = input.take_head(remaining_);
            remaining_ -= piece.length();
            data.join(std::move(piece));
            if (!chunked_)
                trace_("recv_data_len=%i post_content_cnt=%i post_content_len=%i", data.length(),
                       length_ - remaining_, length_);
            if (!remaining_)
                state_ = chunked_ ? state::chunk_size : state::ended;
            break;
        }
        case state::chunk_size:
            more = read_chunk_size(input);
            break;
        case state::trailer:
            more = read_trailer_line(input);
            break;
        case state::ended:
        case state::broken:
            input = {};
            break;
        }
    }
    return state_ != state::broken;
}

bool http_body::read_chunk_size(packet& input) {
    int length, end;
    const bool whole = input.find_eol(length, end);
    if (length > max_chunk_size_line + !whole) // a CR may still wait for its LF
        state_ = state::broken;
    if (!whole || state_ == state::broken)
        return false;
    const std::string line = input.take_head(length + end).str();
    if (!length) // skip the line end after the previous chunk
        return true;
    size_t digits;
    const uint32_t size = str::to_unsigned(line, 16, &digits);
    remaining_ = length_ = static_cast<int32_t>(size);
    if (!digits || remaining_ < 0)
        state_ = state::broken;
    else
        state_ = size ? state::bytes : state::trailer;
    if (state_ == state::trailer)
        trace_("post_complete: recv_data=%i raw_recv_data=%i", data.length(), input.length());
    return true;
}

bool http_body::read_trailer_line(packet& input) {
    int length, end;
    if (!input.find_eol(length, end)) {
        if (length > max_trailer_line)
            state_ = state::broken;
        return false;
    }
    input.drop_head(length + end);
    if (!length)
        state_ = state::ended;
    return true;
}

} // namespace tarv_os
