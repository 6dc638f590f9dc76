// The modules that a PBX uses. The arguments of its start line name them.
#pragma once

#include "common/lib/command_line.h"
#include "common/os/serial_ptr.h"
#include "common/protocol/ldap/ldap_api.h"
#include "common/voip/signaling.h"

#include <array>

namespace tarv_os {

struct pbx_links {
    serial_ptr<ldapapi> directory;      // argument 0
    serial_ptr<voip_provider> provider; // argument 1: the stack of the first VoIP interface
    serial_ptr<signaling> tones;        // argument 2, also announcements and music on hold
    serial_ref log;                     // argument 3
    serial_ref directory_server;        // argument 4
    serial_ref sockets; // argument 5, if it has sockets: knows the address of the device
    serial_ptr<signaling> conference;       // argument 7
    std::array<serial_ref, 2> call_records; // arguments 8 and 9
    serial_ref kerberos;                    // argument 10
    serial_ptr<ldapapi> replication;        // argument 11
    text http_module;                       // argument 12

    // Sub-objects of the PBX, which set these links themselves.
    serial_ref admin;   // stores the PBX's forms
    text client_entity; // name of the sub-object that answers "session-info"

    // Finds the modules named before the first option. False if a required one isn't running.
    bool resolve(arguments positions);
};

} // namespace tarv_os
