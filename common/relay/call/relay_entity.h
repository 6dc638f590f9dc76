// One relayed call: the leg on which it came, and the one on which it goes on. What happens to it
// stands in functions over its legs: call_setup.h, relay_call_flow.h, and the folder service.
#pragma once

#include "common/lib/text_index.h"
#include "common/relay/call/relay_connector.h"
#include "common/relay/routing/routing.h"
#include "common/voip/fty/fty_diversion.h"

namespace tarv_os {

class relay_media_relay;
class relay_moh_relay;
struct relay_context;

enum class relay_call_state : uint8_t {
    idle,
    dialing,
    proceeding,
    alerting,
    connected,
    clearing,
    transfer
};
enum class relay_call_type : uint8_t {
    media,
    control,
    presence,
    messaging,
    completion,
    mwi,
    dialog
};

// How the search for a destination stands.
struct call_routing {
    gk_route_request source;
    ucs2_text calling_name, called_name;
    party_number dialled; // in overlap, before the maps of the interface
    unsigned attempts = 0;
    bool no_retry = false;
    bool sending_complete = false;
    bool enblock = false;
    uint16_t dial_timeout = gk_map::usual_dial_timeout;
    map_flags flags;       // of the map that was chosen
    std::string counter;   // on which the call counts
    std::string post_dial; // is sent as DTMF after the answer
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
    call_link<relay_connector> source;      // the leg of who transfers
    call_link<relay_connector> destination; // that of who is transferred
    call_link<relay_connector> release_on_connect_ack;
    uint32_t ect_link_id = 0;
    call_link<relay_connector> proposed_to; // path replacement
};

struct call_completion {
    context_t request = 0; // the record that this call stands for
    bool inbound = false;  // an ISDN caller has asked
    guid inbound_id{};
    call_link<relay_entity> inbound_call; // of which this one is the recall
    bool is_recall = false;
};

struct enum_attempt {
    text suffix; // none: the destination isn't found by ENUM
    context_t lookup = 0;
    std::string number; // that is being looked up: "+491"
    bool more_digits = false;
};

// What only the records of a call need.
struct call_history {
    uint32_t begun = 0; // uptime
    int64_t alerted = 0, connected = 0, disconnected = 0;
    bool charged_as_amount = false;
    uint16_t charge_units = 0;
    std::string charge_amount, charge_currency;
    party_number rerouted_to;
    bool deflection_sent = false;
    bool matches_filter = false;
};

// The call table owns it until neither leg has a call. It is deleted when the handler has returned.
class relay_entity final : public retirable {
public:
    MEM_CLASS_DESCRIBED(relay_entity, "relay_entity", describe)

    enum class use : uint8_t { signalling, application };
    relay_entity(relay_context& relay, use kind);

    relay_context& relay;
    const context_t number = next_relay_context(); // of its timer; older calls have lower ones
    const uint16_t id = mem_stamp(this);           // for people
    const bool appl_busy;

    relay_connector accept{*this}, call{*this};
    relay_call_state state = relay_call_state::idle;
    relay_call_type type = relay_call_type::media;
    int16_t channel = 0; // 0: it has no media
    cause_ie cause;
    std::weak_ptr<gk_interface> in_if;

    sig_event_setup setup; // as it came; each attempt sends a copy
    std::optional<fty_event_diverting_leg2> diversion;
    std::optional<sig_event_setup> held_setup; // waits for ENUM, or for the ports of a media relay
    call_routing routing;
    call_transfer transfer;
    call_completion completion;
    enum_attempt by_enum;
    call_history history;
    serial_ptr<relay_media_relay> media_relay;
    serial_ptr<relay_moh_relay> moh_relay;

    // The call table finds it by these.
    const guid& conference_id() const { return guid_; }
    uint32_t transfer_id() const { return transfer_id_; }
    uint32_t pr_call_id() const { return pr_call_id_; }
    void set_conference_id(const guid& value);
    void set_transfer_id(uint32_t value);
    void set_pr_call_id(uint32_t value);
    void offer_music(bool to_others); // that are held at its interface

    bool interprets() const { return routing.flags.has(map_flag::interpret); }
    const char* state_name() const;
    const char* type_name() const;
    void unpause_both();
    void release_counter();

    call_link<relay_entity> link() { return link_to(*this); }
    template <class Part>
    call_link<Part> link_to(Part& part) {
        return life_ ? call_link<Part>(life_, part) : call_link<Part>();
    }

private:
    friend class call_table;
    static void describe(const void* entity, packet& into);
    void let_go(); // of all that it holds, and of all who know it

    std::shared_ptr<void> life_ = std::make_shared<char>();
    guid guid_{};
    uint32_t transfer_id_ = 0, pr_call_id_ = 0;
    text_index<relay_entity>::entry by_guid_, by_transfer_id_, by_pr_call_id_, by_music_;

public:
    p_timer timer; // for the next digit, for digits after the answer, or until a channel is free
};

} // namespace tarv_os
