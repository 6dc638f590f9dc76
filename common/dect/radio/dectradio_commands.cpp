#include "common/dect/radio/dectradio.h"

namespace tarv_os {

// Pads the lines of a help text to the width of a column.
static std::string help_lines(std::initializer_list<const char*> lines) {
    std::string all;
    for (const char* line : lines)
        all += lib_string("%-18s\r\n", line);
    return all;
}

packet dectradio::path_cmd(serial& requester, arguments words, const char*) {
    if (words.empty())
        return packet("?\r\n");
    const std::string_view command = words[0];
    const arguments rest = words.subspan(1);
    if (command == "xml-info")
        return xml_info(rest);
    if (command == "form")
        return mod_form(*this, requester, full_name(), rest) ? packet() : packet("?\r\n");
    if (command == "help")
        return packet(help_lines({"Commands:", "bc-regs", "call-counter", "dect-state", "ep-lp",
                                  "ep-lu", "ep-remove", "ep-request", "trace-filter", "xml-calls",
                                  "xml-info", "xml-ho"}));
    if (command == "trace-filter")
        return packet(help_lines({"Trace filter:", "a - all", "d - default", "h - handover",
                                  "s - subscription", "q - request", "r - radio info",
                                  "g - registration", "c - call", "e - events", "o - logging",
                                  "p - direct. search", "m - mastercall", "t - dectcall",
                                  "f - call transfer", "b - broadcast call"}));
    if (command == "call-counter")
        return packet(reports_.call_counter_xml());
    if (command == "xml-calls")
        return calls_xml(rest);
    if (command == "xml-ho")
        return packet("<ho>" + calls_.handovers_xml() + "</ho>");
    if (command == "dect-state")
        return packet(
            lib_string("<dect-state state=\"%s\"/>", activation_.announced() ? "Up" : "Down"));
    if (command == "ep-request")
        return request_handset(rest);
    if (command == "ep-lu" || command == "ep-lp")
        return send_location(words);
    if (command == "ep-remove")
        return remove_handset(rest);
    if (command == "bc-regs")
        return broadcast_xml();
    return packet("Command unknown. Try 'help'\r\n");
}

packet dectradio::calls_xml(arguments words) {
    const char* const level = str::args_value(words, "/userlevel");
    if (str::args_value(words, "/clr") && !level)
        reports_.reset_statistics();
    xml_io document;
    const xml_body_node info =
        xml_body_node(document, xml_io::none).add("info").attribute("userlevel", level);
    info.add_xml(reports_.statistics_xml() + "\r\n");
    calls_.write_xml(info);
    return document.encode();
}

packet dectradio::broadcast_xml() const {
    if (const dectradio_reg* const primary = masters_.primary())
        return packet(primary->broadcast_xml());
    if (masters_.tests().empty())
        return packet("<bc-regs/>\r\n");
    packet all("<test-regs>\r\n");
    for (const auto& each : masters_.tests())
        all.put_tail(each->broadcast_xml());
    all.put_tail("</test-regs>\r\n");
    return all;
}

// ---- Handsets

packet dectradio::request_handset(arguments words) {
    if (words.empty())
        return packet("IPEI missed. Usage: ep-request <IPEI> [true].\r\n");
    const bool ar_request = words.size() > 1 && str::view(words[1]) == "true";
    air_.request({.ipei = words[0], .ar_request = ar_request}, nullptr);
    return packet("OK.\r\n");
}

packet dectradio::send_location(arguments words) {
    const bool update = str::view(words[0]) == "ep-lu";
    if (words.size() < 2)
        return packet(lib_string("IPEI missed. Usage: %s <IPEI>.\r\n", words[0]));
    if (const dectlocalendpoint* const handset = parts_.users.find_handset(words[1]))
        air_.send_location(update ? location_step::update : location_step::complete, *handset);
    return packet("OK.\r\n");
}

packet dectradio::remove_handset(arguments words) {
    if (words.empty())
        return packet("IPEI missed. Usage: ep-remove <IPEI> [false].\r\n");
    const bool cancel = words.size() < 2 || str::view(words[1]) != "false";
    return packet(air_.cancel_location(words[0], cancel) ? "OK.\r\n" : "IPEI not found.\r\n");
}

} // namespace tarv_os
