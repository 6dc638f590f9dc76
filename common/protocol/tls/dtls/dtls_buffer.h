// Reassembles DTLS handshake messages from their fragments.
#pragma once

#include "common/protocol/tls/tls_message.h"

#include <array>
#include <memory>
#include <vector>

namespace tarv_os {

// One handshake message. Its fragments may arrive in any order, repeatedly, and overlapping.
class dtls_buffer {
public:
    MEM_CLASS(dtls_buffer, "dtls_buffer")

    // The first fragment determines the type and the length of the message. Fragments that differ,
    // or exceed the length, are dropped.
    void put_fragment(uint8_t message_type, uint32_t message_length, uint32_t offset,
                      packet fragment);
    bool is_complete() const;
    packet get_message(uint8_t& type); // removes the message; null if it is incomplete
    void clear();
    void dump() const;

    uint8_t type() const { return type_; } // 0: empty

private:
    uint8_t type_ = 0;
    uint32_t length_ = 0;
    // Sorted by offset, which is the sort key. Fragments neither overlap nor touch.
    std::vector<packet> fragments_;
};

// The messages that the handshake expects next, by their sequence numbers.
class dtls_buffers {
public:
    MEM_CLASS(dtls_buffers, "dtls_buffers")

    static constexpr uint32_t count = 5;

    dtls_buffers();
    void reset(uint32_t next); // drops everything and starts with that number

    uint32_t next() const { return next_; }
    // The message with the number next() + slot.
    dtls_buffer& operator[](uint32_t slot) { return *buffers_[slot]; }

private:
    uint32_t next_ = 0;
    std::array<std::unique_ptr<dtls_buffer>, count> buffers_;
};

} // namespace tarv_os
