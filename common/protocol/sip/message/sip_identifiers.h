// Random identifiers, and functions for passwords.
#pragma once

#include "common/lib/bytes.h"
#include "common/lib/crypto/digest_auth.h"
#include "common/lib/str.h"

namespace tarv_os {

// 32 hexadecimal digits, '@' and the address.
std::string sip_make_call_id(const ip_addr& local, const guid& id);
std::string sip_make_call_id(const ip_addr& local); // asks the kernel for a GUID

// The first sequence number for this random value. It is far from the highest one: after that the
// numbers start again, and a peer would take the requests of a running dialog for old ones.
uint32_t sip_first_sequence(uint32_t random);
// For CSeq numbers and tags; never 0, and below 2^31. The first call of all asks the kernel for a
// random value.
uint32_t sip_next_sequence();

// Returns a random index, weighted by RFC 2782; 0 if all weights are 0.
size_t sip_weighted_pick(std::span<const uint16_t> weights);

inline std::string sip_digest_response(const digest_credentials& credentials) {
    return digest_response(credentials);
}

// Encrypts a password to be kept in memory, and decrypts it.
std::string sip_rc4_crypt(byte_view key, byte_view input, size_t limit = str::no_limit);

} // namespace tarv_os
