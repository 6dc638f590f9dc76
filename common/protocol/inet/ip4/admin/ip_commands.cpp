#include "common/protocol/inet/ip4/admin/ip_commands.h"

#include "common/os/debug.h"
#include "common/protocol/inet/ip4/admin/ip_forms.h"
#include "common/protocol/inet/ip4/ethernet/ethif.h"

namespace tarv_os {

constexpr int longest_ip_command = 8191;
constexpr size_t most_ip_command_words = 1024;

static packet with_user_level(std::string answer, const text& user_level) {
    constexpr std::string_view info = "<info";
    if (user_level && answer.starts_with(info) &&
        str::contains(" />", answer.substr(info.size(), 1)))
        answer.insert(info.size(), lib_string(" userlevel='%s'", str::xml_escape(user_level)));
    return packet(answer);
}

bool ip_commands::handle(serial* sender, event& e) {
    return dispatch<&ip_commands::on_command, &ip_commands::on_config_result>(*this, e, sender);
}

void ip_commands::on_command(module_event_cmd& e, serial* sender) {
    std::string line = e.data.copy_head(longest_ip_command).str();
    const command_words cut = lib_tokenize(line.data(), most_ip_command_words);
    const command c{sender, cut.words, str::args_value(cut.words, "/userlevel")};
    if (answer text = cut.words.empty() ? "" : run(c))
        stack_.send(
            serial_ref(sender),
            module_event_cmd_result{.data = with_user_level(std::move(*text), c.user_level)});
}

ip_commands::answer ip_commands::run(const command& c) {
    const str::view name = c.words[0];
    if (name == "xml-info" || (name == "form" && c.user_level))
        return status_.module_info();
    if (name == "form")
        return module_form(c);
    if (name == "udp-sockets")
        return status_.layers.udp->list_sockets().str();
    if (name == "tcp-sockets")
        return status_.layers.tcp->list_sockets().str();
    if (str::equal_nocase(name, "ip-routes"))
        return status_.route_list();
    if (str::equal_nocase(name, "ip-arp-tables"))
        return status_.address_tables();
    if (str::equal_nocase(name, "ip-interfaces"))
        return link_operation(c);
    if (str::equal_nocase(name, "ip-pppconfig"))
        return status_.link_configurations();
    if (str::equal_nocase(name, "ip-pppif"))
        return link_form(c);

    const str::view second = c.words.size() > 1 ? c.words[1] : "";
    if (second == "xml-info")
        return status_.interface_info(c.words[0]);
    return second == "form" ? interface_form(c, c.words[0]) : "";
}

// ---- Writing

std::string ip_commands::change_line(str::view record, const std::string& options) const {
    const char* instance = stack_.owner()->instance_name();
    return (record.empty() ? lib_string("change %s", instance)
                           : lib_string("change %s %s", instance, record)) +
           options;
}

ip_commands::answer ip_commands::write(const command& c, const std::vector<std::string>& lines,
                                       later_answer then) {
    if (c.user_level) {
        debug::printf("ipproc: send_config skipped, not admin");
        return then();
    }
    when_written_ = std::move(then);
    writer_.write(stack_, c.sender, lines);
    return {};
}

void ip_commands::on_config_result(module_event_config_result&, serial*) {
    if (writer_.count_result())
        writer_.answer(stack_, packet(when_written_()));
}

// ---- Forms

// Applies the stack's settings form. Two static routes belong to the form, too. They come after the
// routes of the LANs: the first one is always cleared, and the second one gives a dial-in
// administrator access to the device.
ip_commands::answer ip_commands::module_form(const command& c) {
    if (writer_.busy())
        return "";
    const option_line posted = posted_fields(c.words);
    const int first = status_.interfaces.highest_lan();
    std::vector<std::string> lines;
    if (status_.config.route(first))
        lines.push_back(change_line(ip_config::route_name(first), ""));
    if (status_.config.route(first + 1))
        lines.push_back(change_line(ip_config::route_name(first + 1),
                                    str::is_true(posted.value_of("admin-dialin"))
                                        ? " /net 192.168.0.254 /mask 255.255.255.255 /if local"
                                        : ""));
    lines.push_back(change_line("", module_form_line(status_.config.module, posted)));
    return write(c, lines, [this] { return status_.module_info(); });
}

bool ip_commands::is_last_enabled(const ethif& lan) const {
    return std::ranges::all_of(status_.interfaces.lans(), [&](const ethif* other) {
        return other == &lan || other->is_disabled();
    });
}

ip_commands::answer ip_commands::interface_form(const command& c, const char* id) {
    ethif_config* record = status_.config.find_ethif(id);
    const ethif* lan = as_lan(status_.interfaces.find(id));
    if (!record || !lan || writer_.busy())
        return "";
    option_line posted = posted_fields(c.words);
    record->error = gather_routes(record->rt, posted);
    if (str::is_true(posted.value_of("disabled")) && is_last_enabled(*lan)) {
        posted.remove("disabled");
        record->error =
            "Disabling all interfaces is not permitted, enable another interface before";
    }
    std::vector<std::string> lines;
    if (posted.find("gw") && status_.config.route(lan->index - 1)) {
        const std::string gateway = config_line_value(posted.value_of("gw"));
        lines.push_back(change_line(ip_config::route_name(lan->index - 1),
                                    gateway.empty() ? "" : " /gateway " + gateway));
    }
    lines.push_back(change_line(lan->name, ethif_options.merge(record->line, posted)));
    return write(c, lines, [this, id = lan->name] { return status_.interface_info(id.c_str()); });
}

// ---- Point-to-point links

ip_commands::answer ip_commands::link_operation(const command& c) {
    const str::view operation = str::args_value(c.words, "/op");
    netif* interface = status_.interfaces.find(str::args_value(c.words, "/id"));
    if (interface && operation == "info")
        return status_.connection(*interface);
    ppp_link* link = as_link(interface);
    if (!link || c.user_level || !status_.config.find_pppif(link->name))
        return status_.link_list(operation);

    if ((operation == "disable" || operation == "enable") && !writer_.busy())
        return write(c,
                     {lib_string("%s %s %s /disable", operation == "disable" ? "add" : "rem",
                                 stack_.owner()->instance_name(), link->name)},
                     [this] { return status_.link_list(""); });
    if (operation == "dial")
        link->dial();
    else if (operation == "drop")
        link->drop();
    return status_.link_list(operation);
}

ip_commands::answer ip_commands::link_form(const command& c) {
    const ip_config::ip_ni_config* found = status_.config.find(str::args_value(c.words, "/id"));
    if (!found || !found->ppp)
        return "";
    const std::string id = found->name;
    const str::view operation = str::args_value(c.words, "/op");
    const bool deletes = str::equal_nocase(operation, "Delete");
    const bool done = deletes || str::equal_nocase(operation, "OK");
    if (c.user_level || writer_.busy() || !(done || str::equal_nocase(operation, "Apply")))
        return status_.link_info(id.c_str());

    if (deletes)
        forget_ppp_passwords(id.c_str());
    const std::string options =
        deletes ? ""
                : pppif_form_line(id.c_str(), *found->ppp, status_.config.ports(),
                                  posted_fields(c.words));
    return write(c, {change_line(id, options)},
                 [this, id, done] { return status_.link_info(id.c_str(), done); });
}

} // namespace tarv_os
