#include "common/protocol/sip/transport/sip_certificate.h"

#include "common/lib/str.h"
#include "common/protocol/sip/transport/sip_transport.h"

namespace tarv_os {

bool sip_wildcard_match(std::string_view cert_name, std::string_view host) {
    if (cert_name.find('\0') != cert_name.npos)
        return false; // it would pass for what stands before the zero
    if (cert_name.starts_with('*')) {
        cert_name.remove_prefix(1);
        if (host.size() < cert_name.size())
            return false;
        host.remove_prefix(host.size() - cert_name.size());
    }
    return str::utf8_casecmp(cert_name, host) == 0;
}

static std::vector<std::string> names_in_chain(const packet& chain) {
    std::vector<std::string> names;
    for (const packet* entry = &chain; entry && *entry; entry = entry->next()) {
        std::string& name = names.emplace_back(entry->str());
        if (name.ends_with('\0'))
            name.pop_back();
    }
    return names;
}

bool sip_transport::check_certificate(std::string_view expected,
                                      const sip_certificate_names& names) const {
    if (certificate_bears(expected, names))
        return true;
    // A provider's proxy may show the certificate of the domain that it serves (RFC 5922).
    const auto served = domain_of_proxy(expected);
    if (!served)
        return false;
    note("sip_transport::check_certificate() sig_app: %s, %s, %s", served->proxy, served->alt_proxy,
         served->domain);
    return !served->domain.empty() && certificate_bears(served->domain, names);
}

bool sip_transport::certificate_bears(std::string_view host,
                                      const sip_certificate_names& names) const {
    const auto dns_names = names_in_chain(names.dns_names);
    const auto ip_names = names_in_chain(names.ip_names);
    note("sip_transport::check_certificate(%s,%s,%x,%x) ...", host, names.common_name,
         dns_names.size(), ip_names.size());
    if (host.empty())
        return true;

    const std::string alias = stack_.host_alias(host);
    const auto matches = [&](std::string_view name) {
        return sip_wildcard_match(name, host) ||
               (!alias.empty() && sip_wildcard_match(name, alias));
    };
    for (const std::string& name : dns_names) {
        note("sip_transport::check_certificate() remote_cert_dns=%s", name);
        if (matches(name))
            return true;
    }
    for (const std::string& name : ip_names) {
        note("sip_transport::check_certificate() remote_cert_ip=%s", name);
        if (matches(name))
            return true;
    }
    return matches(names.common_name);
}

} // namespace tarv_os
