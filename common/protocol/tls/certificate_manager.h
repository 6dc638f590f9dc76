// Provides our certificates and their keys, and validates the certificates of peers.
#pragma once

#include "common/protocol/tls/rsa.h"

namespace tarv_os {

// One DER certificate in each packet: first the holder's, then those of its issuers.
using certificate_chain = packet_list;

// The data about the holder of a certificate.
struct certificate_info {
    text common_name;
    packet dns_names;    // a chain with one name in each packet
    packet ip_addresses; // a chain with one address in each packet
    rsa_public_key key;
};

enum class x509_result : uint8_t {
    ok,
    unknown_ca,
    unsupported_certificate,
    bad_certificate,
    certificate_revoked,
    certificate_expired,
    undefined_error,
    internal_error,
};

enum class x509_check : uint8_t { lenient, strict };

class certificate_manager {
public:
    static constexpr interface_id id = interface_id::certificate_manager;

    // False if the chain is unusable.
    virtual bool get_certificate_info(const certificate_chain& chain, certificate_info& info) = 0;
    virtual x509_result validate(const certificate_chain& chain, x509_check check) = 0;

    // The certificates and keys of the device, and of the domains that it serves; empty if missing.
    virtual certificate_chain get_device_cert() = 0;
    virtual rsa_private_key get_device_key() = 0;
    virtual certificate_chain get_domain_cert(const char* domain) = 0;
    virtual rsa_private_key get_domain_key(const char* domain) = 0;

protected:
    ~certificate_manager() = default;
};

// Subscribes to changes of the certificate store, which are reported by events with these numbers.
struct certificate_event_subscribe {
    static constexpr event_type type{0x2b00};
    static constexpr uint32_t changed[] = {0x2b01, 0x2b02};
    serial* subscriber = nullptr;
};

} // namespace tarv_os
