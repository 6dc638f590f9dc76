// The settings of a DECT system. The directory keeps them, and every radio has a copy.
#pragma once

#include "common/lib/document/xml_body.h"
#include "common/voip/channel_event.h"

#include <array>
#include <optional>

namespace tarv_os {

// The authentication code with which handsets may subscribe: their user's, the system's, or none.
enum class dect_ac_mode : uint8_t { user, system, none };

struct system_settings {
    text name;                        // of the system, as in its directory entry
    text sys_id;                      // identity that the radios broadcast; none: never set
    std::optional<uint32_t> sys_mask; // bits of the identity that a handset compares
    std::string ac;                   // the system's authentication code
    dect_ac_mode ac_mode = dect_ac_mode::system;
    uint8_t tones = 0; // the number of a tone set
    bool disc_no_ct = false;
    bool no_time_display = false;
    bool idle_display_update = false;
    bool display_leg_original = false;
    // inband_dtmf, short_busy_tone and rtp_dtmf come from the master's options, and are only sent
    // to radios.
    bool inband_dtmf = false;
    bool short_busy_tone = false;
    bool rtp_dtmf = false;
    bool kp = false;
    std::array<text, 4> oem; // [2]: number of the default language; [3]: see early_encryption()
    coder_config coder{.coder = coder::g729a, .frame = 30};
    coder_config lcoder{.coder = coder::g711a, .frame = 30};
    // Features of the master's software that radios must know of.
    bool qrn = false;
    bool qrn2 = false;
    bool deployment = false;

    system_settings() : system_settings(srtp_keying::sdes_dtls) {}
    explicit system_settings(uint8_t keying); // default keying of both coders

    // Reads an element "dect". Missing values get their defaults.
    static system_settings read_xml(xml_body_element dect, uint8_t keying = srtp_keying::sdes_dtls);
    xml_body_node write_xml(xml_body_node parent) const; // returns the new element

    // default_language() and language_of_texts() return the number in oem[2], or 0. The latter also
    // reads it as hexadecimal.
    int default_language() const; // for handsets that don't report theirs
    int language_of_texts() const;
    bool uses_srtp() const { return coder.keying != srtp_keying::no_srtp; }
    bool early_encryption() const; // encrypt from the start of a call: 0x2 in oem[3]

    friend bool operator==(const system_settings&, const system_settings&) = default;
};

// Stores the identity that this device's radio broadcasts in the variable "DECT/SARI-PARK".
void store_sys_id(const text& id);

// Names of the modes in forms and on command lines.
const char* dect_ac_mode_name(dect_ac_mode mode); // "USER", "SYSTEM", "NO"
dect_ac_mode dect_ac_mode_from_name(std::string_view name);

// Gives access to the settings in the module's database or in a radio's copy. The display service
// and others find it with modular::find_entity and a dynamic_cast.
class system_settings_source {
public:
    virtual const system_settings& settings() const = 0;

protected:
    ~system_settings_source() = default;
};

} // namespace tarv_os
