// A running SIP stack, as its transports and transactions see it.
#pragma once

#include "common/os/serial_ptr.h"
#include "common/protocol/inet/socket.h"
#include "common/protocol/sip/transport/sip_protocol.h"

namespace tarv_os {

class sip_transport;

struct sip_traces {
    bool message = false; // the text of messages and their allocation
    bool event = false;   // the events that the stack's objects send (serial::trace)
    bool debug = false;   // debug messages of all objects
    bool t38 = false;
    bool ice = false;
    bool dtls = false;
    bool log = false; // lines for the log provider
};

// Module options that transports read. The members have the names of the options.
struct sip_transport_settings {
    bool microsoft_stuff = false;      // outgoing TLS connections show no certificate
    bool share_local_port = false;     // outgoing connections start from the SIP port
    bool no_certificate_check = false; // of the server's name
    bool tls_unchecked = false;        // of the server's chain
    bool answer_all_options = false;   // even those without an owner
    uint32_t product_id_format = 0;    // 1: no default User-Agent
};

// Owns its transports and outlives them.
class sip_stack {
public:
    static constexpr uint32_t default_overload_limit = 0x80000;

    // The parent of transports and transactions.
    virtual serial& stack_serial() = 0;
    virtual const char* stack_name() const = 0; // of the module instance

    virtual const sip_transport_settings& transport_settings() const = 0;
    // The name of our certificate, for transports that have none configured.
    virtual text default_tls_name() const = 0;
    // The SRV target of a host name; empty if none is known.
    virtual std::string host_alias(std::string_view name) const = 0;
    virtual bool is_local_addr(const ip_addr& addr) = 0; // asks the IP stack: scripts see it

    // The transport has begun to close and must not be handed out any more.
    virtual void retire_transport(sip_transport& closing) = 0;
    // The sockets of a retired transport are gone: destroys it at once.
    virtual void delete_transport(sip_transport& closed) = 0;

    // From the sender to the log provider, if there is one. Details are XML for "fault_sip.xsl".
    void raise_alarm(serial& sender, uint32_t code, const char* message, std::string_view details);
    void clear_alarm(serial& sender, uint32_t code);
    void log_error(serial& sender, uint32_t code, const char* message, std::string_view details);

    serial_ptr<socket_provider> ip4_provider; // each of the three may be null
    serial_ptr<socket_provider> ip6_provider;
    serial_ref log_provider;
    sip_traces traces;
    uint32_t overload_limit = default_overload_limit; // in bytes of live messages
    bool overloaded = false;                          // the alarm is active

protected:
    ~sip_stack() = default;
};

} // namespace tarv_os
