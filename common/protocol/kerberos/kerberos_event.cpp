#include "common/protocol/kerberos/kerberos_event.h"

#include "common/lib/format.h"

#include <algorithm>

namespace tarv_os {

bool kerberos_name_valid(std::string_view name, std::string_view extra) {
    constexpr std::string_view usual =
        "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789.-";
    return std::ranges::all_of(
        name, [&](char c) { return usual.find(c) != usual.npos || extra.find(c) != extra.npos; });
}

bool kerberos_name_ascii(std::string_view name) {
    return std::ranges::none_of(name, [](char c) { return c & 0x80; });
}

void kerberos_event_get_password_result::trace(trace_text& out) const {
    out.print("KRB_GET_PASSWORD_RESULT (%s, %s)", name, success ? "success" : "failed");
}

void kerberos_event_set_password_result::trace(trace_text& out) const {
    out.print("KRB_SET_PASSWORD_RESULT (%s, %s)", name, success ? "success" : "failed");
}

void kerberos_event_ldap_update_replicator::trace(trace_text& out) const {
    out.print("KRB_LDAP_UPDATE_REPLICATOR(%a, %a, %s)", first, second, tls ? "TLS" : "TCP");
}

void kerberos_event_db_update_realm::trace(trace_text& out) const {
    out.print("KRB_DB_UPDATE_REALM(%s)", realm);
}

void kerberos_event_db_delete_realm::trace(trace_text& out) const {
    out.print("KRB_DB_DELETE_REALM(%s)", realm);
}

void kerberos_event_db_delete_host::trace(trace_text& out) const {
    out.print("KRB_DB_DELETE_HOST(%s)", host);
}

} // namespace tarv_os
