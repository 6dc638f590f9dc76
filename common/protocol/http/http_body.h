// Extracts the body of a request, which ends after its length or its last chunk (RFC 2616, 3.6.1).
#pragma once

#include "common/os/trace_switch.h"
#include "common/protocol/http/http_head.h"

namespace tarv_os {

class http_body {
public:
    http_body() = default; // no body
    http_body(const http_head& head, trace_switch trace);

    // Moves the bytes of the body from the input to `data`. False if its framing is broken.
    bool read(packet& input);
    bool complete() const { return state_ == state::trailer || state_ == state::ended; }
    bool ended() const { return state_ == state::ended; } // the next byte begins a new request

    packet data; // bytes of the body that the servlet hasn't consumed yet

private:
    enum class state : uint8_t { bytes, chunk_size, trailer, ended, broken };
    bool read_chunk_size(packet& input); // returns false if the line isn't complete yet
    bool read_trailer_line(packet& input);

    state state_ = state::ended;
    bool chunked_ = false;
    int32_t length_ = 0;    // length of the body or of the current chunk
    int32_t remaining_ = 0; // bytes of the body or chunk that haven't arrived yet
    trace_switch trace_;
};

} // namespace tarv_os
