// The module "test_played_directory": a directory service whose answers the test sends.
#pragma once

#include "common/protocol/ldap/ldap_api.h"
#include "test/unit/rig/stack_rig.h"

namespace tarv_os {

struct played_directory : event_recorder<ldapapi> {
    using event_recorder::event_recorder;
    event_recorder<ldap_conn> connection{"DIRECTORY"}; // its only connection

    ldap_conn* create_conn(const ldap_conn_config& config) override {
        connection.bind(*config.user, config.context);
        return &connection;
    }
    static std::unique_ptr<played_directory> start(const char* name) {
        return start_module<played_directory>("test_played_directory", name);
    }
};
inline module_of<recording_module<played_directory>> played_directory_kind("test_played_directory");

} // namespace tarv_os
