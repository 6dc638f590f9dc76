#include "common/dect/radio/dectradio.h"

#include "common/dect/display/dectdisplay_if.h"

namespace tarv_os {

bool dectradio::cmd(bool is_new, arguments line) {
    extra_masters_.begin();
    parse(line);
    const bool other_masters = extra_masters_.end();
    options_.radio_id.set_given(); // the form always stores this option
    if (options_.follows_radios()) {
        options_.sync_master.set_given();
        options_.alt_sync_master.set_given();
    }
    apply_trace_options();
    if (is_new)
        start();
    else if (other_masters || password_changed_ || restart_is_needed())
        reset_required = true;
    return !reset_required;
}

void dectradio::parse_option_unknown(arguments group) {
    if (group.size() > 1 && str::view(group[0]) == "/add")
        extra_masters_.read(group[1]);
}

bool dectradio::restart_is_needed() const {
    const std::initializer_list<const config_var*> at_start{
        &options_.disable,         &options_.master_name, &options_.master,
        &options_.alt_master,      &options_.radio_id,    &options_.sync_master,
        &options_.alt_sync_master, &options_.output_power};
    return std::ranges::any_of(at_start, [](const config_var* each) { return each->changed(); });
}

// ---- Traces

void dectradio::apply_trace_options() {
    namespace of = radio_trace;
    static constexpr struct {
        char letter;
        uint32_t categories;
    } letters[] = {
        {'a', 0xffff},
        {'b', of::broadcast},
        {'c', of::stack | of::air_leg | of::master_leg},
        {'d', of::default_ones},
        {'e', of::events},
        {'f', of::transfer},
        {'g', of::registration},
        {'h', of::handover},
        {'m', of::master_leg},
        {'o', of::logging},
        {'p', of::directory},
        {'q', of::request},
        {'r', of::radio_info},
        {'s', of::subscription},
        {'t', of::air_leg},
    };
    context_.trace_mask = options_.trace ? 3 : 1;
    trace = false;
    if (!options_.trace)
        return;
    const std::string_view wanted = options_.trace_mask.value();
    for (const auto& [letter, categories] : letters)
        if (str::contains(wanted, std::string_view(&letter, 1)))
            context_.trace_mask |= categories;
    trace = wanted.find_first_of("ade") != wanted.npos;
}

// ---- The start

void dectradio::start() {
    context_.faults = modman::find_serial("LOG0");
    context_.provider = modman::find_interface<voip_provider>(start_.provider);
    context_.system_argument_zero = str::to_unsigned(start_.argument) == 0;
    context_.system_argument_has_a = str::contains(start_.argument, "A");
    context_.air = modman::find_interface<signaling>(start_.air);
    if (context_.air)
        context_.air->bind(*this, 0);
    context_.display = dynamic_cast<dectdisplay_if*>(
        modular_entity::owner().find_entity(str::view(start_.display)));
    parts_.users.add_monitor(air_);
    parts_.commands = modman::find_interface<cmdx>(start_.commands);
    password_.load();
    if (!options_.disable) {
        module_.radio_started();
        masters_.start(extra_masters_.all(), password_.value());
        kernel::mode("DECT/RADIO", "started");
    }
    if (!context_.knows_all_handsets())
        clock_.start();
}

} // namespace tarv_os
