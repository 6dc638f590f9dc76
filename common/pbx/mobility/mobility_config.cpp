#include "common/pbx/mobility/mobility_config.h"

namespace tarv_os {

mobility_config mobility_config::read_xml(const xml_io& xml, xml_io::index pseudo) {
    constexpr size_t longest_r_key = 3;
    mobility_config config;
    const xml_io::index node = xml.get_tag(pseudo, "mobility");
    if (node == xml_io::none)
        return config;
    const xml_body_element element(&xml, node);
    config.tone = element.text_attribute("tone");
    if (xml.get_attrib(node, "r-key"))
        config.r_key = element.text_attribute("r-key").substr(0, longest_r_key);
    config.no_alert = xml.get_attrib(node, "no-alert") != nullptr;
    if (const auto ticks = static_cast<uint16_t>(xml.get_attrib_int(node, "alive-timeout")))
        config.alive_timeout = ticks;
    return config;
}

void mobility_config::write_xml(xml_body_node pseudo) const {
    pseudo.add("mobility")
        .text_if_any("tone", tone)
        .attribute("r-key", r_key)
        .flag("no-alert", no_alert)
        .number_if_any("alive-timeout", alive_timeout == default_alive_timeout ? 0 : alive_timeout);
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
