// The settings of a DECT system as options, for a radio's command line and for forms.
#pragma once

#include "common/dect/system_settings.h"
#include "common/lib/enum_words.h"
#include "common/os/hidden_password.h"
#include "common/voip/media/coder_setting.h"

namespace tarv_os {

class setting_options {
public:
    // Without a context the options only serve for display.
    setting_options(config_context* context, const system_settings& defaults);

    // The texts for "USER", "SYSTEM" and "NO".
    void offer_ac_modes(const enum_words<dect_ac_mode>& texts);

    system_settings read() const;
    void set(const system_settings& settings);
    bool has_sys_id() const { return sys_id_.given(); }
    void set_name_unless_given(std::string_view name) {
        if (!sys_name_.given())
            sys_name_.set(name);
    }

    // `editable` options belong to the system, not to the master's configuration.
    enum class part : uint8_t { all, editable };
    void write_form(part wanted, xml_io& form, xml_io::index element) const;

private:
    config_context* const context_;
    config_text sys_name_{context_, "sys-name", "DECT"};
    config_text sys_id_{context_, "sys-id"};
    config_hex sys_mask_{context_, "sys-mask"};
    config_text ac_{context_, "ac"};
    config_choice<dect_ac_mode> ac_mode_{context_, "ac-mode", dect_ac_mode::system};
    config_choice<> tones_{context_, "tones"};
    config_bool inband_dtmf_{context_, "inband-dtmf"};
    config_bool short_busy_tone_{context_, "short-busy-tone"};
    config_bool rtp_dtmf_{context_, "rtpdtmf"};
    config_bool kp_{context_, "kp"};
    config_bool disc_no_ct_{context_, "disc-no-ct"};
    config_bool no_time_display_{context_, "no-time-display"};
    config_bool idle_display_update_{context_, "idle-display-update"};
    config_bool display_leg_original_{context_, "display-leg-original"};
    config_text oem1_{context_, "oem1"};
    config_text oem2_{context_, "oem2"};
    config_text oem3_{context_, "oem3"};
    config_text oem4_{context_, "oem4"};
    config_channel_init coder_;
    config_channel_init lcoder_;

    // Each option and the member that it sets.
    struct flag_option {
        config_bool* option;
        bool system_settings::*member;
        part shown;
    };
    const std::array<flag_option, 8> flags_{{
        {&inband_dtmf_, &system_settings::inband_dtmf, part::all},
        {&short_busy_tone_, &system_settings::short_busy_tone, part::all},
        {&rtp_dtmf_, &system_settings::rtp_dtmf, part::all},
        {&kp_, &system_settings::kp, part::editable},
        {&disc_no_ct_, &system_settings::disc_no_ct, part::editable},
        {&no_time_display_, &system_settings::no_time_display, part::editable},
        {&idle_display_update_, &system_settings::idle_display_update, part::editable},
        {&display_leg_original_, &system_settings::display_leg_original, part::editable},
    }};
    const std::array<config_text*, 4> oem_{&oem1_, &oem2_, &oem3_, &oem4_};
};

} // namespace tarv_os
