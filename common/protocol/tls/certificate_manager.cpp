#include "common/protocol/tls/certificate_manager.h"

#include "common/lib/str.h"

namespace tarv_os {

rsa_private_key certificate_manager::key_of(const certificate_chain& sent, const text& domain) {
    constexpr size_t most_keys = 8;
    rsa_private_key current = domain ? get_domain_key(domain.c_str()) : get_device_key();
    if (!current || sent.empty())
        return current;
    const std::string certificate = sent[0].str(), public_key = current.public_key().der().str();
    if (!str::contains(certificate, public_key))
        for (const auto& [former, key] : used_keys_)
            if (str::contains(certificate, former))
                return rsa_private_key::decode(octets(key));
    if (used_keys_.size() == most_keys && !used_keys_.contains(public_key))
        used_keys_.erase(used_keys_.begin());
    used_keys_[public_key] = current.der().str();
    return current;
}

} // namespace tarv_os
