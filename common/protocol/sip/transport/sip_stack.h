// A running SIP stack, as its transports and transactions see it.
#pragma once

#include "common/os/serial_ptr.h"
#include "common/protocol/inet/socket.h"
#include "common/protocol/sip/transport/sip_protocol.h"

namespace tarv_os {

class sip_transport;

struct sip_traces {
    bool message = false; // text and memory use of messages
    bool event = false;   // events sent by objects of the stack (serial::trace)
    bool debug = false;   // debug messages of all objects
    bool t38 = false;
    bool ice = false;
    bool dtls = false;
    bool log = false; // lines for the log provider
};

// Module options that transports need. Each member has the name of its option.
struct sip_transport_settings {
    bool microsoft_stuff = false;      // no client certificate on outgoing TLS connections
    bool share_local_port = false;     // outgoing connections use the SIP port as source port
    bool no_certificate_check = false; // accept servers whose certificate has another name
    bool tls_unchecked = false;        // accept certificates from unknown authorities
    bool answer_all_options = false;   // answer OPTIONS requests without an owner
    uint32_t product_id_format = 0;    // 1: no default User-Agent
};

// Owns its transports and outlives them.
class sip_stack {
public:
    static constexpr uint32_t default_overload_limit = 0x80000;

    // Parent of all transports and transactions.
    virtual serial& stack_serial() = 0;
    virtual const char* stack_name() const = 0; // name of the module instance

    virtual const sip_transport_settings& transport_settings() const = 0;
    // Name of our certificate, for transports without a certificate of their own.
    virtual text default_tls_name() const = 0;
    // SRV target that was found for the host name; empty if there is none.
    virtual std::string host_alias(std::string_view name) const = 0;
    // Asks the IP stack; scripts see this question.
    virtual bool is_local_addr(const ip_addr& addr) = 0;

    // Called when a transport begins to close. The stack must not return it to its users any more.
    virtual void retire_transport(sip_transport& closing) = 0;
    // Called when all sockets of a retired transport are closed. Destroys the transport
    // immediately.
    virtual void delete_transport(sip_transport& closed) = 0;

    // Sends an alarm to the log provider, if there is one, in the name of the sender. The details
    // are XML for "fault_sip.xsl".
    void raise_alarm(serial& sender, uint32_t code, const char* message, std::string_view details);
    void clear_alarm(serial& sender, uint32_t code);
    void log_error(serial& sender, uint32_t code, const char* message, std::string_view details);

    serial_ptr<socket_provider> ip4_provider; // null if missing, like ip6_provider and log_provider
    serial_ptr<socket_provider> ip6_provider;
    serial_ref log_provider;
    sip_traces traces;
    // Limit for the memory of all messages, in bytes.
    uint32_t overload_limit = default_overload_limit;
    bool overloaded = false; // the alarm is active

protected:
    ~sip_stack() = default;
};

} // namespace tarv_os
