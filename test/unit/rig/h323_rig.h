// Two devices with an H.323 module each on a network in memory, in running time. The test plays the
// call layer of both.
//
//     h323_rig rig;
//     app_line& from = rig.a.add_line({.addr = rig.b.addr});
//     app_line& to = rig.b.add_line({.port = 1720});
//     app_call& caller = from.dial({.cdpn = party_number::from_text("12"), .media = offer});
//     app_call& callee = to.accept();
//     callee.send(sig_event_conn{.media = answer});
//     EXPECT_EQ(rig.wire(), "SETUP CONNECT");
//
// Each call returns after everything it caused has been handled.
#pragma once

#include "common/os/vars.h"
#include "common/protocol/h323/h225/q931.h"
#include "common/protocol/h323/h225/ras_message.h"
#include "common/voip/ras_event.h"
#include "common/voip/voip_options.h"
#include "test/unit/rig/memory/memory_network.h"
#include "test/unit/rig/stack_rig.h"

#include <list>

namespace tarv_os {

packet h323_aliases(const char* name, std::string_view number = {}); // an alias list

// How an H.323 phone negotiates its media.
struct h323_phone_kind {
    const char* name;
    uint32_t call_options;
};
constexpr h323_phone_kind h323_phone_kinds[] = {
    {"extended fast connect", call_option::faststart | call_option::h245_tunneling},
    {"fast start and a tunnel",
     call_option::faststart | call_option::h245_tunneling | call_option::no_efc},
    {"fast start", call_option::faststart},
    {"a tunnel", call_option::h245_tunneling},
    {"H.245 on a connection", 0}};

enum class with_channel : bool { no, yes };

// The call layer's side of one signaling of any protocol stack, with a listening call.
class app_line : public event_recorder<> {
public:
    app_line(voip_provider& provider, signaling_config config);
    signaling& sig() const { return *static_cast<signaling*>(partner.get()); }

    void listen(); // starts the signaling
    app_call& new_call(with_channel channel);
    app_call& dial(sig_event_setup setup, with_channel channel = with_channel::yes);
    app_call& accept(with_channel channel = with_channel::yes); // takes the oldest offered call
    const sig_event_setup& offer() const { return listener.last<sig_event_setup>(); }
    void close(); // also closes its calls, as the call layer must

    uint32_t call_options = call_option::faststart | call_option::h245_tunneling;
    app_call listener;
    std::list<app_call> calls;

private:
    voip_provider& provider_;
};

// The user of a gatekeeper. If it has a line for its endpoints, it confirms each request
// immediately.
class h323_registrar : public event_recorder<> {
public:
    h323_registrar(voip_provider& provider, const char* id, const char* second_id = nullptr);

    app_line* line = nullptr;
    octets password;
    context_t last_reference = 0;

private:
    void serial_event(serial*, event& e) override;
};

// A host with the socket providers "NAME_TCP" and "NAME_TLS", a log, and the module "NAME".
class h323_device {
public:
    h323_device(memory_network& net, const std::string& name, const ip_addr& addr,
                const std::string& options = {});
    ~h323_device() { stop(); }
    void start(); // starts the module again; tests must look the module up again
    void stop();

    voip_provider& provider() const { return provider_in(*module_); }
    app_line& create_line(signaling_config config); // creates a line without starting it
    app_line& add_line(signaling_config config);    // creates a line that listens for calls
    // Adds a gatekeeper with a line for its endpoints.
    h323_registrar& add_gatekeeper(const char* id = "gk");
    std::string logged(); // returns the log lines since the last call

    const ip_addr addr;
    memory_host& tcp;
    memory_host& tls;
    std::list<app_line> lines;
    std::list<h323_registrar> registrars;

private:
    const std::string name_, options_;
    std::unique_ptr<recording_module<event_recorder<>>> log_;
    std::unique_ptr<module_entity> module_;
};

class h323_rig {
public:
    // The device `a` has the address 192.0.2.1, and `b` 192.0.2.2. Both get the options in their
    // start lines. If the test has started a command service named "CMD", both use it.
    explicit h323_rig(const std::string& options = {});
    ~h323_rig() { the_vars = vars_before_; }

    // Returns the messages since the last call, including lost ones: "ARQ ACF SETUP". RAS messages
    // on a TCP connection are in brackets. Messages on separate H.245 connections are left out.
    std::string wire();
    template <class Body>
    const Body& last_ras() const {
        for (auto at = ras_seen.rbegin(); at != ras_seen.rend(); ++at)
            if (const Body* found = std::get_if<Body>(&at->body))
                return *found;
        fail("no such RAS message came");
    }
    const q931_message& last(q931_type type) const;
    user_user last_element(q931_type type) const;

    // Returns the configuration with which a phone registers at the PBX in the device `b`.
    signaling_config account(voip_provider& stack, const char* name, const char* password) const;

    void close_all(); // closes all lines and gatekeepers
    // Returns the memory classes of calls, connections and the like that still have objects.
    static std::string alive();

    stack_kernel kernel;
    running_time time;
    memory_network net;
    h323_device a;
    h323_device b;

    // Called with each RAS datagram, which it may change. If it returns true, the datagram is lost.
    std::function<bool(const ras_message&, memory_datagram&)> loses;
    std::vector<ras_message> ras_seen;
    std::vector<q931_message> q931_seen;

private:
    void note(std::string_view name);
    std::optional<ras_message> note_ras(const packet& octets, const char* form);
    void note_stream(packet frame);

    std::string wire_;
    vars_api* const vars_before_ = the_vars;
};

} // namespace tarv_os
