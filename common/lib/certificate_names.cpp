#include "common/lib/certificate_names.h"

#include "common/lib/str.h"

namespace tarv_os {

bool certificate_name_matches(std::string_view cert_name, std::string_view host) {
    if (cert_name.find('\0') != cert_name.npos)
        return false; // a zero byte could disguise another host's name
    if (cert_name.starts_with('*')) {
        cert_name.remove_prefix(1);
        if (host.size() < cert_name.size())
            return false;
        host.remove_prefix(host.size() - cert_name.size());
    }
    return str::utf8_casecmp(cert_name, host) == 0;
}

std::vector<std::string> certificate_names_in(const packet& chain) {
    std::vector<std::string> names;
    for (const packet* entry = &chain; entry && *entry; entry = entry->next()) {
        std::string& name = names.emplace_back(entry->str());
        if (name.ends_with('\0'))
            name.pop_back();
    }
    return names;
}

bool certificate_names::include(std::string_view host) const {
    const auto matches = [&](std::string_view name) {
        return certificate_name_matches(name, host);
    };
    return std::ranges::any_of(certificate_names_in(dns_names), matches) ||
           std::ranges::any_of(certificate_names_in(ip_names), matches) || matches(common_name);
}

} // namespace tarv_os
