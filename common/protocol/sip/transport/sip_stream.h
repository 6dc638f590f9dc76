// SIP messages on a byte stream (RFC 3261, section 18.3).
#pragma once

#include "common/lib/packet.h"

#include <optional>

namespace tarv_os {

// Cuts what a connection receives into messages. One that is too long to be kept is passed over,
// and the next one is found behind it.
class sip_stream {
public:
    static constexpr size_t max_header = 8190;
    static constexpr size_t max_buffer = 204800; // a buffer that holds more takes no more

    struct piece {
        packet message;        // with the length of its header block as sort key
        std::string too_large; // in place of a message: the header block that was refused
    };

    // Take all pieces before putting more.
    void put(packet received);
    std::optional<piece> next(const trace_switch& trace = {});

    size_t buffered() const { return buffer_.size(); }

private:
    struct frame {
        size_t header = 0; // without the line ends that close it
        uint32_t content = 0;
        uint64_t total = 0;
    };

    void discard(packet& received);
    std::optional<frame> find_frame();
    piece refuse(const frame& refused);
    void consume(size_t length);

    std::string buffer_;         // begins where a message begins
    size_t searched_ = 0;        // no empty line ends before
    std::optional<frame> frame_; // of that message, once its header block is whole
    uint64_t discarded_ = 0;     // of that message, for want of room
    uint64_t to_skip_ = 0;       // what is still to come of a refused message
};

// The 513 for a header block that no message can hold; none unless it is that of an INVITE.
packet sip_too_large_answer(std::string_view header_block);

} // namespace tarv_os
