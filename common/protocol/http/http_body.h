// Where the body of a request ends: at its length, or behind its last chunk (RFC 2616, 3.6.1).
#pragma once

#include "common/os/trace_switch.h"
#include "common/protocol/http/http_head.h"

namespace tarv_os {

class http_body {
public:
    http_body() = default; // none at all
    http_body(const http_head& head, trace_switch trace);

    // Moves what belongs to the body from the input to `data`. False when its framing is broken.
    bool take(packet& input);
    bool complete() const { return state_ == state::trailer || state_ == state::ended; }
    bool ended() const { return state_ == state::ended; } // the next byte begins a request

    packet data; // that nobody has taken yet

private:
    enum class state : uint8_t { bytes, chunk_size, trailer, ended, broken };
    bool take_chunk_size(packet& input); // these two: whether there was a line
    bool take_trailer_line(packet& input);

    state state_ = state::ended;
    bool chunked_ = false;
    int32_t length_ = 0;  // of the body or the chunk
    int32_t missing_ = 0; // of that
    trace_switch trace_;
};

} // namespace tarv_os
