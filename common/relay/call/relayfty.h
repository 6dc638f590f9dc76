// Feature codes of a relay, for phones at a port whose registration has the option "/reg.fty". For
// the codes, the leg at the registration is the network side, and the leg at the port is the user
// side.
#pragma once

#include "common/os/modular.h"
#include "common/relay/call/relay_connector.h"

namespace tarv_os {

struct relay_context;

// The sub-object "relayfty FTY": the table of codes.
class relayfty final : public modular_entity, public dtmffty_cfg, public serial {
public:
    MEM_CLASS(relayfty, "relayfty")

    relayfty(modular& owner, arguments args)
        : modular_entity(owner, args), serial(owner, "RELAYFTY", 0) {}
    bool cmd(bool is_new, arguments args) override;
    serial& owner() override { return *this; }

    std::unique_ptr<dtmffty_ep> create_endpoint(relay_context& relay, const gk_interface& of);
};

// The hook of a leg: events to and from the leg's call pass through it. Ends with the relayed call.
class relayfty_call final : public dtmffty_call {
public:
    MEM_CLASS(relayfty_call, "relayfty_call")

    relayfty_call(dtmffty_ep& endpoint, relay_connector& leg);
    void hook_into(relay_connector& leg) { leg_ = leg.link(); }
    void leg_released(event release); // call it before the relay handles the release

private:
    void network_setup(sig_event_setup& setup, const std::vector<event>& request) override;
    void user_setup(sig_event_setup setup, const std::vector<event>&) override;
    void send_network(event e) override;
    void send_user(event e) override;
    std::vector<event> decode_network_facility(const packet_list& packets) override;
    packet_list encode_network_facility(const std::vector<event>& facilities) override;
    std::vector<event> decode_user_facility(const packet_list&) override { return {}; }
    packet_list encode_user_facility(const std::vector<event>&) override { return {}; }
    void join(dtmffty_call& other) override;
    void swap_sides() override;
    void ended() override;
    cause_ie interception(const party_number&, const std::optional<std::string>&) override {
        return cause_ie::of(cause_facility_not_implemented);
    }

    gk_interface* interface() const; // null if it was removed
    void move_to(relay_connector& leg);

    call_link<relay_connector> leg_;
    bool leg_is_releasing_ = false;
};

relayfty_call& hook_features(dtmffty_ep& endpoint, relay_connector& leg);

} // namespace tarv_os
