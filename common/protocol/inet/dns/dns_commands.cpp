#include "common/protocol/inet/dns/dns_commands.h"

#include "common/lib/document/xml.h"
#include "common/protocol/inet/dns/dns_static.h"

namespace tarv_os {

constexpr size_t longest_dns_command_text = 8191;

constexpr char dns_help[] =
    "<result value=\"17\" title=\"LOCAL ERROR\">\r\n"
    "args:\r\n"
    "  'query' name rr-type\r\n"
    "     rr-type is a number. Common ones are ANY(0), A(1), NS(2), CNAME(5), SOA(6), PTR(12),\r\n"
    "     MX(15), TXT(16), AAAA(28), SRV(33), NAPTR(35)\r\n"
    "  'enum' number\r\n"
    "     number is a telephone number, entered with a leading plus\r\n"
    "examples:\r\n"
    "  mod cmd DNS0 query . 2\r\n"
    "     lists the root servers\r\n"
    "  mod cmd DNS0 query www.company.example 1\r\n"
    "     gives the addresses of a web server\r\n"
    "  mod cmd DNS0 enum +12025550123\r\n"
    "     tells where a telephone number can be reached\r\n"
    "  mod cmd DNS0 query 1.2.0.192.in-addr.arpa 12\r\n"
    "     gives the name of the host that has the address 192.0.2.1\r\n"
    "</result>\r\n";

bool dns_commands::handle(serial* sender, event& e) {
    return dispatch<&dns_commands::on_command, &dns_commands::on_config_result,
                    &dns_commands::on_query_result>(*this, e, sender);
}

void dns_commands::on_command(module_event_cmd& e, serial* sender) {
    constexpr size_t most_words = 1023;
    std::string line = e.data.copy_head(longest_dns_command_text).str();
    const command_words cut = lib_tokenize(line.data(), most_words);
    if (const answer text = writer_.busy() ? "ok" : run(cut.words, sender))
        module_.send(serial_ref(sender), module_event_cmd_result{.data = packet(*text)});
}

dns_commands::answer dns_commands::run(arguments words, serial* sender) {
    const auto is = [&](const char* name, size_t least_arguments) {
        return words.size() > least_arguments && str::view(words[0]) == name;
    };
    if (is("query", 2))
        return query(words[1], dns_type{str::to_unsigned(words[2])}, sender);
    if (is("xml-query", 0))
        return query(str::url_decode(str::args_value(words, "/search")),
                     dns_type{str::to_unsigned(str::args_value(words, "/rr-type"))}, sender);
    if (is("enum", 1)) {
        constexpr size_t longest_domain = 127;
        const std::optional<std::string> domain = dns_enum_domain(words[1]);
        return domain && domain->size() <= longest_domain ? query(*domain, dns_type::naptr, sender)
                                                          : "error\r\n";
    }
    if (is("cache", 1)) {
        if (str::view(words[1]) == "clear")
            cache_.clear();
        return str::view(words[1]) == "print" ? cache_.dump() : "ok\r\n";
    }
    if (is("form", 1))
        return form(words, sender);
    return is("xml-info", 0) ? xml_info(words) : dns_help;
}

// ---- Queries

dns_commands::answer dns_commands::query(str::view name, dns_type type, serial* sender) {
    askers_.emplace(++last_query_, sender);
    module_.send(module_, dns_event_query(name, last_query_, type));
    return {};
}

static std::string query_result_xml(const dns_event_query_result& e) {
    const struct {
        const char* element;
        const char* title;
        const packet_list& records;
    } sections[] = {{"answer_rrs", "Answer Records", e.answer_rrs},
                    {"ns_rrs", "Authoritative Nameserver Records", e.ns_rrs},
                    {"ar_rrs", "Additional Records", e.ar_rrs}};
    std::string xml =
        lib_string("<result val=\"%u\" title=\"%s\">\r\n", e.result, dns_result_name(e.result));
    for (const auto& [element, title, records] : sections) {
        const std::optional<std::string> lines = dns_rr_to_xml(records);
        if (!lines)
            return "Error";
        xml += lib_string("\r\n<%s title=\"%s\">\r\n%s</%s>\r\n", element, title, *lines, element);
    }
    xml += "\r\n</result>\r\n";
    return xml.size() > longest_dns_command_text ? "Error" : xml;
}

void dns_commands::on_query_result(dns_event_query_result& e, serial*) {
    if (const auto asker = askers_.extract(e.context))
        module_.send(asker.mapped(), module_event_cmd_result{.data = packet(query_result_xml(e))});
}

// ---- The form

std::string dns_commands::xml_info(arguments words) const {
    xml_io xml;
    const xml_io::index info = xml.add_tag(xml_io::none, "info");
    if (const str::view level = str::args_value(words, "/userlevel"); !level.empty())
        xml.add_attrib(info, "userlevel", level);
    const xml_io::index records = xml.add_tag(info, "rrs");
    if (const std::string lines = cache_.static_xml(); !lines.empty())
        xml.add_content(records, lines);
    return xml.encode().str();
}

dns_commands::answer dns_commands::form(arguments words, serial* sender) {
    if (!str::equal_nocase(str::args_value(words, "/op"), "OK") ||
        str::args_value(words, "/userlevel"))
        return "ok";
    writer_.write(module_, sender,
                  {lib_string("change %s%s%s", module_.owner()->instance_name(),
                              dns_static_options(words), module_.trace ? " /trace" : "")});
    return {};
}

void dns_commands::on_config_result(module_event_config_result&, serial*) {
    if (writer_.count_result())
        writer_.answer(module_, packet("ok"));
}

} // namespace tarv_os
