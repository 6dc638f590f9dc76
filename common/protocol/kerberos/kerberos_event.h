// Events to and from a Kerberos service, and checks of the names that it accepts.
#pragma once

#include "common/lib/ip_addr.h"
#include "common/lib/packet.h"

#include <array>

namespace tarv_os {

// True if a name has only letters, digits, full stops, hyphens, and those of "@/_" that are in
// `extra`.
bool kerberos_name_valid(std::string_view name, std::string_view extra = {});
bool kerberos_name_ascii(std::string_view name);

struct kerberos_event_get_password_result {
    static constexpr event_type type{0x2d05, "KRB_GET_PASSWORD_RESULT"};
    context_t reference = 0; // `reference` and `value` are those of the request
    text name;
    uint32_t value = 0;
    bool success = false;
    text password; // only set on success
    packet info;
    void trace(trace_text& out) const;
};

struct kerberos_event_set_password_result {
    static constexpr event_type type{0x2d07, "KRB_SET_PASSWORD_RESULT"};
    context_t reference = 0;
    text name;
    bool success = false;
    void trace(trace_text& out) const;
};

struct kerberos_event_deregister_realm {
    static constexpr event_type type{0x2d16, "KRB_DEREGISTER_REALM"};
    serial* registration = nullptr;
};

struct kerberos_event_ldap_update_key {
    static constexpr event_type type{0x2d1a, "KRB_LDAP_UPDATE_KEY"};
    std::array<uint8_t, 16> key{};
    bool present = false;
};

struct kerberos_event_ldap_update_replicator {
    static constexpr event_type type{0x2d1b, "KRB_LDAP_UPDATE_REPLICATOR"};
    ip_addr first;
    ip_addr second;
    bool tls = false;
    bool on = false;
    void trace(trace_text& out) const;
};

struct kerberos_event_db_update_realm {
    static constexpr event_type type{0x2d1c, "KRB_DB_UPDATE_REALM"};
    text realm;
    text password; // the password, or none if none is given
    std::array<uint32_t, 4> values{};
    void trace(trace_text& out) const;
};

struct kerberos_event_db_delete_realm {
    static constexpr event_type type{0x2d1e, "KRB_DB_DELETE_REALM"};
    text realm;
    uint32_t value = 0;
    void trace(trace_text& out) const;
};

struct kerberos_event_db_delete_host {
    static constexpr event_type type{0x2d20, "KRB_DB_DELETE_HOST"};
    text host;
    uint32_t value = 0;
    void trace(trace_text& out) const;
};

} // namespace tarv_os
