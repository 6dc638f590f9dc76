// The names in a TLS peer's certificate.
#pragma once

#include "common/lib/packet.h"

namespace tarv_os {

struct certificate_names {
    text common_name;
    packet dns_names; // a chain of packets with one name each
    packet ip_names;  // a chain of packets with one address each, as text

    bool include(std::string_view host) const;
};

std::vector<std::string> certificate_names_in(const packet& chain);

// True if a name in a certificate fits the host name, ignoring case. A '*' at the start of the
// certificate's name matches any characters, including dots.
bool certificate_name_matches(std::string_view cert_name, std::string_view host);

} // namespace tarv_os
