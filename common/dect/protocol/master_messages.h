// Messages from a master to its radios and standby masters, except for the "users" messages.
#pragma once

#include "common/dect/protocol/radio_messages.h"
#include "common/lib/ip_addr.h"

#include <vector>

namespace tarv_os {

// "ck_ack": answers a radio's request for a cipher key index.
struct cki_answer {
    std::string ipei;
    text index;
    text error; // "no_index", "reused_index", "reject_index"
};

// "master" "reject": these handsets are refused.
struct handset_reject {
    std::vector<std::string> ipeis;
};

// The directory in which radios look up callers' names, as set in the master's options.
struct dect_directory_search {
    text server, user, password, base, name_attributes, number_attributes;
    text cc, ac, ntp, itp, col, subscriber; // dialling conventions for the directory's numbers
};

// "master" "info": settings for a registered radio.
struct radio_info {
    text id; // the master always sends `id` and `region_code`
    text region_code;
    bool mirror = false;
    text pbx_type; // "WEX" or "ZUK"
    uint32_t dev_mm_support = 0;
    std::optional<dect_directory_search> search;
    text conference_unit;
    text recording;                  // the address for recorded calls
    uint32_t registration_delay = 0; // in seconds; 0: no delay
};

// "lu_ack": the answer to a location update.
struct location_answer {
    std::string ipei;
    bool roaming = false;
    uint8_t language = dect_unknown;
    uint8_t char_coding = dect_unknown;
    text product_id;
    text sw_version;
    text oem;
    text error; // "unknown_endpoint" or "one_pending"
};

// Another master at which the radio must register, for one handset, or for all handsets that dial
// that master's id.
struct handset_referral {
    text radio; // radio that sent the request; only set by the mobility master
    text ipei;
    bool ar_request = false;
    bool ck_request = false;
    bool unknown = false; // the mobility master doesn't know the handset
    text name;            // the gatekeeper identifier
    octets key;           // key for registering at that master; at most 32 bytes
    ip_addr addr;
    ip_addr alternate;
    text cki;
    octets cipher_key; // at most 16 bytes
};

struct master_referral {
    text radio; // radio that sent the request; only set by the mobility master
    text id;
    text name;
    octets key;
    ip_addr addr;
    ip_addr alternate;
};

// "master" "response": refers the radio to other masters, at which it must register.
struct referral_message {
    std::vector<handset_referral> handsets;
    std::vector<master_referral> masters;
};

// "idle_dsp_upd": the text that the idle handset must show.
struct idle_display_message {
    std::string ipei;
    std::string shown;
};

// A variable that the radio must store.
struct radio_variable {
    std::string module;
    std::string name;
    std::string value;
    uint16_t flags = 1;
    int32_t index = -1;
};

// "config": configures a new radio for this master. Empty texts are left out of the message.
struct radio_setup {
    ip_addr master;
    std::string name; // the gatekeeper identifier
    std::string password;
    std::string device_name;
    ip_addr alternate_master;
    text radio_id;
    std::string sync_master; // ids of radios to which the new radio synchronises
    std::string alternate_sync_master;
    std::string sync_region;
    std::vector<radio_variable> variables;
};

// "standby": one radio of the list that a standby master or mirror copies.
enum class standby_command : uint8_t { init, update, remove };

struct standby_radio {
    standby_command command{};
    text name; // `init` without a name and value ends the list
    text value;
};

} // namespace tarv_os
