// The commands of the module, which come from its administration pages.
#include "common/lib/str.h"
#include "common/protocol/http/httpfile.h"
#include "common/relay/admin/relay_xml.h"
#include "common/relay/call/relayfty.h"
#include "common/relay/relay.h"

namespace tarv_os {

// Lists the administration pages that the user may open.
static packet modes_xml(arguments words) {
    constexpr size_t max_user = 255;
    xml_io xml;
    const auto info = xml.add_tag(xml_io::none, "info");
    if (const char* user = str::args_value(words, "/userid"))
        xml.add_attrib(info, "cn", str::escape_quotes(user, max_user));
    for (const char* option : {"/m1", "/m2", "/m3", "/help"})
        if (const str::view value = str::args_value(words, option); !value.empty())
            xml.add_attrib(info, option + 1, value);
    if (const httpfile* menu = httpfile::find(str::args_value(words, "/menu")))
        xml.add_content(info, menu->content);
    return xml.encode();
}

packet relay::xml_cmd(serial& requester, arguments words, const char*, const ip_addr&) {
    if (words.empty())
        return packet::empty_packet();
    const std::string_view command = words[0];
    if (const auto text = text_command(words))
        return text->empty() ? packet::empty_packet() : packet(*text);
    if (command == "xml-info")
        return xml_info(words);
    if (command == "xml-modes")
        return modes_xml(words);
    if (command == "form")
        return mod_form(*this, requester, instance_name(), words.subspan(1))
                   ? packet()
                   : packet::empty_packet();
    if (command.starts_with("submit-") &&
        !str::args_value(words, "/userlevel")) // the argument is set for users who may only read
        return gatekeeper_->forms.submit(requester, words);
    return listing(words);
}

// ---- Text commands

std::optional<std::string> relay::text_command(arguments words) {
    const auto is = [&](const char* command) { return str::equal_nocase(words[0], command); };
    std::string lines;
    if (is("regs"))
        return status_text(gatekeeper_->interfaces, gatekeeper_->registrar);
    if (is("clear"))
        return clear_call(words);
    if (is("counts"))
        return gatekeeper_->routes.counters_text();
    if (is("calls")) {
        for (const relay_entity* call : calls_.all())
            lines += lib_string("%10s %s\r\n", call->progress.state_name(), call_log_text(*call));
        return lines;
    }
    if (!is("ifs"))
        return std::nullopt;
    for (const gk_interface* interface : gatekeeper_->interfaces.all())
        if (interface->is_port())
            lines += lib_string("%I ", interface->id());
    return lines + "\n";
}

std::string relay::clear_call(arguments words) {
    std::string answer;
    for (relay_entity* call : calls_.all()) {
        if (words.size() < 2 || call->id != static_cast<uint16_t>(str::to_unsigned(words[1])))
            continue;
        call->incoming.send(sig_event_disc{});
        call->outgoing.send(sig_event_disc{});
        answer += "ok\r\n";
    }
    return answer;
}

// ---- XML

packet relay::listing(arguments words) const {
    constexpr size_t max_level = 18;
    const gk& tables = *gatekeeper_;
    const std::string_view command = words[0];
    const auto value = [&](const char* option) { return str::args_value(words, option); };
    const auto shown = [](const id8& id) { return str::xml_escape(lib_string("%I", id)); };
    const char* const level = value("/userlevel");
    const std::string suffix =
        level ? lib_string(R"( userlevel="%s")", str::xml_escape(level, max_level)) : "";
    const id8 id = str::to_id8(value("/id"));

    packet answer = packet::empty_packet();
    if (command == "xml-ifs") {
        answer.put_tail(lib_string(R"(<ifs fty="%s"%s>)", features_ ? "true" : "false", suffix));
        answer.join(
            interfaces_xml(tables.interfaces, tables.registrar, {id, value("/type"), true}));
        if (value("/tones"))
            answer.join(tone_sets_xml());
        answer.put_tail("</ifs>");
    } else if (command == "xml-calls") {
        answer.put_tail(lib_string(R"(<calls time="%u">)", kernel::get_uptime()));
        for (const relay_entity* call : calls_.all())
            answer.join(call_xml(*call));
        answer.put_tail("</calls>");
    } else if (command == "xml-routes") {
        const id8 destination = str::to_id8(value("/dst"));
        answer.put_tail(
            lib_string(R"(<routes id="%s" dst="%s"%s>)", shown(id), shown(destination), suffix));
        answer.join(routes_xml(tables.routes, tables.interfaces, id, destination));
        answer.put_tail("</routes>");
    } else if (command == "xml-map") {
        std::optional<uint16_t> map;
        if (value("/map"))
            map = str::to_unsigned(value("/map"));
        answer.put_tail(lib_string("<routes%s>", suffix));
        answer.join(maps_xml(tables.routes, tables.interfaces, str::to_id8(value("/rt")), map));
        answer.join(interfaces_xml(tables.interfaces, tables.registrar, {}));
        answer.put_tail("</routes>");
    }
    return answer;
}

// ---- The options form

packet relay::xml_info(arguments words) {
    xml_io xml;
    const auto info = xml.add_tag(xml_io::none, "info");
    xml.add_flag(info, "fc",
                 std::ranges::any_of(gatekeeper_->interfaces.all(), &gk_interface::features));
    xml_form(xml, info, words);
    if (features_)
        xml.add_packet(info, features_->write_xml());
    return xml.encode();
}

void relay::form_option_unknown(arguments group, config_lines& lines) {
    if (features_)
        features_->form_option(group, lines);
}

} // namespace tarv_os
