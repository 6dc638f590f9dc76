// The messages between the user databases of master, radio, standby and mirror: the element
// "users".
#pragma once

#include "common/dect/protocol/handset_entry.h"
#include "common/lib/packet.h"

#include <variant>

namespace tarv_os {

// A radio reports that a handset has subscribed at that radio, or is now served by it.
struct users_subscription {
    std::string ipei;
    bool login = false;
    octets subscription; // at most 32 bytes
    std::string cki;
    octets cipher_key; // at most 16 bytes

    friend bool operator==(const users_subscription&, const users_subscription&) = default;
};

// A radio requests all handsets, the settings of the system, or both.
struct users_request {
    bool all = false;
    bool sys_config = false;

    friend bool operator==(const users_request&, const users_request&) = default;
};

enum class users_command : uint8_t {
    add_anon, // anonymous handsets, between masters or from a radio
    del_anon,
    del_all_anon,
    response,  // the answer to a radio's request for one handset
    overwrite, // a part of the full list
    add,
    update,
    remove,
};

struct users_handsets {
    users_command command{};
    bool first = false; // this is the first part of a full list
    bool last = false;
    std::vector<handset_entry> handsets;

    friend bool operator==(const users_handsets&, const users_handsets&) = default;
};

// The settings of the system: the element "dect", which system_settings reads and writes.
struct users_sys_config {
    packet dect;
};

// A text for the debug output.
struct users_text {
    std::string message;

    friend bool operator==(const users_text&, const users_text&) = default;
};

using users_message =
    std::variant<users_subscription, users_request, users_handsets, users_sys_config, users_text>;

} // namespace tarv_os
