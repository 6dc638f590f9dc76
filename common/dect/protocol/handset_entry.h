// The element "ep": a handset in messages of the user database to radios and other masters.
#pragma once

#include "common/os/memory.h"

namespace tarv_os {

struct handset_entry {
    std::string ipei; // 12 digits
    std::string display;
    std::string pin;     // the authentication code
    octets subscription; // at most 32 bytes; empty: not subscribed
    bool subscribing = false;
    std::string cki;   // index of the cipher key; empty: no early encryption
    octets cipher_key; // at most 16 bytes
    text e164;         // number of the handset's user
    text fc;           // state of the handset's features
    bool anonymous = false;
    uint64_t time_stamp = 0; // time of an anonymous subscription, in seconds since 1970
    text master_id;
    text mcid;
    bool user_assigned = false;
    bool hot_desk = false; // the handset's user is a hot-desk user

    friend bool operator==(const handset_entry&, const handset_entry&) = default;
};

} // namespace tarv_os
