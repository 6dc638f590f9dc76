// Identification of devices from the same vendor.
#pragma once

#include <cstdint>
#include <string_view>

namespace tarv_os {

// A manufacturer's identity in H.221 form.
struct h221_identity {
    uint8_t country = 0;
    uint8_t extension = 0;
    uint16_t manufacturer = 0;

    friend bool operator==(const h221_identity&, const h221_identity&) = default;
};

inline constexpr h221_identity own_h221_identity{254, 0, 0x270f};
// Older firmware sends the code with its octets swapped.
inline constexpr h221_identity older_h221_identity{254, 0, 0x0f27};

constexpr bool is_same_vendor(const h221_identity& maker) {
    return maker == own_h221_identity || maker == older_h221_identity;
}

// First digits of our devices' MAC addresses, which also serve as serial numbers.
inline constexpr std::string_view own_mac_prefix = "020000";

} // namespace tarv_os
