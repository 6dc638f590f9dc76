// A relayed call, with its incoming and its outgoing leg. The functions that work on it are in
// call_setup.h, relay_call_flow.h and the folder `service`.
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
    int16_t channel = 0;  // 0 if the call has no media
    party_number dialled; // all digits from overlap dialling, before number maps
    ucs2_text calling_name, called_name;
    sig_event_setup setup; // the setup as received; each destination gets a copy
};

// The state of an attempt to reach one destination.
struct relay_attempt {
    std::optional<sig_event_setup> held_setup; // waits for ENUM, or for the ports of a media relay
    std::string post_dial;                     // digits to be sent as DTMF after the answer
    text enum_suffix;                          // empty if there is no ENUM lookup
    std::string enum_number;                   // number being looked up, such as "+491"
    context_t lookup = 0;
    bool more_digits = false; // digits have arrived during the lookup
    bool preempts = false;    // another call is releasing its channel for this one
    // Time for the caller to follow a 302 from a SIP destination.
    std::unique_ptr<p_timer> redirect_deadline;
};

// ---- State of the services, written only in their files

struct call_diversion {
    std::optional<fty_event_diverting_leg2> last; // last diversion before the call arrived
    party_number rerouted_to;                     // target of the last partial rerouting
    bool deflection_sent = false;
};

struct call_transfer {
    enum class step : uint8_t { // memory dumps show the values
        none,
        rerouting,        // this new call connects the transferred party to the target
        identifying,      // the gateway of both parties was asked to connect them
        awaits_held_call, // the user has left; the other party waits for the user's held call
        anonymous_setup,  // a transfer without an identity has placed this call
        identified = 6,   // another transfer can name this call by its identity (H.450.2)
    };
    step at = step::none;
    call_link<relay_entity> peer;      // the other call of the transfer
    call_link<relay_connector> source; // leg of the transferring user
    bool is_from_sip = false;          // the user, who may have left, has a SIP phone
    uint32_t ect_link_id = 0;
    call_link<relay_connector> ect_leg; // leg to which ect_link_id was assigned
    // Leg that a path replacement would move to another call.
    call_link<relay_connector> proposed_to;
    std::unique_ptr<p_timer> join_deadline; // time for gateway or user to connect the parties
};

struct call_completion {
    context_t request = 0; // completion record of this call; 0 if none
    bool inbound = false;  // this call carries the request of an ISDN caller
    guid inbound_id{};
    call_link<relay_entity> inbound_call; // the call with the request, if this one is the callback
    bool is_recall = false;
};

struct call_charge {
    bool is_amount = false;
    uint16_t units = 0;
    std::string amount, currency;
};

// The call table owns a relayed call until neither leg has a call. The object is deleted when the
// current event has been handled.
class relay_entity final : public retirable {
public:
    MEM_CLASS_DESCRIBED(relay_entity, "relay_entity", describe)

    enum class use : uint8_t { signalling, application };
    relay_entity(relay_context& relay, use kind);

    relay_context& relay;
    // Context of the call's timers. Older calls have lower numbers.
    const context_t number = next_relay_context();
    const uint16_t id = mem_stamp(this); // shown in logs, and used in commands
    const bool appl_busy;

    relay_connector incoming{*this}, outgoing{*this};
    call_progress progress;
    relay_call_request request;
    destination_search routing;
    relay_attempt attempt;
    call_link<relay_connector> preempted; // the leg last released for this emergency call

    call_diversion diversion;
    call_transfer transfer;
    call_completion completion;
    call_charge charge;
    bool is_logged = false; // the call has matched the log filter once, so all its lines are logged
    serial_ptr<relay_media_relay> media_relay;
    serial_ptr<relay_moh_relay> moh_relay;
    relay_call_ids ids;
    // Runs while digits are collected, between digits sent after the answer, and until another call
    // has released its channel. Scripts may name this timer and check each start, so use
    // start_deadline() for anything else.
    p_timer timer;

    bool has_media() const { return request.channel; }
    bool interprets() const { return routing.has(map_flag::interpret); }
    const char* type_name() const;
    const std::string& counter() const; // name of the counter that counts this call
    void unpause_both();
    std::unique_ptr<p_timer> start_deadline(uint32_t ticks); // a new timer that calls on_deadline()
    void detach(); // ends the legs and all references to the call; only for the call table

    call_link<relay_entity> link() { return link_to(*this); }
    template <class Part>
    call_link<Part> link_to(Part& part) {
        return lifetime_ ? call_link<Part>(lifetime_, part) : call_link<Part>();
    }

private:
    static void describe(const void* entity, packet& into);

    std::shared_ptr<void> lifetime_ = std::make_shared<char>();
};

} // namespace tarv_os
