// Classic STUN Binding messages (RFC 3489): no cookie, no signature, IPv4 only.
#pragma once

#include "common/media/stun.h"

#include <vector>

namespace tarv_os {

constexpr uint16_t stun_default_port = 3478;

// The address from which the server should answer.
enum class stun_change : uint32_t { nothing = 0, port = 2, address_and_port = 6 };

stun_transaction stun_classic_transaction(); // for a new request; takes a GUID from the kernel
packet stun_classic_request(const stun_transaction& transaction, stun_change change);
packet stun_classic_request(); // 20 bytes with a new transaction

struct stun_address_attribute {
    // Types of attributes.
    static constexpr uint16_t mapped_address = 1;
    static constexpr uint16_t changed_address = 5;
    static constexpr uint16_t ipv4 = 1; // address family

    uint16_t type = 0;
    uint16_t length = 0; // length field as received, for traces; the real length is always 8
    ip_addr address;
    uint16_t port = 0;
};

struct stun_classic_response {
    stun_transaction transaction{};
    std::vector<stun_address_attribute> attributes; // up to the first one without an IPv4 address
};
std::optional<stun_classic_response> stun_read_classic_response(const packet& message);

// Returns the first MAPPED-ADDRESS of a response, whatever its transaction. If there is none,
// returns the unspecified address and port 0.
stun_mapping stun_read_mapped_address(const packet& message);

} // namespace tarv_os
