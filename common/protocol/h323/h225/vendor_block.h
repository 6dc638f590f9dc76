// Data that devices of the same vendor add to a registration request and its confirm.
#pragma once

#include "common/lib/packet.h"

#include <optional>

namespace tarv_os {

// The endpoint announces its features. The gatekeeper answers with those that it grants.
namespace ras_feature {
enum : uint32_t {
    tls = 0x1,         // TLS for call signalling
    required = 0xffff, // if one of these isn't granted, the endpoint unregisters
    enciphered_data = 0x10000,
    keep_connection = 0x20000, // the endpoint can be called through a connection that it has opened
    first_user_flag = 0x40000, // first of two flags that are passed to the gatekeeper user
    second_user_flag = 0x80000,
    known = tls | enciphered_data | keep_connection | first_user_flag | second_user_flag,
};
}

struct vendor_block {
    // None if the header is truncated.
    static std::optional<vendor_block> decode(const packet& from);
    packet encode() const;

    uint8_t fix = 0; // sent only by the gatekeeper
    uint32_t features = 0;
    octets data; // data of the call layer; at most 255 octets are sent
};

} // namespace tarv_os
