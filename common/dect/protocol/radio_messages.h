// Messages from a radio to its master, except for the "users" messages.
#pragma once

#include "common/lib/packet.h"

#include <optional>

namespace tarv_os {

constexpr uint8_t dect_unknown = 255; // language or character coding that wasn't reported

// "radio" "request": asks for a handset, for the master with an id, or for the start configuration.
struct radio_request {
    text ipei; // if ck_request is set, the handset's cipher key index (CKI) instead
    bool ar_request = false;
    bool ck_request = false;
    text id;
    bool startup_config = false;
};

struct radio_sync {
    bool master = false; // other radios synchronise to this one
    text primary;        // ids of the radios to which this radio synchronises
    text alternate;
    std::optional<int32_t> state; // 0 lost, 1 primary, 2 alternate
};

struct radio_counters {
    uint32_t calls_in = 0;
    uint32_t calls_out = 0;
    uint32_t handovers = 0;
    uint32_t failed_handovers = 0;

    friend bool operator==(const radio_counters&, const radio_counters&) = default;
};

// "radio": the state of a radio, or of a standby master. Missing values haven't changed.
struct radio_status {
    text info;
    text dect_version;
    text ldap; // state of the sender's directory
    bool busy = false;
    std::optional<radio_sync> sync;
    text region_code;
    std::optional<radio_counters> stats;
    text standby_region_code; // region code of a standby master, which encodes it differently
};

// "lu", "lr" and "lp": the steps in which a radio reports a handset's location.
enum class location_step : uint8_t { update, registration, complete };

struct handset_location {
    location_step step{};
    std::string ipei;
    uint8_t language = dect_unknown;
    uint8_t char_coding = dect_unknown; // 0, the default coding, isn't sent
    text product_id;
    text sw_version;
    text oem;
};

// "lc": the radio releases the handset, or must do so.
struct location_cancel {
    std::string ipei;
    text error; // from the master: "unknown" or "duplicate"
};

// "lc_cfm": confirms "lc".
struct location_cancel_confirm {
    std::string ipei;
    text error; // "unknown-endpoint"
};

// "add_ack": the radio has added a handset. The master passes it on to all other radios.
struct handset_added_ack {
    std::string ipei;
    std::string display;
};

// "mwi": the handset has shown a message-waiting state.
struct mwi_shown {
    std::string ipei;
    uint32_t ack = 0;
};

// "airsync", in either direction: the whole message is passed on, because only the air side
// understands it.
struct airsync_message {
    packet whole;
};

// "ck": the radio wants a cipher key index for a handset.
struct cki_request {
    std::string ipei;
    bool test_request = false;
};

// "cc": a reserved index is no longer needed.
struct cki_cancel {
    std::string ipei;
    std::string cki;
};

// "radio-bc": the number of broadcast registrations at a radio, at the radios that have registered
// there, and so on.
struct broadcast_count {
    uint32_t registrations = 0;
};

} // namespace tarv_os
