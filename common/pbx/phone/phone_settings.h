// The records of a phone configuration. Members are named after their XML attributes.
#pragma once

#include "common/lib/ip_addr.h"
#include "common/pbx/phone/phone_values.h"

namespace tarv_os {

struct phone_preferences {
    enum class call_waiting : uint8_t { standard, once, mute, off };

    std::string callwait;
    phone_switch clir, announce, rep_ann, rej_ann, intrude, autoconn, mute_ann, idle_ann;

    call_waiting callwait_code() const;
};

struct phone_language {
    enum class time_format : uint8_t { unset, hours_24, am_pm };

    std::string lang, time;
    uint16_t tones = 0xffff;

    time_format time_code() const;
};

struct phone_signal {
    std::string type;
    uint8_t beat = 0, vol = 0, dur = 0;
};

struct phone_ring {
    std::string type;
    uint8_t beat = 0, vol = 0;
    phone_switch div, ext;
    phone_digits e164;
    std::string h323;
};

struct phone_recording {
    enum class recording_mode : uint8_t { off, manual, transparent, optional };

    std::string mode, to, url;
    phone_switch recv, ext, ac, fkey;
    phone_digits e164;
    std::string h323;

    recording_mode mode_code() const;
};

struct phone_dnd {
    std::string mode, type, abs_txt;
};

struct phone_diversion {
    phone_digits e164;
    std::string h323;
};

struct phone_favourites {
    uint16_t p = 0, e1 = 0, e2 = 0;
};

// A directory that the phone searches.
struct phone_ldap_config {
    enum class search_mode : uint8_t { basic = 1, paged, vlv };

    phone_switch enable, sort1st, raw, tls;
    uint16_t page = 0, scope = 0xffff, hold = 0;
    std::string mode;
    ip_addr addr;
    uint16_t port = 0;
    std::string dn;
    phone_password pw;
    std::string base, obj, vlv, sort, attr, phone, mail, detail;

    search_mode mode_code() const;

    // Sets an attribute from a command-line option. The case of the name is ignored. A switch is on
    // if its value is null or the next option. Numbers are taken modulo 65536. Returns false if the
    // option is rejected.
    bool set_attribute(std::string_view name, const char* value);
};

// Registration settings of a phone. They aren't part of the XML.
struct phone_registration {
    phone_protocol prot = phone_protocol::h323;
    bool enable = true, ras = true, h245_tunneling = true, faststart = true;
    bool no_efc = false, h245_after_conn = false, rtp_dtmf = false, sig_dtmf = false,
         direct_sig = false, sip_hold_xfer = false, local_moh_off = false, local_cf = false;
    uint16_t sip_hold = 0, reg_ttl = 0, enblock = 0, tones = 0;
    std::string gk_addr, alt_gk, gk_id, gk_cert, record, proxy, proxy2, stun_srv, name_id,
        auth_name, gk_pwd, coder, lcoder;
    phone_digits e164;
    std::string h323, ep_addr;
};

} // namespace tarv_os
