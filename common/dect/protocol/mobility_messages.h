// The messages between a master and its mobility master, which arbitrates handsets across several
// installations.
#pragma once

#include "common/dect/protocol/master_messages.h"

namespace tarv_os {

// ---- To the mobility master: the element "master".

// "config": settings of the master's system.
struct mobility_options {
    bool pari_active = false;
    bool early_encryption = false;
};

// The master has sent all its handsets.
struct mobility_complete {};

// "info": describes the master's device.
struct mobility_info {
    std::string device_name;
    std::string version;
    packet standbys; // an element that lists the standby masters, or none
};

// "add" and "del": handsets added at the master or removed from it.
enum class mobility_command : uint8_t { add, remove };

struct mobility_handset {
    std::string ipei;
    std::string cki;
    octets cipher_key;
    bool subscribed = false;
    bool anonymous = false;
};

struct mobility_handsets {
    mobility_command command{};
    std::vector<mobility_handset> handsets;
};

// "subscribe", in either direction: begins or, with `complete`, ends the time in which a handset
// may subscribe. A master sends one handset at a time.
struct handset_subscription {
    std::string ipei;
    bool complete = false;
};

struct mobility_subscriptions {
    std::vector<handset_subscription> handsets;
};

// The master's identity, for radios that the mobility master refers to this master.
struct mobility_identity {
    std::string id;
    std::string name; // the gatekeeper identifier
    octets key;
    ip_addr alternate;
    text delete_registrations_of; // name of the standby or mirror that registered here, or none
    ip_addr check_standby;        // else a standby's address, which may be out of date
};

// "request": a radio's request that the master can't answer itself.
struct mobility_handset_request {
    std::string ipei;
    std::string radio;
    bool ar_request = false;
    bool ck_request = false;
};

struct mobility_master_request {
    std::string id;
    std::string radio;
};

struct mobility_cki_request {
    std::string ipei;
    std::string radio;
};

struct mobility_cki_cancel {
    std::string ipei;
    std::string cki;
};

// ---- From the mobility master: the element "mobmaster".

struct mobmaster_cki {
    text radio; // the radio that sent the request
    text ipei;
    text cki;
    text error;
};

// "response": answers to requests of radios.
struct mobmaster_response {
    std::vector<handset_referral> handsets;
    std::vector<master_referral> masters;
    std::vector<mobmaster_cki> indexes;
};

// "registration": result of the master's registration.
struct mobmaster_registration {
    bool accepted = false;
    text error;
};

// "delete": the master must delete these handsets, which are at another master now.
struct mobmaster_delete {
    std::vector<std::string> ipeis;
};

// "subscribe": the time in which a handset may subscribe begins or ends.
struct mobmaster_subscriptions {
    std::vector<handset_subscription> handsets;
};

// "delete-standby-ip": standby addresses that the master must forget.
struct mobmaster_delete_standby {
    std::vector<ip_addr> addresses;
};

} // namespace tarv_os
