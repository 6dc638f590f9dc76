// Creates random identifiers, and encrypts passwords.
#pragma once

#include "common/lib/bytes.h"
#include "common/lib/crypto/digest_auth.h"
#include "common/lib/str.h"

namespace tarv_os {

// Creates a Call-ID: 32 hexadecimal digits, '@' and the address.
std::string sip_make_call_id(const ip_addr& local, const guid& id);
std::string sip_make_call_id(const ip_addr& local); // asks the kernel for a GUID

// Returns the first sequence number for a random value. It is always far from the highest one.
uint32_t sip_first_sequence(uint32_t random);
// Returns the next number for CSeq headers and tags. It is never 0, and below 2^31. Only the first
// call asks the kernel for a random value.
//
// After years the numbers start again, but peers refuse a request if an earlier one of the same
// dialog or registration had a higher number. So the result is higher than the last number used
// there, `after`.
uint32_t sip_next_sequence(uint32_t after = 0);
// False if the number is from before a restart, or from another system.
bool sip_has_issued(uint32_t number);

// Returns a random index, weighted by RFC 2782; 0 if all weights are 0.
size_t sip_weighted_pick(std::span<const uint16_t> weights);

inline std::string sip_digest_response(const digest_credentials& credentials) {
    return digest_response(credentials);
}

// Encrypts or decrypts a password that is kept in memory.
std::string sip_rc4_crypt(byte_view key, byte_view input, size_t limit = str::no_limit);

} // namespace tarv_os
