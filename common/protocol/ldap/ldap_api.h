// The interface of modules to a directory, either the one in the device or an LDAP server.
//
//     ldap_event.h   requests to a connection, and their results
//     ldap_filter.h  search filters
//     ldapdir.cpp    the module, which makes the connections
//     directory/     the entries of the device, searches in them, and local connections
//     net/           LDAPv3 on the wire: the client, the server and the replicator
#pragma once

#include "common/lib/ip_addr.h"
#include "common/os/event.h"

namespace tarv_os {

// Parameters of a new connection.
struct ldap_conn_config {
    serial* user = nullptr;
    context_t context = 0;
    ip_addr addr;      // the server; zero or ::1: the directory in the device
    uint16_t port = 0; // 0: the default port, with or without TLS
    const char* name = "";
    bool trace = false;
    bool tls = false;
    // Only for the directory in the device: if set, the settings of users (`pbx`) are visible only
    // in this naming context.
    const char* own_context = nullptr;
};

// Answers each request of its user.
class ldap_conn : public serial {
public:
    using serial::serial;
};

// Owns its connections. A user deletes one by sending SERIAL_CLOSE to this serial.
class ldapapi : public serial {
public:
    static constexpr interface_id id = interface_id::ldapapi;
    using serial::serial;

    virtual ldap_conn* create_conn(const ldap_conn_config& config) = 0; // bound to the user

    // The service of that module instance for a replicator's connection, or null.
    static ldapapi* find_for_replication(const char* instance_name);

    void* get_interface(interface_id wanted) override { return wanted == id ? this : nullptr; }
};

constexpr uint16_t ldap_port = 389;
constexpr uint16_t ldap_tls_port = 636;

} // namespace tarv_os
