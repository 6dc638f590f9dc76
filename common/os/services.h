// Operating system services, which modules find as interfaces of running instances. The objects
// that a service creates are bound to their user, which ends them by sending SERIAL_CLOSE to the
// service.
#pragma once

#include "common/lib/ip_addr.h"
#include "common/lib/packet.h"
#include "common/os/kernel.h"

namespace tarv_os {

// Handles the file events that name a path.
class file_provider : public serial {
public:
    static constexpr interface_id id = interface_id::file_provider;
    using serial::serial;

    // Creates an unopened file or directory object, or returns null if the provider has none.
    virtual serial* create_file(serial& user, context_t context, const char* name, bool trace) = 0;
    virtual serial* create_directory(serial& user, context_t context, const char* name,
                                     bool trace) = 0;

    void* get_interface(interface_id wanted) override { return wanted == id ? this : nullptr; }
};

// Takes the flash events of one owner.
class flash_owner : public serial {
public:
    using serial::serial;

    virtual packet enum_record() = 0; // the next stored record; none after the last
};

class flash : public serial {
public:
    static constexpr interface_id id = interface_id::flash;
    using serial::serial;

    virtual flash_owner* create_owner(serial& user, context_t context, const char* name,
                                      bool trace) = 0;

    void* get_interface(interface_id wanted) override { return wanted == id ? this : nullptr; }
};

// Runs text commands and checks logins.
class cmdx : public serial {
public:
    static constexpr interface_id id = interface_id::cmdx;
    using serial::serial;

    // Creates a command stream, which handles the command events.
    virtual serial* create_cmd(serial& user, context_t context, const char* name, bool trace) = 0;
    virtual bool needs_clear_password() = 0; // true if it checks passwords, but not digests

    void* get_interface(interface_id wanted) override { return wanted == id ? this : nullptr; }
};

// ---- DHCP

struct dhcp_settings {
    mac_addr mac{};
    ip_addr addr;
    ip_addr mask;
    ip_addr gateway;
    ip_addr dns;
    ip_addr dns2;
    bool flag = false; // used only by the DHCP client
};

class dhcp_client : public serial {
public:
    static constexpr interface_id id = interface_id::dhcp_client;
    using serial::serial;

    // Creates a client for one network interface. The client starts on DHCP_BIND.
    virtual serial* create_client(serial& user, const char* name,
                                  const dhcp_settings& settings) = 0;

    void* get_interface(interface_id wanted) override { return wanted == id ? this : nullptr; }
};

struct dhcp_event_bind {
    static constexpr event_type type{0x1f05, "DHCP_BIND"};
};

struct dhcp_event_result {
    static constexpr event_type type{0x1f06};
    ip_addr addr;
    ip_addr mask;
    ip_addr gateway;
};

} // namespace tarv_os
