// The legs of a call towards handsets. A call can have many legs while it is offered. The first leg
// that alerts or answers is selected.
#pragma once

#include "common/lib/list.h"
#include "common/os/event.h"
#include "common/voip/sig_event.h"

namespace tarv_os {

class dectmaster_call_if;
class dectmaster_radio_call_if;

// An offer is in up to two lists: the calls offered to its handset, and the calls waiting to be
// paged. These hooks remove the offer from both lists when it is deleted.
struct endpoint_offers_hook : list_element {};
struct paging_queue_hook : list_element {};

// The offer doesn't own its legs.
class leg_offer : public endpoint_offers_hook, public paging_queue_hook {
public:
    explicit leg_offer(dectmaster_call_if& call) : call_(call) {}
    leg_offer(const leg_offer&) = delete;
    ~leg_offer();

    const std::vector<dectmaster_radio_call_if*>& offered() const { return legs_; } // oldest first
    dectmaster_radio_call_if* selected() const { return selected_; } // null if no leg is selected
    bool empty() const { return !selected_ && legs_.empty(); }
    // True if any leg, also the selected one, is at this radio.
    bool has_radio(context_t handle) const;

    void add(dectmaster_radio_call_if& leg);    // removes the leg from its previous call
    void select(dectmaster_radio_call_if& leg); // clears the other legs with "answered elsewhere"
    void remove(dectmaster_radio_call_if& leg);
    dectmaster_radio_call_if* release_selected(); // leaves the call without a selected leg
    // Call these before the call handles the leg's SIG_ALERT or SIG_CONN. If a ringing handset
    // moves to another radio, the call is offered there, too. That radio's leg then replaces the
    // selected one. The answer clears all other legs.
    void handset_rings_at(const dectmaster_radio_call_if& leg);
    void handset_answers_at(const dectmaster_radio_call_if& leg);
    // The call doesn't ring again at the radio to which the handset is moving.
    void handset_refuses_at(const dectmaster_radio_call_if& leg);
    bool is_answered() const { return answered_; } // until the selected leg ends

    // Removes all legs, the selected one last, and sends each of them a copy of `rel`.
    void release_all(const event& rel);

    // A leg that wasn't selected has been released. Causes from the handset itself, such as "busy",
    // also end the offer to the other radios, except in a broadcast.
    enum class leg_kind : uint8_t { paged, broadcast };
    void leg_released(dectmaster_radio_call_if& leg, leg_kind kind, const cause_ie& cause);

    // Sets the paged handset; empty: any handset.
    void page(std::string ipei) { paged_ = std::move(ipei); }
    const std::string& paged() const { return paged_; }
    // Sets the setup and the facilities that each new leg gets. Without a setup, the call isn't
    // offered to more legs.
    void open(sig_event_setup setup, const std::vector<event>& facilities);
    const std::optional<sig_event_setup>& setup() const { return setup_; }
    const std::vector<event>& facilities() const { return facilities_; }
    void withdraw(); // the call gets no more legs

    dectmaster_call_if& call() const { return call_; }

private:
    void clear_others(const dectmaster_radio_call_if* but); // answered elsewhere

    dectmaster_call_if& call_;
    std::vector<dectmaster_radio_call_if*> legs_;
    dectmaster_radio_call_if* selected_ = nullptr;
    bool answered_ = false;
    std::optional<sig_event_setup> setup_;
    std::vector<event> facilities_;
    std::string paged_;
};

} // namespace tarv_os
