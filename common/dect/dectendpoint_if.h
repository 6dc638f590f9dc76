// One DECT handset, as the user database and the radios know it, and the bits that report its
// changes.
#pragma once

#include "common/dect/protocol/radio_messages.h"
#include "common/os/memory.h"

namespace tarv_os {

// Changes of a handset as bits. Only the user database sets the bits for changes of the handset's
// user.
namespace handset_change {
enum : uint16_t {
    subscription_added = 0x0001,
    subscription_removed = 0x0002,
    subscription_changed = 0x0004,
    display_set = 0x0008,
    display_changed = 0x0010, // display text changed or cleared
    ac_set = 0x0020,
    ac_changed = 0x0040, // authentication code changed or cleared
    // The handset has got or lost its user, or its property "user_assigned" has changed.
    assignment = 0x0080,
    user_h323 = 0x0100,
    user_number = 0x0200,
    user_password = 0x0400,
    mcid = 0x0800,
    fc = 0x1000,
    master_id = 0x2000, // at a radio: another registration serves the handset
    cki = 0x4000,
    cipher_key = 0x8000,
};
// The bit for a subscription that has changed.
inline uint16_t of_subscription(const octets& before, const octets& now) {
    return before.empty() ? subscription_added
           : now.empty()  ? subscription_removed
                          : subscription_changed;
}
} // namespace handset_change

// Only the owning database changes it; all others see it as const.
struct dectendpoint_if {
    std::string ipei; // 12 digits; empty until a handset has subscribed for the user
    std::string display_name;
    std::string authentication_code;
    octets subscription; // at most 32 bytes; empty: not subscribed
    std::string cki;     // four lower-case hexadecimal digits; empty: no early encryption
    octets cipher_key;   // at most 16 bytes
    text fc;             // state of the handset's features
};

// Properties that the handset reports.
struct handset_features {
    uint8_t language = dect_unknown;
    uint8_t char_coding = dect_unknown;
    text product_id;
    text sw_version;
    text oem;
};

} // namespace tarv_os
