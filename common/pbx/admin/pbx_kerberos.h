// Requests to the PBX's Kerberos service. Each function returns false if the PBX has no such
// service.
#pragma once

#include <cstdint>
#include <string_view>

namespace tarv_os {

class pbx_api;

// The rights of users of a trusted realm at this PBX.
struct kerberos_trust {
    uint32_t auth = 0;
    uint32_t admin = 0;
    uint32_t viewer = 0;
};

// An empty password keeps the realm's current one.
bool kerberos_update(pbx_api& pbx, std::string_view realm, std::string_view password,
                     const kerberos_trust& trust);
bool kerberos_delete_realm(pbx_api& pbx, std::string_view realm);
bool kerberos_delete_host(pbx_api& pbx, std::string_view host);

} // namespace tarv_os
