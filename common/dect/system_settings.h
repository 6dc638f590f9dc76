// The settings of a DECT system. The directory keeps them, and every radio has a copy.
#pragma once

#include "common/lib/document/xml_body.h"
#include "common/voip/channel_event.h"

#include <array>
#include <optional>

namespace tarv_os {

// With which authentication code handsets may subscribe.
enum class dect_ac_mode : uint8_t { user, system, none };

struct system_settings {
    text name;                        // of the system; in the directory its entry has it
    text sys_id;                      // what the radios broadcast; none: never set
    std::optional<uint32_t> sys_mask; // which part of that a handset compares
    std::string ac;                   // the system's authentication code
    dect_ac_mode ac_mode = dect_ac_mode::system;
    uint8_t tones = 0; // the number of a tone set
    bool disc_no_ct = false;
    bool no_time_display = false;
    bool idle_display_update = false;
    bool display_leg_original = false;
    bool inband_dtmf = false;     // this one and the next two come from the master's options
    bool short_busy_tone = false; // and are only told to radios
    bool rtp_dtmf = false;
    bool kp = false;
    std::array<text, 4> oem; // [2] is the number of the language of the default texts
    coder_config coder{.coder = coder::g729a, .frame = 30};
    coder_config lcoder{.coder = coder::g711a, .frame = 30};
    // What a radio has to know of the master's software.
    bool qrn = false;
    bool qrn2 = false;
    bool deployment = false;

    system_settings() : system_settings(srtp_keying::sdes_dtls) {}
    explicit system_settings(uint8_t keying); // of both coders, unless something else is chosen

    // From an element "dect"; what that lacks has the default.
    static system_settings read_xml(xml_body_element dect, uint8_t keying = srtp_keying::sdes_dtls);
    xml_body_node write_xml(xml_body_node parent) const; // gives the element

    // The number in oem[2], or 0. That of the texts may also be hexadecimal.
    int default_language() const; // of handsets that don't tell theirs
    int language_of_texts() const;
    bool uses_srtp() const { return coder.keying != srtp_keying::no_srtp; }
    bool early_encryption() const; // from the start of a call: the value 2 in oem[3]

    friend bool operator==(const system_settings&, const system_settings&) = default;
};

// The device keeps what its radio broadcasts in a variable, too.
void store_sys_id(const text& id);

// The words of the choices, for forms and command lines.
const char* dect_ac_mode_name(dect_ac_mode mode); // "USER", "SYSTEM", "NO"
dect_ac_mode dect_ac_mode_from_name(std::string_view name);

// What the display service and others ask of whichever database serves them: that of the module or
// a radio's. Sub-objects are found by modular::find_entity and a dynamic_cast.
class system_settings_source {
public:
    virtual const system_settings& settings() const = 0;

protected:
    ~system_settings_source() = default;
};

} // namespace tarv_os
