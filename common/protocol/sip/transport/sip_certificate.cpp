// Checks the certificate of a TLS peer.
#include "common/protocol/sip/transport/tsip_connections.h"

namespace tarv_os {

bool tsip_connections::check_certificate(std::string_view expected,
                                         const certificate_names& names) const {
    if (certificate_bears(expected, names))
        return true;
    // A proxy may show the certificate of the domain that it serves (RFC 5922).
    const auto served = transport_.domain_of_proxy(expected);
    if (!served)
        return false;
    transport_.note("sip_transport::check_certificate() sig_app: %s, %s, %s", served->proxy,
                    served->alt_proxy, served->domain);
    return !served->domain.empty() && certificate_bears(served->domain, names);
}

bool tsip_connections::certificate_bears(std::string_view host,
                                         const certificate_names& names) const {
    const auto dns_names = certificate_names_in(names.dns_names);
    const auto ip_names = certificate_names_in(names.ip_names);
    transport_.note("sip_transport::check_certificate(%s,%s,%x,%x) ...", host, names.common_name,
                    dns_names.size(), ip_names.size());
    if (host.empty())
        return true;

    const std::string alias = stack_.host_alias(host);
    const auto matches = [&](std::string_view name) {
        return certificate_name_matches(name, host) ||
               (!alias.empty() && certificate_name_matches(name, alias));
    };
    for (const std::string& name : dns_names) {
        transport_.note("sip_transport::check_certificate() remote_cert_dns=%s", name);
        if (matches(name))
            return true;
    }
    for (const std::string& name : ip_names) {
        transport_.note("sip_transport::check_certificate() remote_cert_ip=%s", name);
        if (matches(name))
            return true;
    }
    return matches(names.common_name);
}

} // namespace tarv_os
