// Call completion between ISDN, which signals it outside of calls, and VoIP, which has a call for
// it.
#pragma once

#include "common/relay/call/relay_entity.h"

namespace tarv_os {

// An ISDN network's offer to call back, and then the request that a VoIP caller has made of it.
struct relay_cc {
    MEM_CLASS(relay_cc, "relay_cc")
    context_t number = next_relay_context();
    party_number party_a, party_b;
    uint32_t expiry = 0; // uptime
    uint8_t linkage_id = 0, cc_reference = 0;
    bool no_reply = false;
    call_link<relay_entity> call; // that carries the request
    guid id{};
};

// Owns the records, each until its time is up or its call has ended.
class completion_table {
public:
    static constexpr context_t timer_context = 0;
    explicit completion_table(serial& relay) : relay_(relay), timer_(relay, timer_context) {}

    void add_offer(const relay_connector& caller, uint8_t linkage_id);
    relay_cc* claim_offer(const relay_connector& caller); // null for none, like those below
    relay_cc* find(context_t number) const;
    relay_cc* find(const guid& id) const;
    void accepted(relay_cc& request);
    void remove(context_t number);

    // In place of the setup. None when the call carries no request for that port; else whether it
    // went.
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
    uint8_t pending_reference_ = 0; // of the request whose status has been asked for
};

// Tells a caller on ISDN that he may ask for it.
void offer_completion(const relay_connector& to, packet_list& facilities);

} // namespace tarv_os
