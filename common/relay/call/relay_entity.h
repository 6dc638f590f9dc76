// One relayed call, with its incoming and its outgoing leg. Its behaviour is in functions: see
// call_setup.h, relay_call_flow.h and the folder service.
#pragma once

#include "common/relay/call/call_progress.h"
#include "common/relay/call/destination_search.h"
#include "common/relay/call/relay_call_ids.h"
#include "common/relay/call/relay_connector.h"
#include "common/voip/fty/fty_diversion.h"

namespace tarv_os {

class relay_media_relay;
class relay_moh_relay;
struct relay_context;

enum class relay_call_type : uint8_t {
    media,
    control,
    presence,
    messaging,
    completion,
    mwi,
    dialog
};

// The caller's request.
struct relay_call_request {
    relay_call_type type = relay_call_type::media;
    int16_t channel = 0;  // 0: it has no media
    party_number dialled; // digits from overlap dialling, before number maps
    ucs2_text calling_name, called_name;
    sig_event_setup setup; // as received; each attempt sends a copy
};

// The state of an attempt to reach one destination.
struct relay_attempt {
    std::optional<sig_event_setup> held_setup; // for ENUM, or for the ports of a media relay
    std::string post_dial;                     // sent as DTMF after the answer
    text enum_suffix;                          // empty: no ENUM lookup
    std::string enum_number;                   // being looked up, such as "+491"
    context_t lookup = 0;
    bool more_digits = false; // arrived during the lookup
    bool preempts = false;    // another call is releasing its channel for this one
    // Runs after a 302 from a SIP destination, until the caller has followed it.
    std::unique_ptr<p_timer> redirect_deadline;
};

// ---- State of the services, written only in their files

struct call_diversion {
    std::optional<fty_event_diverting_leg2> last; // the diversion that led the call here
    party_number rerouted_to;                     // target of a partial rerouting
    bool deflection_sent = false;
};

struct call_transfer {
    enum class step : uint8_t {
        none,
        rerouting,        // this is the new call to the target
        identifying,      // the far side has been asked for an identity
        awaits_held_call, // its user has released it for a transfer
        anonymous_setup,
        joined_at_setup,
        identified, // it has handed out an identity
    };
    step at = step::none;
    call_link<relay_entity> peer;
    call_link<relay_connector> source;      // leg of the transferring party
    call_link<relay_connector> destination; // leg of the transferred party
    uint32_t ect_link_id = 0;
    call_link<relay_connector> ect_leg;     // leg that has requested the explicit transfer
    call_link<relay_connector> proposed_to; // leg that a path replacement moves to another call
    std::unique_ptr<p_timer> join_deadline; // until the parties are joined
};

struct call_completion {
    context_t request = 0; // the completion record that this call belongs to
    bool inbound = false;  // requested by an ISDN caller
    guid inbound_id{};
    call_link<relay_entity> inbound_call; // the call for which this is the recall
    bool is_recall = false;
};

struct call_charge {
    bool is_amount = false;
    uint16_t units = 0;
    std::string amount, currency;
};

// Owned by the call table until neither leg has a call. Deleted after the event handler returns.
class relay_entity final : public retirable {
public:
    MEM_CLASS_DESCRIBED(relay_entity, "relay_entity", describe)

    enum class use : uint8_t { signalling, application };
    relay_entity(relay_context& relay, use kind);

    relay_context& relay;
    const context_t number = next_relay_context(); // of its timer; older calls have lower ones
    const uint16_t id = mem_stamp(this);           // for logs and commands
    const bool appl_busy;

    relay_connector incoming{*this}, outgoing{*this};
    call_progress progress;
    relay_call_request request;
    destination_search routing;
    relay_attempt attempt;

    call_diversion diversion;
    call_transfer transfer;
    call_completion completion;
    call_charge charge;
    bool is_logged = false; // it has passed the filter of the log
    serial_ptr<relay_media_relay> media_relay;
    serial_ptr<relay_moh_relay> moh_relay;
    relay_call_ids ids;
    // Runs for the next digit, for digits after the answer, or until a channel is free. Scripts may
    // name this timer, so every other wait has a timer of its own.
    p_timer timer;

    bool has_media() const { return request.channel; }
    bool interprets() const { return routing.has(map_flag::interpret); }
    const char* type_name() const;
    const std::string& counter() const; // in which the call counts
    void unpause_both();
    std::unique_ptr<p_timer> start_deadline(uint32_t ticks); // calls on_deadline at the end
    void detach(); // drops all references from and to the call, which the call table has removed

    call_link<relay_entity> link() { return link_to(*this); }
    template <class Part>
    call_link<Part> link_to(Part& part) {
        return life_ ? call_link<Part>(life_, part) : call_link<Part>();
    }

private:
    static void describe(const void* entity, packet& into);

    std::shared_ptr<void> life_ = std::make_shared<char>();
};

} // namespace tarv_os
