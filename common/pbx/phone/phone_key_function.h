// The function keys of a phone. The PBX only stores their settings; the phone runs the functions.
#pragma once

#include "common/lib/document/xml.h"
#include "common/os/memory.h"
#include "common/pbx/phone/phone_values.h"

#include <array>
#include <map>
#include <memory>
#include <vector>

namespace tarv_os {

enum class phone_key_code : uint8_t {
    none,
    dial,
    cf,
    lock,
    ring_off,
    callwait,
    clir,
    headset,
    partner,
    pickup,
    reg,
    unreg,
    switch_registration,
    hotdesk,
    mwi,
    transfer,
    redirect,
    park,
    enable,
    active,
    group,
    dir,
    cond,
    record,
    presence,
    prov,
    toggle,
    message,
    spare,
};

// The display of a key in one of its states.
struct phone_key_display {
    std::string label, icon;
    phone_lamp led = phone_lamp::off, lamp = phone_lamp::off;
    uint16_t dly = 0;
    phone_switch ro;
};

struct phone_key_diversion {
    phone_switch nop;
    phone_digits e164;
    std::string h323;
};

struct phone_key_cf_state {
    phone_key_display display;
    std::array<phone_key_diversion, 3> diversions; // unconditional, busy, no reply
};

// The attributes of all key types. A key uses those in its type's table.
struct phone_key_settings {
    phone_digits e164, c_e164, e164_0, e164_1;
    std::string h323, c_h323, mode, type, ex, ci_type, group, gk_addr, gk_id, auth_name, coder,
        lcoder, stun, proxy, label, icon, dtmf_mode, pos, name, sel, ov, dst, txt;
    phone_password gk_pwd;
    phone_switch prepare, announce, dtmf, ctl, cfu, hide, hide_rb, conn, ci, no_pick, pr, di,
        active, disable, pbx, redir, ext, global, act, trunk, push, pop, self, toggle, dial;
    uint16_t beep = 0;
    uint8_t id = 0; // id of a registration
    phone_lamp led = phone_lamp::off;
    phone_protocol prot = phone_protocol::h323;
};

// Whether writing omits values that are the default of the key's type, such as mode 'e' of a
// headset key. Loading a key without such a value doesn't set the default.
enum class phone_key_defaults : uint8_t { none, applied };

struct phone_key_function {
    MEM_CLASS(phone_key_function, "phone_key_function")
    static constexpr size_t max_cf_states = 4;

    phone_key_code code = phone_key_code::none;
    phone_key_display display;      // display attributes of the <f> element
    phone_key_display type_display; // display attributes of the type's element, if it has any
    phone_key_settings settings;
    std::vector<phone_key_cf_state> cf_states;
    std::vector<phone_key_display> cond_displays; // displays for the conditions aon, moff and mon

    // Replaces the key by an <f> element, and returns the number of attributes read. A key of
    // unknown type stays empty, and isn't written.
    int load_xml(const xml_io& xml, xml_io::index f);
    std::string write_xml(uint16_t id, phone_write_options options,
                          phone_key_defaults defaults) const;
};

// Owns the keys of a phone; a copy has keys of its own.
class phone_key_list {
public:
    phone_key_list() = default;
    phone_key_list(const phone_key_list& other);
    phone_key_list(phone_key_list&&) = default;
    phone_key_list& operator=(phone_key_list other);

    phone_key_function& get_key(uint16_t id); // creates an empty one if missing
    const phone_key_function* find_key(uint16_t id) const;
    void delete_key(uint16_t id) { keys_.erase(id); }
    void clear() { keys_.clear(); }

    std::string write_xml(phone_write_options options, phone_key_defaults defaults) const;

private:
    std::map<uint16_t, std::unique_ptr<phone_key_function>> keys_;
};

} // namespace tarv_os
