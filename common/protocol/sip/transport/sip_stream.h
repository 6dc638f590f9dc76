// SIP messages on a byte stream (RFC 3261, section 18.3).
#pragma once

#include "common/lib/packet.h"

#include <optional>

namespace tarv_os {

// Splits the received bytes of a connection into messages. If a message is too long, it is skipped,
// and reading continues with the next one.
class sip_stream {
public:
    static constexpr size_t max_header = 8190;
    // If the buffer holds more than this, received data are discarded.
    static constexpr size_t max_buffer = 204800;

    struct piece {
        packet message;        // the sort key of the packet is the length of the header block
        std::string too_large; // header block of a refused message, instead of a message
    };

    // Take all complete messages before you put more data.
    void put(packet received);
    std::optional<piece> next(const trace_switch& trace = {});

    size_t buffered() const { return buffer_.size(); }

private:
    struct frame {
        size_t header = 0; // length of the header block, without the empty line at the end
        uint32_t content = 0;
        uint64_t total = 0;
    };

    void discard(packet& received);
    std::optional<frame> find_frame();
    piece refuse(const frame& refused);
    void consume(size_t length);

    std::string buffer_;  // starts with the first byte of a message
    size_t searched_ = 0; // position up to which there is no empty line
    // Lengths of the current message, once its header block is complete.
    std::optional<frame> frame_;
    uint64_t discarded_ = 0; // bytes of the current message that were discarded
    uint64_t to_skip_ = 0;   // bytes of a refused message that are still to come
};

// Returns the 513 response to an INVITE whose header block is too large. Other methods get no
// response.
packet sip_too_large_answer(std::string_view header_block);

} // namespace tarv_os
