#include "common/dect/master/admin/master_commands.h"

#include "common/dect/master/call/master_call_table.h"
#include "common/dect/master/context/master_context.h"
#include "common/dect/master/context/master_statistics.h"
#include "common/dect/master/handsets/endpoint_xml.h"
#include "common/dect/master/handsets/master_endpoints.h"
#include "common/dect/master/radios/broadcast_gatekeeper.h"
#include "common/dect/master/radios/radio_gatekeeper.h"
#include "common/dect/master/radios/radio_table.h"
#include "common/lib/str.h"

namespace tarv_os {

static packet unknown_command() {
    return packet("?\r\n");
}

packet master_commands::run(arguments words) {
    static constexpr struct {
        std::string_view name;
        packet (master_commands::*run)(arguments words);
    } commands[] = {
        {"endpoints", &master_commands::endpoints},
        {"show_add_popup", &master_commands::show_add_popup},
        {"xml-radios", &master_commands::xml_radios},
        {"xml-calls", &master_commands::xml_calls},
        {"submit-call", &master_commands::submit_call},
        {"unreg", &master_commands::unregister},
        {"trace-filter", &master_commands::trace_filter},
        {"bc-regs", &master_commands::broadcast_registrations},
    };
    for (const auto& command : commands)
        if (!words.empty() && command.name == words[0])
            return (this->*command.run)(words);
    return unknown_command();
}

packet master_commands::endpoints(arguments) {
    packet answer("<endpoints>\r\n");
    for (const auto& [ipei, endpoint] : master_.endpoints.all())
        answer.put_tail(write_ep_xml(master_, *endpoint));
    answer.put_tail("</endpoints>");
    return answer;
}

packet master_commands::xml_calls(arguments words) {
    const char* level = str::args_value(words, "/userlevel");
    if (str::args_value(words, "/clr") && !level)
        master_.statistics.reset();
    xml_io xml;
    const xml_io::index info = xml.add_tag(xml_io::none, "info");
    xml.add_attrib(info, "userlevel", level);
    master_.statistics.write_xml(xml, info);
    if (!master_.calls.empty()) {
        const xml_io::index calls = xml.add_tag(info, "calls");
        xml.add_attrib_unsigned(calls, "time", kernel::get_uptime());
        master_.calls.write_xml(xml, calls);
    }
    return xml.encode();
}

packet master_commands::submit_call(arguments words) {
    enum { clear, cancel, id, conf, userlevel };
    static constexpr const char* options[] = {"clear", "cancel", "id", "conf", "userlevel"};
    std::array<std::optional<std::string>, std::size(options)> given;
    for (size_t at = 0;
         const auto group = str::args_next(words, at, options, str::args_form::url_decoded);)
        if (group->keyword >= 0)
            given[group->keyword] = group->value.value_or("");

    const auto call = static_cast<uint16_t>(str::to_unsigned(given[id].value_or("").c_str()));
    xml_io xml;
    const xml_io::index show = xml.add_tag(xml_io::none, "show");
    if (given[userlevel])
        xml.add_attrib(show, "userlevel", *given[userlevel]);
    if (given[clear] || given[cancel])
        xml.add_attrib(show, "state", "ok");
    master_.calls.write_xml(xml, show, call);

    call_identifier conference{};
    if (given[clear] && !given[userlevel] && given[conf] &&
        str::hex_to_bytes(*given[conf], conference) == conference.size())
        master_.calls.clear(call, conference);
    return xml.encode();
}

packet master_commands::unregister(arguments words) {
    const dectmaster_reg* radio = words.size() > 1 && !str::args_value(words, "/userlevel")
                                      ? master_.radios.find(words[1])
                                      : nullptr;
    if (!radio)
        return unknown_command();
    master_.gatekeeper.verify(*radio);
    return packet("ok\r\n");
}

packet master_commands::trace_filter(arguments) {
    return packet("Trace filter:     \r\n"
                  "a - all           \r\n"
                  "d - default       \r\n"
                  "h - handover      \r\n"
                  "s - subscription  \r\n"
                  "q - request       \r\n"
                  "r - radio info    \r\n"
                  "c - call          \r\n"
                  "e - events        \r\n"
                  "l - locations     \r\n"
                  "o - logging       \r\n"
                  "t - trunks        \r\n"
                  "i - status inquiry\r\n"
                  "g - radio signaling\r\n"
                  "b - broadcast call \r\n");
}

packet master_commands::broadcast_registrations(arguments) {
    return packet(master_.broadcast.document());
}

} // namespace tarv_os
