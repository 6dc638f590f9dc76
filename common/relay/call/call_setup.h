// Call setup: from the call offered on one interface to the SETUP on another.
#pragma once

#include "common/relay/call/relay_context.h"

namespace tarv_os {

// ---- call_setup.cpp: the incoming leg

void accept_setup(relay_context& relay, gk_interface& from, serial* listener,
                  sig_event_setup& setup);
// An ISDN request for call completion, which arrives without a call.
void accept_register(relay_context& relay, gk_interface& from, serial* listener,
                     sig_event_register& request);
void route_setup(relay_entity& call, gk_interface& from, sig_event_setup setup);
void dummy_call(relay_context& relay, gk_interface& registered); // identifies us to the gatekeeper

void on_info(relay_connector& from, sig_event_info& info);
void on_call_timer(relay_entity& call);
void on_deadline(relay_entity& call, const p_timer& timer); // of relay_entity::wait
void play_signal(relay_connector& leg, uint8_t signal); // of Q.931; an unknown one stops the tone

// ---- call_routing.cpp: the outgoing leg

// Routes the call: first, after each further digit, and at each retry. True also if more digits are
// needed; false leaves the reason in the call's cause.
bool route_call(relay_entity& call);
void route_again(relay_entity& call);  // route_call(); if that fails, the caller gets a busy tone
void await_digits(relay_entity& call); // then: starts the timer if the map collects digits
void refuse_unrouted(relay_entity& call);
void reset_for_retry(relay_entity& call, retry_at where = retry_at::next_destination);

bool make_call(relay_entity& call, gk_interface& to, uint32_t options, sig_event_setup& setup);
void send_held_setup(relay_entity& call); // unless a media relay still waits for its ports
void send_next_post_dial_digit(relay_entity& call); // if any is left

// Applies the number maps of the leg's interface. Returns the number unchanged if that is gone.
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
