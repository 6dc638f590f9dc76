#include "common/pbx/admin/pbx_kerberos.h"

#include "common/lib/str.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/settings/pbx_links.h"
#include "common/protocol/kerberos/kerberos_event.h"

namespace tarv_os {

constexpr size_t max_realm = 63;
constexpr size_t max_realm_password = 31;

static bool send_to_kerberos(pbx_api& pbx, event e) {
    pbx.own_serial().send(pbx.links().kerberos, std::move(e));
    return pbx.links().kerberos.get();
}

bool kerberos_update(pbx_api& pbx, std::string_view realm, std::string_view password,
                     const kerberos_trust& trust) {
    return send_to_kerberos(
        pbx,
        kerberos_event_db_update_realm{
            .realm = realm.substr(0, max_realm),
            .password = password.empty() ? text() : text(password.substr(0, max_realm_password)),
            .values{trust.auth, trust.admin, trust.viewer}});
}

bool kerberos_delete_realm(pbx_api& pbx, std::string_view realm) {
    return send_to_kerberos(pbx,
                            kerberos_event_db_delete_realm{.realm = realm.substr(0, max_realm)});
}

bool kerberos_delete_host(pbx_api& pbx, std::string_view host) {
    return send_to_kerberos(pbx, kerberos_event_db_delete_host{.host = host});
}

} // namespace tarv_os
