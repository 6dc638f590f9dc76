// Events between the RSA service and its users. A result without a packet means that the operation
// has failed.
#pragma once

#include "common/protocol/tls/rsa.h"

namespace tarv_os {

// Many of the packets hold secrets. None is named `data`, which traces would show.

struct rsa_event_encrypt {
    static constexpr event_type type{0x2c03, "RSA_ENCRYPT"};
    packet message;
    rsa_public_key key;
    context_t context = 0; // returned with the result
    void trace(trace_text& out) const;
};

struct rsa_event_encrypt_result {
    static constexpr event_type type{0x2c04, "RSA_ENCRYPT_RESULT"};
    packet ciphertext;
    context_t context = 0;
    void trace(trace_text& out) const;
};

struct rsa_event_decrypt {
    static constexpr event_type type{0x2c05, "RSA_DECRYPT"};
    packet ciphertext;
    rsa_private_key key;
    context_t context = 0;
    void trace(trace_text& out) const;
};

struct rsa_event_decrypt_result {
    static constexpr event_type type{0x2c06, "RSA_DECRYPT_RESULT"};
    packet message;
    context_t context = 0;
    void trace(trace_text& out) const;
};

struct rsa_event_sign {
    static constexpr event_type type{0x2c07, "RSA_SIGN"};
    packet message;
    rsa_private_key key;
    context_t context = 0;
    void trace(trace_text& out) const;
};

struct rsa_event_sign_result {
    static constexpr event_type type{0x2c08, "RSA_SIGN_RESULT"};
    packet signature;
    context_t context = 0;
    void trace(trace_text& out) const;
};

struct rsa_event_verify {
    static constexpr event_type type{0x2c09, "RSA_VERIFY"};
    packet message;
    packet signature;
    rsa_public_key key;
    context_t context = 0;
    void trace(trace_text& out) const;
};

struct rsa_event_verify_result {
    static constexpr event_type type{0x2c0a, "RSA_VERIFY_RESULT"};
    bool result = false;
    context_t context = 0;
    void trace(trace_text& out) const;
};

} // namespace tarv_os
