// The kinds of values in a phone's configuration, besides plain numbers, texts and addresses.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace tarv_os {

struct phone_switch {
    bool on = false;
    bool set_off = false; // explicitly off: always written, so that it overrides a template

    friend bool operator==(const phone_switch&, const phone_switch&) = default;
};

struct phone_digits {
    static constexpr size_t max_length = 253; // maximum length of a party number
    std::string digits;

    friend bool operator==(const phone_digits&, const phone_digits&) = default;
};

struct phone_password {
    std::string secret;

    friend bool operator==(const phone_password&, const phone_password&) = default;
};

enum class phone_lamp : uint8_t { off, on, blink, flicker };

enum class phone_protocol : uint8_t { h323, th323, sh323, sip, tsip, sips };

struct phone_user_config;

// Selects values to write besides those that differ from their defaults.
struct phone_write_options {
    bool passwords = false;   // write passwords in clear text, not masked
    bool all_entries = false; // all entries of sig, ring and div, including empty ones
    bool all_values = false;
    const phone_user_config* inherited = nullptr; // the defaults, except for keys and the location
};

} // namespace tarv_os
