// Call completion between ISDN and VoIP. ISDN signals it outside calls, VoIP in a call of its own.
#pragma once

#include "common/relay/call/relay_entity.h"

namespace tarv_os {

// A record of call completion. It is created when an ISDN network offers call completion. If a VoIP
// caller accepts the offer, the record becomes that caller's request.
struct relay_cc {
    MEM_CLASS(relay_cc, "relay_cc")
    context_t number = next_relay_context();
    party_number called, calling; // from the leg of the caller
    uint32_t expiry = 0;          // in seconds of uptime
    uint8_t linkage_id = 0, cc_reference = 0;
    bool no_reply = false;
    call_link<relay_entity> call; // the call that carries the request
    guid id{};
};

// Owns the completion records until they expire or their call ends.
class completion_table {
public:
    static constexpr context_t timer_context = 0;
    explicit completion_table(serial& relay) : relay_(relay), timer_(relay, timer_context) {}

    void add_offer(const relay_connector& caller, uint8_t linkage_id);
    relay_cc* claim_offer(const relay_connector& caller); // null if there is none
    relay_cc* find(context_t number) const;               // null if there is none
    relay_cc* find(const guid& id) const;                 // null if there is none
    void accepted(relay_cc& request);
    void remove(context_t number);

    // If the call carries a completion request for that port, sends the request instead of the
    // SETUP, and returns whether that was possible. Otherwise returns none.
    std::optional<bool> send_request(relay_entity& call, gk_interface& port, uint32_t options,
                                     sig_event_setup& setup);
    void deactivate(const relay_connector& port_leg);

    void on_cei_facility(relay_context& relay, const gk_interface& port, const packet& facility);
    void on_timer();

private:
    class port_service;

    serial& relay_;
    std::list<std::unique_ptr<relay_cc>> records_; // newest first
    p_timer timer_;
    uint8_t pending_reference_ = 0; // the request whose status was queried last; 0 if none
};

// Adds an offer of call completion to the facilities for a caller. Does nothing unless the caller
// uses ISDN and the call translates facilities.
void offer_completion(const relay_connector& caller, packet_list& facilities);

} // namespace tarv_os
