// The web files that are part of the firmware: pages, style sheets, templates and command
// endpoints.
//
//     static const httpfile style("work.css", httpfile_type::static_file,
//                                 httpfile_flag::is_public | httpfile_flag::cached, "body {...}");
//
// Only the last segment of a path selects the file. The directory before it just selects the module
// that checks the login, so an account of any module opens every file that lacks `no_domain`.
#pragma once

#include "common/lib/btree.h"
#include "common/lib/packet.h"

namespace tarv_os {

// Selects the servlet that serves a file. Types from 0x8000 on are for POST.
enum class httpfile_type : uint16_t {
    none = 0,
    syslog = 0x0100,
    xml = 0x0300,
    static_file = 0x0400,
    vars = 0x0500,
    cmd = 0x0600,
    cmd1 = 0x0700,
    table = 0x0800,
    mod_cmd = 0x0a00,
    forward = 0x0b00,
    webdav = 0x0c00, // not used by any file
    localise = 0x0d00,
    websocket = 0x0e00,
    localise_entity = 0x0f00,
    post_mod = 0x8100,
    cfgform = 0x8300,
    bmc = 0x8500,
    cmdcfg = 0x8600,
    soap = 0x8700,
    post_file = 0x8800,
};

namespace httpfile_flag {
enum : uint16_t {
    cached = 0x0001,         // browsers may cache it for a minute
    is_public = 0x0002,      // no login, unless the server protects all files
    always_public = 0x0004,  // no login, even if the server protects all files
    tftp = 0x0008,           // may be read over TFTP
    no_domain = 0x0010,      // the device checks the login, whatever the directory
    command_flag = 0x0020,   // the flag is passed on in CMD_START
    cmd_from_query = 0x0040, // the argument "cmd" replaces the content, unless the file is public
    needs_output = 0x0080,   // a command without output is answered 503
    level1 = 0x0100,         // accessible to users of level 1
};
}

// A file is registered under its name, in any case, until it is destroyed or another file takes the
// name. Name and content must outlive the object.
class httpfile : public btree_node {
public:
    httpfile(const char* name, httpfile_type type, uint16_t flags, std::string_view content = {});

    static const httpfile* find(std::string_view name); // null if there is no such file
    static const httpfile* find(const char* name) {
        return name ? find(std::string_view(name)) : nullptr;
    }
    static std::string_view dropped(); // last name taken over by a newer file; empty for none
    static packet list();              // readable list of all files

    const char* const name;
    const httpfile_type type;
    const uint16_t flags; // flags of httpfile_flag
    const std::string_view content;
};

} // namespace tarv_os
