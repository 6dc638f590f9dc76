// Decides whether a radio or a standby master may register, with the reason for a refusal.
#pragma once

#include "common/dect/dect_registration.h"
#include "common/dect/master/context/master_options.h"

namespace tarv_os {

// The first alias of a request: "RADIO:name:id:device-type" or "MASTER-STANDBY:name".
struct radio_alias {
    enum class role : uint8_t { none, radio, standby, unknown };

    role who = role::none;
    std::string name;
    std::optional<std::string> id; // only from dynamic radios
    uint32_t device_type = 0;

    static radio_alias read(const packet& aliases);
    bool brings_id() const { return id && !id->empty(); }
};

enum class emergency_line : uint8_t { missing, down, up };

struct admission_case {
    // ---- The request
    radio_alias::role who = radio_alias::role::radio;
    bool authenticated = true;
    bool own_device = false; // the request comes from the master's own device
    bool brings_id = false;
    uint32_t device_type = 0;

    // ---- The radio's record
    bool known = false;
    bool registered = false;

    // ---- The master
    master_mode mode = master_mode::active;
    bool acting = true;
    bool nopwd = false;
    bool loaded = true; // the directory has been read
    bool verify_pbx = false;
    emergency_line emergency = emergency_line::missing;
    bool list_is_full = false;
    bool member = false;
    bool pari_active = false;
    uint32_t own_device_type = 0;
    pbx_type pbx = pbx_type::zuk;
};

dect_reason refusal_of(const admission_case& request); // none: the device may register

} // namespace tarv_os
