// Where certificates and their keys come from, and who judges those of peers.
#pragma once

#include "common/protocol/tls/rsa.h"

namespace tarv_os {

// One DER certificate a packet: the holder's own first, then those of its issuers.
using certificate_chain = packet_list;

// What a certificate says of its holder.
struct certificate_info {
    text common_name;
    packet dns_names;    // one a packet, chained
    packet ip_addresses; // the same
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

    // False when the chain is of no use.
    virtual bool get_certificate_info(const certificate_chain& chain, certificate_info& info) = 0;
    virtual x509_result validate(const certificate_chain& chain, x509_check check) = 0;

    // The device's own certificate, and those of the domains that it serves; empty or none without.
    virtual certificate_chain get_device_cert() = 0;
    virtual rsa_private_key get_device_key() = 0;
    virtual certificate_chain get_domain_cert(const char* domain) = 0;
    virtual rsa_private_key get_domain_key(const char* domain) = 0;

protected:
    ~certificate_manager() = default;
};

// Asks the certificate store to tell of changes, which it does with events of these numbers.
struct certificate_event_subscribe {
    static constexpr event_type type{0x2b00};
    static constexpr uint32_t changed[] = {0x2b01, 0x2b02};
    serial* subscriber = nullptr;
};

} // namespace tarv_os
