// Call completion between ISDN, which signals it outside calls, and VoIP, which uses a call for it.
#pragma once

#include "common/relay/call/relay_entity.h"

namespace tarv_os {

// An offer of call completion by an ISDN network, and then the request of the VoIP caller who
// accepts it.
struct relay_cc {
    MEM_CLASS(relay_cc, "relay_cc")
    context_t number = next_relay_context();
    party_number party_a, party_b;
    uint32_t expiry = 0; // uptime
    uint8_t linkage_id = 0, cc_reference = 0;
    bool no_reply = false;
    call_link<relay_entity> call; // the call that carries the request
    guid id{};
};

// Owns the records until they expire or their call ends.
class completion_table {
public:
    static constexpr context_t timer_context = 0;
    explicit completion_table(serial& relay) : relay_(relay), timer_(relay, timer_context) {}

    void add_offer(const relay_connector& caller, uint8_t linkage_id);
    relay_cc* claim_offer(const relay_connector& caller); // null if none, like those below
    relay_cc* find(context_t number) const;
    relay_cc* find(const guid& id) const;
    void accepted(relay_cc& request);
    void remove(context_t number);

    // Sends a completion request instead of the SETUP. None if the call has no request for that
    // port; else whether it was sent.
    std::optional<bool> send_request(relay_entity& call, gk_interface& port, uint32_t options,
                                     sig_event_setup& setup);
    void withdraw(const relay_connector& port_leg);

    void on_cei_facility(relay_context& relay, const gk_interface& port, const packet& facility);
    void on_timer();

private:
    class port_service;

    serial& relay_;
    std::list<std::unique_ptr<relay_cc>> records_; // the newest first
    p_timer timer_;
    uint8_t pending_reference_ = 0; // of the request whose status was queried
};

// Adds the offer of completion for a caller on ISDN.
void offer_completion(const relay_connector& to, packet_list& facilities);

} // namespace tarv_os
