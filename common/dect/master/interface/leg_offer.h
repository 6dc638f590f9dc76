// The legs of a call towards handsets: while it is offered there may be many, of which the first to
// alert or answer is selected.
#pragma once

#include "common/lib/list.h"
#include "common/os/event.h"
#include "common/voip/sig_event.h"

namespace tarv_os {

class dectmaster_call_if;
class dectmaster_radio_call_if;

// An offer stands in two lists, and leaves them at its end: that of its handset's endpoint, and
// that of the calls that wait for their turn to be paged.
struct offer_of_handset : list_element {};
struct offer_in_turn : list_element {};

// Owns none of the legs.
class leg_offer : public offer_of_handset, public offer_in_turn {
public:
    explicit leg_offer(dectmaster_call_if& call) : call_(call) {}
    leg_offer(const leg_offer&) = delete;
    ~leg_offer();

    const std::vector<dectmaster_radio_call_if*>& offered() const { return legs_; } // oldest first
    dectmaster_radio_call_if* selected() const { return selected_; }                // null for none
    bool empty() const { return !selected_ && legs_.empty(); }
    bool has_radio(context_t handle) const; // also the selected leg's

    void add(dectmaster_radio_call_if& leg);    // leaves the call that it had
    void select(dectmaster_radio_call_if& leg); // the others are cleared: answered elsewhere
    void remove(dectmaster_radio_call_if& leg);
    dectmaster_radio_call_if* release_selected(); // the call then has none

    // All legs, the selected one last, are out and get a copy.
    void release_all(const event& rel);

    // A leg that was not selected has been released. Some causes, unless it is one of a broadcast,
    // speak for the handset, and end the offer for the others too.
    enum class leg_kind : uint8_t { paged, broadcast };
    void leg_released(dectmaster_radio_call_if& leg, leg_kind kind, const cause_ie& cause);

    void page(std::string ipei) { paged_ = std::move(ipei); } // empty: any handset
    const std::string& paged() const { return paged_; }
    // What each leg starts with; none when the call isn't offered to further ones.
    void open(sig_event_setup setup, const std::vector<event>& facilities);
    const std::optional<sig_event_setup>& setup() const { return setup_; }
    const std::vector<event>& facilities() const { return facilities_; }
    void withdraw(); // from now on it gets no more legs

    dectmaster_call_if& call() const { return call_; }

private:
    void clear_others(const dectmaster_radio_call_if* but); // answered elsewhere

    dectmaster_call_if& call_;
    std::vector<dectmaster_radio_call_if*> legs_;
    dectmaster_radio_call_if* selected_ = nullptr;
    std::optional<sig_event_setup> setup_;
    std::vector<event> facilities_;
    std::string paged_;
};

} // namespace tarv_os
