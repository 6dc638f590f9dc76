// A handset as a user database describes it to radios and other masters: the element "ep".
#pragma once

#include "common/os/memory.h"

namespace tarv_os {

struct handset_entry {
    std::string ipei; // 12 digits
    std::string display;
    std::string pin;     // the authentication code
    octets subscription; // at most 32 bytes; without any it isn't subscribed
    bool subscribing = false;
    std::string cki;   // the index of its cipher key; empty: no early encryption
    octets cipher_key; // at most 16 bytes
    text e164;         // the number of its user
    text fc;           // the state of its features
    bool anonymous = false;
    uint64_t time_stamp = 0; // of an anonymous subscription, in seconds since 1970
    text master_id;
    text mcid;
    bool user_assigned = false;
    bool hot_desk = false; // its user is a hot-desking one

    friend bool operator==(const handset_entry&, const handset_entry&) = default;
};

} // namespace tarv_os
