#include "common/protocol/inet/ip4/admin/ip_settings.h"

namespace tarv_os {

static str::view variable_or_option(const config_text& variable, const text& option) {
    return variable.in_force().empty() ? option : variable.in_force();
}

void ip_settings::apply_options(arguments options) {
    config_.module = ip_module_options.parse(options);
    stack_.trace = config_.module.trace;
    parse(options);
    dyn_config_changed();
}

void ip_settings::dyn_config_changed() {
    output_.tos = tos_in_force();
    queries_.local_nets = net_list(variable_or_option(local_nets_, config_.module.local_nets));
    store_ip_variable("VOIP", "LOCAL-NETS", queries_.local_nets.str());
    queries_.private_nets =
        net_list(variable_or_option(private_nets_, config_.module.private_nets));
    configure_layers();
}

ip4_output::tos_table ip_settings::tos_in_force() const {
    const ip_module_config& line = config_.module;
    ip4_output::tos_table tos = ip4_output::default_tos;
    std::string_view list = variable_or_option(priority_tos_, line.priority_tos);
    for (size_t priority = 1, end; priority < tos.size() && !list.empty(); ++priority) {
        if (const uint32_t value = str::to_unsigned(list, 0, &end); end)
            tos[priority] = static_cast<uint8_t>(value);
        list = list.substr(end).starts_with(',') ? list.substr(end + 1) : "";
    }
    if (priority_tos_.in_force() != priority_tos_.value())
        return tos; // a list from DHCP overrides all three options
    if (line.priority_tos1)
        tos[2] = static_cast<uint8_t>(str::to_unsigned(line.priority_tos1));
    if (line.priority_tos2)
        tos[3] = static_cast<uint8_t>(str::to_unsigned(line.priority_tos2));
    return tos;
}

void ip_settings::configure_layers() {
    option_line line = config_.module.line;
    for (const config_unsigned* variable :
         {&rtp_base_, &rtp_range_, &udp_nat_base_, &udp_nat_range_})
        if (variable->in_force())
            line.set(variable->name(), std::to_string(variable->in_force()));
    const std::vector<std::string> words = line.words();
    std::vector<const char*> options;
    for (const std::string& word : words)
        options.push_back(word.c_str());
    if (ppp_)
        ppp_->configure(options);
    layers_.config(options);
}

} // namespace tarv_os
