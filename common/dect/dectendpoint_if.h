// The record of one DECT handset, as master and radio see it. There are two kinds: dectendpoint in
// the database of the PBX's directory, and dectlocalendpoint in a radio's copy of that.
#pragma once

#include "common/dect/protocol/handset_entry.h"
#include "common/dect/protocol/radio_messages.h"
#include "common/lib/ip_addr.h"
#include "common/os/event.h"

namespace tarv_os {

class dectuser_if;

// What has changed in a handset, as dectusers_monitor::handset_changed tells it. The bits of its
// user are added by the database.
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

// Owned by its database, and found there again by its IPEI: keep that, not the record.
class dectendpoint_if {
public:
    dectendpoint_if() = default;
    dectendpoint_if(const dectendpoint_if&) = delete;
    virtual ~dectendpoint_if() = default;

    // What both kinds have. Only the database changes it, but for the address.
    std::string ipei; // 12 digits; empty for a handset that is still to come
    std::string display_name;
    std::string authentication_code;
    octets subscription;   // at most 32 bytes; without any it isn't subscribed
    std::string cki;       // four lower-case hexadecimal digits; empty: no early encryption
    octets cipher_key;     // at most 16 bytes
    text fc;               // the state of its features
    ip_addr registered_at; // of its registration at the PBX; unspecified without one
    uint8_t lines = 0;     // of its display; 0: unknown
    uint8_t columns = 0;

    virtual dectuser_if* get_user() const = 0; // null when it belongs to nobody
    virtual bool is_anonymous() const = 0;
    virtual bool is_unknown() const { return false; }
    virtual bool is_user_assigned() const { return false; }
    virtual text get_master_id() const { return ""; }
    virtual text get_mcid() const { return {}; }
    virtual text get_number() const { return {}; }

    // The radio that it was last seen at; for a radio, the registration that it belongs to.
    virtual context_t get_reg_ref() const { return 0; }
    virtual void set_reg_ref(context_t) {}

    // What the handset tells of itself; only a radio's copy keeps it.
    virtual uint8_t get_lang() const { return dect_unknown; }
    virtual void set_lang(uint8_t) {}
    virtual uint8_t get_char_coding() const { return dect_unknown; }
    virtual void set_char_coding(uint8_t) {}
    virtual text get_product_id() const { return {}; }
    virtual void set_product_id(text) {}
    virtual text get_sw_version() const { return {}; }
    virtual void set_sw_version(text) {}
    virtual text get_oem() const { return {}; }
    virtual void set_oem(text) {}

    virtual handset_entry entry() const { return {}; } // for radios and other masters
    virtual void set_subscribing(bool) {}
    virtual bool is_subscription_confirmed() const { return false; }
};

} // namespace tarv_os
