#include "common/pbx/mobility/mobility_config.h"

namespace tarv_os {

bool mobility_config::layout(record_io& io) {
    constexpr size_t longest_r_key = 3;
    text key = r_key, silent = no_alert ? "true" : nullptr; // any stored value means yes
    const bool complete = io.unless_default("tone", tone) && io.given("r-key", key) &&
                          io.given("no-alert", silent) &&
                          io.unless_default("alive-timeout", alive_timeout, default_alive_timeout);
    r_key = key ? key.view().substr(0, longest_r_key) : default_r_key;
    no_alert = !!silent;
    if (!alive_timeout)
        alive_timeout = default_alive_timeout;
    return complete;
}

void mobility_config::write_options(arguments options, xml_body_node pseudo) {
    static constexpr const char* names[] = {"tone", "r-key", "no-alert", "alive-timeout"};
    std::optional<std::string> values[std::size(names)];
    size_t at = 0;
    while (const auto option = str::args_next(options, at, names, str::args_form::url_decoded))
        if (option->keyword >= 0)
            values[option->keyword] = option->value.value_or("");

    const auto& [tone, r_key, no_alert, alive_timeout] = values;
    const xml_body_node element = pseudo.add("mobility").text_if_any("tone", tone.value_or(""));
    if (r_key && *r_key != default_r_key)
        element.attribute("r-key", *r_key);
    element.flag("no-alert", no_alert.has_value())
        .text_if_any("alive-timeout", alive_timeout.value_or(""));
}

} // namespace tarv_os
