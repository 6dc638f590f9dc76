#include "common/dect/radio/registration/air_activation.h"

#include "common/dect/radio/handsets/air_relay.h"
#include "common/dect/radio/radio_parts.h"
#include "common/dect/radio/radio_reports.h"
#include "common/dect/radio/registration/master_table.h"

namespace tarv_os {

constexpr uint32_t deactivation_delay = 6000;

air_activation::air_activation(radio_parts& parts)
    : parts_(parts), deactivation_timer_(parts.radio.self, [this] { deactivate(); }) {}

void air_activation::master_up(const packet& alias) {
    constexpr size_t longest_name = 128;
    for (const alias_entry& each : alias_list_entries(alias)) {
        if (each.type == alias_type::h323) {
            const std::u16string name = each.name().substr(0, longest_name);
            master_.name = ucs2_text(name);
            identity_ = std::string(name.begin(), name.end()); // the identity is plain ASCII
        } else if (each.type == alias_type::e164) {
            master_.number = party_number(0x80, each.value);
        }
    }
    const bool knows_all_handsets = parts_.radio.knows_all_handsets();
    if (!knows_all_handsets)
        parts_.air.send_to_air(sig_event_dect_master_up{master_});
    down_reported_ = false;
    parts_.reports.send_status();
    if (dectradio_reg* const primary = parts_.masters.primary()) {
        primary->link().send(
            users_message(users_request{.all = knows_all_handsets, .sys_config = true}));
        primary->link().send(radio_request{.startup_config = true});
    }
}

void air_activation::master_down() {
    // The loss of an additional master isn't reported, since it doesn't affect the primary master's
    // handsets. Any other loss is reported once, not at each failed attempt to register again.
    const dectradio_reg* const primary = parts_.masters.primary();
    const bool serves =
        !parts_.radio.knows_all_handsets() && primary && primary->link().registered();
    if (serves || std::exchange(down_reported_, true))
        return;
    parts_.air.send_to_air(sig_event_dect_master_down{});
    announced_ = false;
    if (parts_.radio.knows_all_handsets())
        parts_.air.configure();
}

void air_activation::check_up() {
    if (parts_.radio.knows_all_handsets())
        return check_complete();
    deactivation_timer_.stop();
    if (!std::exchange(active_, true))
        parts_.air.send_to_air(sig_event_dect_activate_radio{});
}

void air_activation::check_complete() {
    if (!parts_.radio.knows_all_handsets() || !parts_.masters.all_users_complete())
        return;
    const dectradio_reg* const primary = parts_.masters.primary();
    if (primary && primary->link().registered() && !std::exchange(announced_, true))
        parts_.air.send_to_air(sig_event_dect_master_up{master_});
    if (std::exchange(reconfigures_, false))
        parts_.air.configure();
}

void air_activation::check_down() {
    if (!parts_.radio.knows_all_handsets() && !deactivation_timer_.running() && active_ &&
        !parts_.masters.any_registered())
        deactivation_timer_.start(deactivation_delay);
}

void air_activation::deactivate() {
    parts_.air.send_to_air(sig_event_dect_deactivate_radio{});
    active_ = false;
}

} // namespace tarv_os
