// What a call keeps from one message to the next.
#pragma once

#include "common/protocol/h323/h225/q931.h"

namespace tarv_os {

// A cause that the call itself has found: "public network serving the remote user".
inline cause_ie own_cause(uint8_t value) {
    return {0x84, static_cast<uint8_t>(value | 0x80)};
}

struct call_data {
    static element<15> default_bearer(bool voice);

    void take_setup(const sig_event_setup& setup);
    void take_digits(sig_event_info& info); // out of the event, so that they count once
    void add_called_digits(const party_number& digits);
    bool has_digits() const { return called.digit_count() || !keypad.empty() || !signal.empty(); }
    void set_cause(uint8_t value); // unless there is one

    call_identifier call_id{};
    call_identifier conference_id{};
    bool voice = false;       // it has media
    bool own_peer = false;    // the peer is of the own make
    uint8_t peer_version = 4; // of H.225.0
    h235_credentials credentials;
    context_t endpoint = 0; // the reference of the one that is registered here

    party_number calling;
    party_number called; // of an outgoing call: the digits that have not gone out yet
    ucs2_text calling_name;
    ucs2_text called_name;
    octets keypad;
    element<1> signal;
    bool digits_added = false; // since the last admission request

    std::optional<q931_reference> qsig_reference; // as the peer's first tunnelled message had it
    sig_event_rel release;                        // what the call logic will hear
};

// What the messages take of an event of the call logic, whichever that is.
struct call_contents {
    static call_contents of(const event& e);

    std::optional<q931_type> qsig; // the message that mirrors the event in a tunnel
    cause_ie cause;
    packet_list facilities;
    packet_list notify;
    packet progress;
    bool in_band_info = false;
    octets display;
    element<1> signal;
    element<1> extra_ie;
    octets user_user;
    text url;
    std::optional<call_identifier> conference_id;
    call_media media;
};

constexpr int32_t q931_facility_key = 0; // the sort key of packets that hold a Facility element

// The progress indicators that say so: not end-to-end ISDN, or in-band information.
bool tells_in_band_info(const packet& progress);

} // namespace tarv_os
