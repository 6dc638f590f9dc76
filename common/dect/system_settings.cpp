#include "common/dect/system_settings.h"

#include "common/lib/enum_words.h"
#include "common/os/vars.h"
#include "common/voip/ph_event.h"

namespace tarv_os {

constexpr enum_words<dect_ac_mode> ac_mode_names{"USER", "SYSTEM", "NO"};

const char* dect_ac_mode_name(dect_ac_mode mode) {
    return ac_mode_names[mode];
}

dect_ac_mode dect_ac_mode_from_name(std::string_view name) {
    return ac_mode_names.value_of(name).value_or(dect_ac_mode::system);
}

system_settings::system_settings(uint8_t keying) {
    coder.keying = lcoder.keying = keying;
}

int system_settings::default_language() const {
    constexpr size_t longest = 4;
    return str::to_int(str::view(oem[2]).substr(0, longest), 10);
}

int system_settings::language_of_texts() const {
    return str::to_int(oem[2]);
}

bool system_settings::early_encryption() const {
    return str::to_unsigned(oem[3]) & 2;
}

// ---- The element "dect"

static constexpr struct {
    const char* name;
    bool system_settings::*flag;
} flags[] = {
    {"disc-no-ct", &system_settings::disc_no_ct},
    {"no-time-display", &system_settings::no_time_display},
    {"idle-display-update", &system_settings::idle_display_update},
    {"display-leg-original", &system_settings::display_leg_original},
    {"inband-dtmf", &system_settings::inband_dtmf},
    {"short-busy-tone", &system_settings::short_busy_tone},
    {"rtpdtmf", &system_settings::rtp_dtmf},
    {"kp", &system_settings::kp},
};
static constexpr const char* oem_names[] = {"oem1", "oem2", "oem3", "oem4"};

static void read_coder(xml_body_element from, uint8_t default_keying, coder_config& into) {
    if (!from)
        return;
    if (const uint16_t model = coder_from_name(from.text_attribute("model")))
        into.coder = model;
    into.frame = static_cast<uint16_t>(from.number_attribute("frame", into.frame));
    into.exclusive = from.flag_attribute("exclusive");
    into.sc = from.flag_attribute("sc");
    into.cng = from.flag_attribute("cng");
    into.srtp = static_cast<uint8_t>(from.number_attribute("srtp", srtp_suite::aes128_32));
    into.keying = static_cast<uint8_t>(from.number_attribute("keying", srtp_keying::sdes_dtls));
    if (!into.keying)
        into.keying = default_keying;
}

static void write_coder(xml_body_node parent, const char* name, const coder_config& from) {
    const xml_body_node element = parent.add(name)
                                      .attribute("model", coder_text(from.coder))
                                      .number_attribute("frame", from.frame)
                                      .flag("exclusive", from.exclusive)
                                      .flag("sc", from.sc)
                                      .flag("cng", from.cng);
    const bool protects = from.keying != srtp_keying::none && from.keying != srtp_keying::no_srtp;
    if (protects && from.srtp != srtp_suite::aes128_32)
        element.number_if_any("srtp", from.srtp);
    if (from.keying != srtp_keying::sdes_dtls)
        element.number_if_any("keying", from.keying);
}

system_settings system_settings::read_xml(xml_body_element dect, uint8_t keying) {
    system_settings read(keying);
    read.name = dect.attribute("sys-name");
    read.sys_id = dect.attribute("sys-id");
    if (const text mask = dect.attribute("sys-mask"))
        read.sys_mask = str::to_unsigned(mask, 16);
    read.ac = dect.text_attribute("ac");
    read.ac_mode = dect_ac_mode_from_name(dect.text_attribute("ac-mode"));
    read.tones =
        static_cast<uint8_t>(tone_set_valid(str::to_int(dect.text_attribute("tones"), 10)));
    for (const auto& [name, flag] : flags)
        read.*flag = dect.flag_attribute(name);
    for (size_t i = 0; i < read.oem.size(); ++i)
        read.oem[i] = dect.attribute(oem_names[i]);
    read.qrn = dect.flag_attribute("QRN");
    read.qrn2 = dect.flag_attribute("QRN2");
    read.deployment = dect.flag_attribute("deployment");
    read_coder(dect.child("coder"), keying, read.coder);
    read_coder(dect.child("lcoder"), keying, read.lcoder);
    return read;
}

xml_body_node system_settings::write_xml(xml_body_node parent) const {
    const xml_body_node dect =
        parent.add("dect").attribute("sys-name", name).attribute("sys-id", sys_id.view());
    if (sys_mask)
        dect.attribute("sys-mask", lib_string("0x%x", *sys_mask));
    dect.attribute("ac", ac)
        .attribute("ac-mode", dect_ac_mode_name(ac_mode))
        .number_attribute("tones", tones);
    for (const auto& [name, flag] : flags)
        dect.flag(name, this->*flag);
    for (size_t i = 0; i < oem.size(); ++i)
        dect.text_if_any(oem_names[i], oem[i]);
    dect.flag("QRN", qrn).flag("QRN2", qrn2).flag("deployment", deployment);
    write_coder(dect, "coder", coder);
    write_coder(dect, "lcoder", lcoder);
    return dect;
}

void store_sys_id(const text& id) {
    if (!the_vars)
        return;
    if (id.empty())
        return the_vars->remove("DECT", "SARI-PARK");
    const std::optional<vars_record> known = the_vars->read("DECT", "SARI-PARK");
    if (!known || known->str() != id)
        the_vars->create("DECT", "SARI-PARK", -1, id.view(), vars_type::text);
}

} // namespace tarv_os
