// Call setup: from the call offered on one interface to the SETUP on another.
#pragma once

#include "common/relay/call/relay_context.h"

namespace tarv_os {

// ---- call_setup.cpp: the incoming leg

void accept_setup(relay_context& relay, gk_interface& from, serial* listener,
                  sig_event_setup& setup);
// Accepts a request for call completion from ISDN, which arrives outside calls.
void accept_register(relay_context& relay, gk_interface& from, serial* listener,
                     sig_event_register& request);
void route_setup(relay_entity& call, gk_interface& from, sig_event_setup setup);
// Places a call that only identifies us to the gatekeeper.
void dummy_call(relay_context& relay, gk_interface& registered);

void on_info(relay_connector& from, sig_event_info& info);
void on_call_timer(relay_entity& call);
void on_deadline(relay_entity& call, const p_timer& timer); // see relay_entity::start_deadline
// Plays the tone for a signal value of Q.931. An unknown value stops the tone.
void play_signal(relay_connector& leg, uint8_t signal);

// ---- call_routing.cpp: the outgoing leg

// Looks for a route and places the outgoing call: for the first time, after each further digit, and
// at each retry. Returns true also if more digits are needed. If it returns false, call.routing has
// the cause.
bool route_call(relay_entity& call);
void route_again(relay_entity& call); // like route_call(); on failure, the caller gets a busy tone
// Restarts the timer for digits, if the map collects them and no call has been placed yet.
void await_digits(relay_entity& call);
void refuse_unrouted(relay_entity& call);
void reset_for_retry(relay_entity& call, retry_at where = retry_at::next_destination);

bool make_call(relay_entity& call, gk_interface& to, uint32_t options, sig_event_setup& setup);
void send_held_setup(relay_entity& call); // does nothing while a media relay waits for its ports
void send_next_post_dial_digit(relay_entity& call); // does nothing if none is left

// Applies the number maps of the leg's interface. If the interface was removed, returns the number
// unchanged.
enum class number_role : uint8_t { calling, called };
party_number map_at(const relay_connector& leg, map_direction way, number_role role,
                    const party_number& number);
party_number map_across(const relay_connector& from, number_role role, const party_number& number);

struct call_numbers {
    party_number calling, called, diverting;
};
call_numbers map_numbers(relay_entity& call, const gk_interface& at, map_direction way,
                         const call_numbers& numbers);

} // namespace tarv_os
