// The state of a leg's call, derived from the messages that have passed the leg.
#pragma once

#include "common/voip/cause.h"

#include <optional>

namespace tarv_os {

class event;
class intercept_chain;
class leg_owner;

// Messages are named as the endpoint sees them: it receives the r_ messages and transmits the x_
// messages. So a phone that rings has seen r_setup and x_alert.
enum class call_message : uint8_t {
    r_setup,
    r_setup_ack,
    r_call_proc,
    r_alert,
    r_conn,
    r_disc,
    r_rel,
    r_info,
    x_setup = 16,
    x_setup_ack,
    x_call_proc,
    x_alert,
    x_conn,
    x_disc,
    x_rel,
    x_info,
};
const char* call_message_name(call_message message); // such as "r-setup"

// The call_message of a signalling event on its way to the endpoint, or from it. None for events
// that don't change the call state.
std::optional<call_message> message_to_endpoint(const event& e);
std::optional<call_message> message_from_endpoint(const event& e);

enum class call_state : uint8_t {
    idle,
    calling,
    incomplete,
    complete,
    alerting,
    connected,
    disconnect_sent, // the PBX has sent a disconnect to the endpoint
    disconnect_received,
    parked,
};

// Flags of the state word. Its low bits are the call_state.
namespace call_flag {
enum : uint16_t {
    to_endpoint = 0x80, // the PBX has called the leg's endpoint
    holding = 0x100,    // the endpoint has put its peer on hold
    hears_music = 0x200,
    waiting = 0x400, // the leg waits for a busy party
};
}

constexpr call_state call_state_in(uint32_t word) {
    return static_cast<call_state>(word & 0x0f);
}

call_state state_after(call_message message);

// The call state of a PBX leg. Each change is reported to the intercepts of the leg.
class leg_state {
public:
    leg_state(intercept_chain& intercepts, leg_owner& owner)
        : intercepts_(intercepts), owner_(owner) {}

    call_state code() const { return code_; }
    const char* name() const; // name of the state in listings, such as "Alerting"
    uint16_t word() const;    // the call_state, with the flag to_endpoint
    uint16_t call_flags() const { return word() | flags_; }

    bool to_endpoint() const { return has_seen(call_message::r_setup); }
    bool has_seen(call_message message) const { return seen_ >> static_cast<int>(message) & 1; }
    bool is(call_state code) const { return code_ == code; }
    bool is_parked() const { return is(call_state::parked); }
    bool is_ringing() const { return to_endpoint() && is(call_state::alerting); }
    bool was_connected() const;
    bool has(uint16_t flag) const { return call_flags() & flag; }

    const cause_ie& cause() const { return cause_; } // the first cause received for the release

    void set_call_state(call_message message); // updates the state after a message has passed
    void update(const event& e, std::optional<call_message> message);
    void report(const char* text = "update", bool repeat = false);
    void note_new_party() { has_new_party_ = true; } // the leg's user hasn't called this party
    void report_new_party();                         // reports the leg's new party after a transfer
    // Whether the leg's user called the current party.
    bool has_called_party() const { return !to_endpoint() && !is_parked() && !has_new_party_; }
    void repeat(); // reports the state again, as the message that would have led to it
    void set_flag(uint16_t flag, bool on);
    void set_parked();
    void set_cause(const cause_ie& cause) { cause_ = cause; }

private:
    call_message message_of_state() const; // the message that leads to this state
    void change_flag(uint16_t flag, bool on) { flags_ = on ? flags_ | flag : flags_ & ~flag; }

    intercept_chain& intercepts_;
    leg_owner& owner_;
    uint32_t seen_ = 0;
    uint16_t flags_ = 0;
    call_state code_ = call_state::idle;
    bool has_new_party_ = false;
    cause_ie cause_;
};

} // namespace tarv_os
