// What devices of the own make add to a registration request and its confirm.
#pragma once

#include "common/lib/packet.h"

#include <optional>

namespace tarv_os {

// The endpoint announces them, the gatekeeper answers with those that it grants.
namespace ras_feature {
enum : uint32_t {
    tls = 0x1,         // for call signalling
    required = 0xffff, // without one of these the endpoint won't stay registered
    enciphered_data = 0x10000,
    keep_connection = 0x20000, // the endpoint can be called through one that it has made
    first_user_flag = 0x40000, // these two mean something to the gatekeeper's user
    second_user_flag = 0x80000,
    known = tls | enciphered_data | keep_connection | first_user_flag | second_user_flag,
};
}

struct vendor_block {
    static std::optional<vendor_block> decode(const packet& from); // none without a whole header
    packet encode() const;

    uint8_t fix = 0; // only from the gatekeeper
    uint32_t features = 0;
    octets data; // the call logic's; up to 255 travel
};

} // namespace tarv_os
