// The headers of DTLS records, and of the fragments of handshake messages in them (RFC 4347,
// sections 4.1 and 4.2.2).
#pragma once

#include "common/lib/packet.h"
#include "common/protocol/tls/tls_message.h"

namespace tarv_os {

struct dtls_record_header {
    static constexpr int size = 13;

    uint8_t type = 0;
    uint16_t version = 0;
    uint16_t epoch = 0;
    uint64_t sequence = 0; // 48 bits
    uint16_t length = 0;   // length of the record's contents

    bool look(const packet& datagram); // false if the record is incomplete
    void put_head(packet& body) const;
};

struct dtls_fragment_header {
    static constexpr int size = 12;

    tls_message type{};
    uint32_t message_length = 0; // 24 bits, like `offset` and `length`
    uint16_t sequence = 0;
    uint32_t offset = 0;
    uint32_t length = 0; // length of the fragment

    bool get_head(packet& record);
    void put_head(packet& fragment) const;
};

} // namespace tarv_os
