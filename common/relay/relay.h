// The module "relay": the call routing of a gateway. It routes each call from one interface to
// another.
//
//     relay NAME 0 VOIP-PROVIDER 0 LOG CDR1 CDR2 DNS RTP-CHANNELS [/OPTION ...]
//
// The map of this subsystem:
//     config/         the options, and the lines of interfaces: settings, reader and writer
//     interface/      running interfaces, and the endpoints registered at them
//     routing/        maps, routes and their evaluation
//     call/           a call with its two legs, from its setup to its records
//     service/        facilities: diversion, transfer, completion; ENUM
//     media/          media and music on hold that pass through the device
//     admin/          forms, XML, status and SNMP
#pragma once

#include "common/os/modular.h"
#include "common/relay/admin/relay_mib.h"
#include "common/relay/call/relay_context.h"
#include "common/relay/gk.h"

namespace tarv_os {

class relayfty;

// Owns all tables and calls, and passes events to them.
class relay final : public modular, config_context, interface_user {
public:
    MEM_CLASS(relay, "relay")

    explicit relay(arguments args) : modular(args[0], "RELAY") {}
    ~relay() override;

    bool configure(bool is_new, arguments args) override;
    bool cmd(arguments args) override; // handles a configuration line
    uint8_t query(uint8_t value) override;
    void add_provider(voip_provider* provider) { gatekeeper_->interfaces.add_provider(provider); }

private:
    // ---- relay.cpp
    void start(arguments args);
    void module_event(serial* sender, event& e) override;
    void on_listener_event(gk_interface& interface, serial* listener, event& e);
    void serial_timeout(context_t timer) override;
    void serial_timeoutx(p_timer& timer, context_t call) override;
    void serial_close(const serial_event_close& e) override { calls_.remove_helper(e.closing); }

    serial& call_serial() override { return *this; }
    std::unique_ptr<dtmffty_ep> new_fty_endpoint(const gk_interface& of) override;
    void dummy_call(gk_interface& registered) override;

    // ---- admin/relay_commands.cpp
    packet xml_cmd(serial& requester, arguments words, const char* path,
                   const ip_addr& client) override;
    std::optional<std::string> text_command(arguments words);
    packet listing(arguments words) const;
    std::string clear_call(arguments words);
    packet xml_info(arguments words) override;
    void form_option_unknown(arguments group, config_lines& lines) override;

    relay_options options_{this};
    // The relay's start line, from which the feature codes read their options later.
    std::vector<std::string> start_line_;
    serial_ptr<relayfty> features_;
    std::unique_ptr<gk> gatekeeper_;
    std::optional<relay_mib> mib_;
    call_table calls_;
    call_records records_{*this, options_, calls_};
    completion_table completions_{*this};
    std::optional<relay_context> context_;
};

} // namespace tarv_os
