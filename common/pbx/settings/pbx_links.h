// The modules that a PBX uses. Its start line names them by position.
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

    // Sub-objects of the PBX, which set these links themselves.
    serial_ref admin;   // stores the PBX's forms
    text client_entity; // name of the sub-object that answers "session-info"

    // Finds the modules named before the first option. False if a required one isn't running.
    bool resolve(arguments positions);
};

} // namespace tarv_os
