// The modules that a PBX works with, which its start line names by position.
#pragma once

#include "common/lib/command_line.h"
#include "common/os/serial_ptr.h"
#include "common/protocol/ldap/ldap_api.h"
#include "common/voip/signaling.h"

#include <array>

namespace tarv_os {

struct pbx_links {
    serial_ptr<ldapapi> directory;          // 0
    serial_ptr<voip_provider> provider;     // 1, of the first VoIP interface
    serial_ptr<signaling> tones;            // 2, also announcements and music on hold
    serial_ref log;                         // 3
    serial_ref directory_server;            // 4
    serial_ref sockets;                     // 5, if it has sockets: knows the address of the device
    serial_ptr<signaling> conference;       // 7
    std::array<serial_ref, 2> call_records; // 8, 9
    serial_ref kerberos;                    // 10
    serial_ptr<ldapapi> replication;        // 11
    text http_module;                       // 12

    // Sub-objects of the PBX that enter themselves.
    serial_ref admin;   // stores the PBX's forms
    text client_entity; // the name of the one that answers "session-info"

    // The words before the first option. False when a module that is needed doesn't run.
    bool resolve(arguments positions);
};

} // namespace tarv_os
