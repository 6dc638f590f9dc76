// SIP messages on a byte stream (RFC 3261, section 18.3).
#pragma once

#include "common/lib/packet.h"

#include <optional>

namespace tarv_os {

// Splits what a connection receives into messages. A message that is too long to keep is skipped,
// and the next one is found after it.
class sip_stream {
public:
    static constexpr size_t max_header = 8190;
    static constexpr size_t max_buffer = 204800; // a fuller buffer accepts no more data

    struct piece {
        packet message;        // with the length of its header block as sort key
        std::string too_large; // in place of a message: the header block that was refused
    };

    // Take all pieces before you put more.
    void put(packet received);
    std::optional<piece> next(const trace_switch& trace = {});

    size_t buffered() const { return buffer_.size(); }

private:
    struct frame {
        size_t header = 0; // without the empty line that ends it
        uint32_t content = 0;
        uint64_t total = 0;
    };

    void discard(packet& received);
    std::optional<frame> find_frame();
    piece refuse(const frame& refused);
    void consume(size_t length);

    std::string buffer_;         // begins where a message begins
    size_t searched_ = 0;        // there is no empty line before this
    std::optional<frame> frame_; // of that message, once its header block is whole
    uint64_t discarded_ = 0;     // bytes of that message that had no space
    uint64_t to_skip_ = 0;       // remaining bytes of a refused message
};

// The 513 response to an INVITE whose header block is too large; none for other methods.
packet sip_too_large_answer(std::string_view header_block);

} // namespace tarv_os
