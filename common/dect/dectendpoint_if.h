// What a user database and a radio's copy of it know of one DECT handset, and the bits by which
// they tell of changes.
#pragma once

#include "common/dect/protocol/radio_messages.h"
#include "common/os/memory.h"

namespace tarv_os {

// The bits of its user are added by the database.
namespace handset_change {
enum : uint16_t {
    subscription_added = 0x0001,
    subscription_removed = 0x0002,
    subscription_changed = 0x0004,
    display_set = 0x0008,
    display_changed = 0x0010, // or cleared
    ac_set = 0x0020,
    ac_changed = 0x0040, // or cleared
    assignment = 0x0080, // anonymous or not, and who assigned it
    user_h323 = 0x0100,
    user_number = 0x0200,
    user_password = 0x0400,
    mcid = 0x0800,
    fc = 0x1000,
    master_id = 0x2000, // at a radio: the registration
    cki = 0x4000,
    cipher_key = 0x8000,
};
}

// Only its database changes it; all others get it constant.
struct dectendpoint_if {
    std::string ipei; // 12 digits; empty for a handset that is still to come
    std::string display_name;
    std::string authentication_code;
    octets subscription; // at most 32 bytes; without any it isn't subscribed
    std::string cki;     // four lower-case hexadecimal digits; empty: no early encryption
    octets cipher_key;   // at most 16 bytes
    text fc;             // the state of its features
};

// What a handset tells of itself.
struct handset_features {
    uint8_t language = dect_unknown;
    uint8_t char_coding = dect_unknown;
    text product_id;
    text sw_version;
    text oem;
};

} // namespace tarv_os
