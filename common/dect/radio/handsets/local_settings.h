// The settings of the system at a radio: options of the local user database, which the master's
// settings replace.
#pragma once

#include "common/dect/system_settings.h"
#include "common/voip/coder_setting.h"

namespace tarv_os {

class local_settings {
public:
    explicit local_settings(config_context& options);

    const system_settings& in_force() const { return in_force_; }
    void apply_options(); // after a command line
    void take(const system_settings& from_master);

    // "NAME,NAME,NAME,NAME" of the master's, for the air side; none before they have come.
    const text& oem_list() const { return oem_list_; }
    // Without an identity of the system there is nothing to show.
    void write_form(xml_io& form, xml_io::index element) const;

private:
    void read_options();

    system_settings in_force_;
    config_context* const context_;
    config_text sys_name_{context_, "sys-name", "DECT"};
    config_text sys_id_{context_, "sys-id"};
    config_hex sys_mask_{context_, "sys-mask"};
    config_text ac_{context_, "ac"};
    config_choice<dect_ac_mode> ac_mode_{
        context_,
        "ac-mode",
        {{"USER", "With User AC"}, {"SYSTEM", "With System AC"}, {"NO", "Disable"}},
        dect_ac_mode::system};
    config_choice<> tones_;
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

    // Each option with the member that it sets.
    struct flag_option {
        config_bool* option;
        bool system_settings::*member;
    };
    const std::array<flag_option, 8> flags_{{
        {&inband_dtmf_, &system_settings::inband_dtmf},
        {&short_busy_tone_, &system_settings::short_busy_tone},
        {&rtp_dtmf_, &system_settings::rtp_dtmf},
        {&kp_, &system_settings::kp},
        {&disc_no_ct_, &system_settings::disc_no_ct},
        {&no_time_display_, &system_settings::no_time_display},
        {&idle_display_update_, &system_settings::idle_display_update},
        {&display_leg_original_, &system_settings::display_leg_original},
    }};
    const std::array<config_text*, 4> oem_{&oem1_, &oem2_, &oem3_, &oem4_};

    std::optional<system_settings> masters_; // the last ones that came
    text oem_list_;
};

} // namespace tarv_os
