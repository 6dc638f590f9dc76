// STUN Binding messages (RFC 5389) as ICE exchanges them (RFC 5245).
#pragma once

#include "common/lib/ip_addr.h"
#include "common/lib/packet.h"

#include <array>
#include <optional>

namespace tarv_os {

using stun_transaction = std::array<uint8_t, 16>; // magic cookie and transaction id
constexpr std::array<uint8_t, 4> stun_magic_cookie = {0x21, 0x12, 0xa4, 0x42};
stun_transaction stun_transaction_init(); // creates a transaction id for a new request

// `microsoft` signs the padded message. A reader of that flavour also accepts the standard
// signature.
enum class stun_flavour : uint8_t { standard, microsoft };

// Error codes in the format of messages: class and number.
constexpr uint16_t stun_bad_request = 0x400;
constexpr uint16_t stun_unauthorized = 0x401;
constexpr uint16_t stun_role_conflict = 0x457;
const char* stun_error_name(uint16_t error); // "" for unknown codes

// The user fragments of both sides, and the password of the side that receives the request.
struct stun_credentials {
    text local_fragment;
    text remote_fragment;
    text password;
};

// The contents of a connectivity check.
struct stun_check {
    uint32_t priority = 0;
    bool controlling = false; // the sender's role
    uint64_t tie_breaker = 0;
    bool use_candidate = false; // sent instead of the role attribute
    text candidate_identifier;  // up to three characters, or none
    uint32_t implementation_version = 0;
};

// The address from which a request came.
struct stun_mapping {
    ip_addr address;
    uint16_t port = 0;
    uint32_t implementation_version = 0;
};

// ---- Building

packet stun_binding_request(const stun_transaction& transaction); // without ICE attributes
packet stun_check_request(const stun_transaction& transaction, const stun_credentials& credentials,
                          const stun_check& check, stun_flavour flavour = stun_flavour::standard);
// The response is signed if `credentials` has a password, and has a USERNAME if it has both
// fragments.
packet stun_success_response(const stun_transaction& transaction, const stun_mapping& mapping,
                             const stun_credentials& credentials = {},
                             stun_flavour flavour = stun_flavour::standard);
packet stun_error_response(const stun_transaction& transaction, uint16_t error);

// ---- Reading

bool stun_is_message(const packet& datagram);
bool stun_is_request(const packet& message);
const char* stun_message_kind_name(const packet& message); // for traces

struct stun_request {
    uint16_t error = 0; // error code for the response, or 0; after an error, the check is empty
    stun_transaction transaction{};
    stun_check check;
};
stun_request stun_parse_request(const packet& message, const stun_credentials& credentials,
                                stun_flavour flavour = stun_flavour::standard);

// Returns none if the message isn't a success response to that transaction. If there is a password,
// a signature must match it. A response without a signature is accepted, because only the server
// knows the transaction id.
std::optional<stun_mapping> stun_parse_success(const packet& message,
                                               const stun_transaction& transaction,
                                               const text& password = {},
                                               stun_flavour flavour = stun_flavour::standard);
std::optional<uint16_t> stun_parse_error(const packet& message,
                                         const stun_transaction& transaction);

} // namespace tarv_os
