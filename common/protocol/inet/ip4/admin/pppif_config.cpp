#include "common/protocol/inet/ip4/admin/pppif_config.h"

#include "common/os/debug.h"
#include "common/os/hidden_password.h"
#include "common/os/module.h"
#include "common/os/vars.h"
#include "common/protocol/inet/ip4/admin/net_list.h"

namespace tarv_os {

const option_table<pppif_config> pppif_options{
    {"xtrace", &pppif_config::xtrace},
    {"trace", &pppif_config::trace},
    {"disable", &pppif_config::disable, listed_apart},
    {"listen", &pppif_config::listen},
    {"autodial", &pppif_config::autodial},
    {"cisco", &pppif_config::cisco},
    {"no-nat", &pppif_config::no_nat},
    {"no-dns", &pppif_config::no_dns},
    {"no-iphc", &pppif_config::no_iphc},
    {"keep-route", &pppif_config::keep_route},
    {"local", &pppif_config::local, listed_apart},
    {"remote", &pppif_config::remote, listed_apart},
    {"port", &pppif_config::port, listed_apart},
    {"ac-name", &pppif_config::ac_name},
    {"pptp-addr", &pppif_config::pptp_addr},
    {"pptp-if", &pppif_config::pptp_if},
    {"ccp", &pppif_config::ccp, listed_apart},
    {"bandwidth", &pppif_config::bandwidth},
    {"drain", &pppif_config::drain},
    {"mtu", &pppif_config::mtu},
    {"rt", &pppif_config::rt, listed_apart},
    {"dyndns-arg", &pppif_config::dyndns_arg},
    {"restart", &pppif_config::restart},
    {"name", &pppif_config::name},
    {"multicast", &pppif_config::multicast},
};

pppif_config read_pppif_config(arguments options, const ppp_ports& ports) {
    pppif_config config = pppif_options.parse(options);
    for (text* encoded : {&config.restart, &config.port, &config.ac_name, &config.rt,
                          &config.dyndns_arg, &config.name})
        if (*encoded)
            *encoded = str::url_decode(*encoded);
    config.local_link = ppp_link_end::read(config.local);
    config.remote_link = ppp_link_end::read(config.remote);
    config.ports = ppp_port_list::read(config.port, ports);
    config.compression = ppp_compression::read(config.ccp);
    return config;
}

// ---- Passwords

void store_ppp_password(const char* interface, const char* key, const std::string& password) {
    if (the_vars)
        the_vars->create(interface, key, -1, {password.c_str(), password.size() + 1},
                         vars_type::password);
}

void pppif_config::fetch_passwords(const char* interface, bool is_first_line) {
    for (const auto& [key, end] :
         {std::pair(ppp_local_key, &local_link), std::pair(ppp_remote_key, &remote_link)}) {
        if (const auto stored = the_vars ? the_vars->read(interface, key) : std::nullopt)
            end->password = stored->str();
        else if (is_first_line && !end->password.empty())
            store_ppp_password(interface, key, end->password);
    }
}

// ---- Ends of a link

namespace {

constexpr size_t longest_number = 29, longest_credential = 60;

struct link_field {
    const char* name;
    std::variant<std::string ppp_link_end::*, ip4_addr ppp_link_end::*, bool ppp_link_end::*,
                 uint16_t ppp_link_end::*>
        member;
    size_t longest = 0;
};

const link_field link_fields[] = {
    {"number-dial", &ppp_link_end::number_dial, longest_number},
    {"user", &ppp_link_end::user, longest_credential},
    {"password", &ppp_link_end::password, longest_credential},
    {"addr", &ppp_link_end::addr},
    {"number-orig", &ppp_link_end::number_orig, longest_number},
    {"multilink", &ppp_link_end::multilink},
    {"number-dial2", &ppp_link_end::number_dial2, longest_number},
    {"number-orig2", &ppp_link_end::number_orig2, longest_number},
    {"shortseqno", &ppp_link_end::shortseqno},
    {"fraglen", &ppp_link_end::fraglen},
};

void read_link_field(std::string& field, const std::string& value, size_t longest) {
    field = str::copy_utf8(value, longest);
}
void read_link_field(ip4_addr& field, const std::string& value, size_t) {
    field = ip4_addr::parse(value);
}
void read_link_field(bool& field, const std::string& value, size_t) {
    if (value == "1" || str::is_true(value))
        field = true;
    else if (value == "0" || value == "false" || value == "off")
        field = false;
}
void read_link_field(uint16_t& fraglen, const std::string& value, size_t) {
    if (const uint32_t length = str::to_unsigned(value); length > 31 && length <= 576)
        fraglen = static_cast<uint16_t>(length);
}

std::string link_field_text(const std::string& field) {
    return field;
}
std::string link_field_text(ip4_addr field) {
    return field.str();
}
std::string link_field_text(uint16_t field) {
    return std::to_string(field);
}
std::string link_field_text(bool field) {
    return field ? "1" : "0";
}

} // namespace

void ppp_link_end::set_field(str::view name, const std::string& value) {
    for (const link_field& field : link_fields)
        if (name == field.name)
            std::visit([&](auto member) { read_link_field(this->*member, value, field.longest); },
                       field.member);
}

ppp_link_end ppp_link_end::read(str::view text) {
    ppp_link_end end;
    const std::vector<std::string_view> items = str::split(text);
    for (size_t i = 0; i < std::min(items.size(), std::size(link_fields)); ++i)
        end.set_field(link_fields[i].name, str::url_decode(items[i]));
    return end;
}

// Writes the fields as text. Default values are left out.
std::string ppp_link_end::str() const {
    const ppp_link_end usual{.password = password};
    std::string text;
    for (const link_field& field : link_fields) {
        std::visit(
            [&](auto member) {
                if (this->*member != usual.*member)
                    text += str::url_encode(link_field_text(this->*member));
            },
            field.member);
        text += ',';
    }
    return text.substr(0, text.find_last_not_of(',') + 1);
}

std::string ppp_link_end::xml(const char* element) const {
    ppp_link_end shown = *this;
    shown.password = password.empty() ? "" : hidden_password;
    std::string xml = lib_string("<%s", element);
    for (const link_field& field : link_fields) {
        const bool is_addr = std::holds_alternative<ip4_addr ppp_link_end::*>(field.member);
        if (is_addr && !addr)
            continue;
        // A flag is "true" or "false" in a form, but "1" or "0" on a configuration line.
        const auto* flag = std::get_if<bool ppp_link_end::*>(&field.member);
        const std::string value =
            flag ? (shown.**flag ? "true" : "false")
                 : std::visit([&](auto member) { return link_field_text(shown.*member); },
                              field.member);
        xml += lib_string(" %s='%s'", field.name, str::xml_escape(value));
    }
    return xml + "/>";
}

// ---- Ports

ppp_ports::ppp_ports() {
    using enum ppp_port_kind;
    static constexpr port possible[] = {
        {"BRI1", isdn},    {"BRI2", isdn},    {"BRI3", isdn}, {"BRI4", isdn},   {"BRI5", isdn},
        {"BRI6", isdn},    {"BRI7", isdn},    {"BRI8", isdn}, {"PPPOE", pppoe}, {"PPPOE0", pppoe},
        {"PPPOE1", pppoe}, {"PPPOE2", pppoe}, {"PPTP", pptp}};
    for (const port& one : possible)
        if (modman::find(one.name))
            ports_.push_back(one);
}

const ppp_ports::port* ppp_ports::find(str::view name) const {
    const str::view other_name = name == "PPPOE" ? "PPPOE0" : name == "PPPOE0" ? "PPPOE" : "";
    for (const str::view wanted : {name, other_name})
        for (const port& one : ports_)
            if (wanted == one.name)
                return &one;
    return nullptr;
}

std::vector<const char*> ppp_ports::names_of(ppp_port_kind kind) const {
    std::vector<const char*> names;
    for (const port& one : ports_)
        if (one.kind == kind)
            names.push_back(one.name);
    return names;
}

std::string ppp_ports::xml() const {
    std::string xml;
    const std::vector<const char*> isdn = names_of(ppp_port_kind::isdn);
    for (const char* name : isdn)
        xml += lib_string("<x id='%s' type='isdn' rate='basic'/>", name);
    if (isdn.size() > 1)
        xml += lib_string("<x id='BRI1...%u' type='isdn' rate='basic' group='true'/>", isdn.size());
    for (const char* name : names_of(ppp_port_kind::pppoe))
        xml += lib_string("<x id='%s' type='pppoe'/>", name);
    for (const char* name : names_of(ppp_port_kind::pptp))
        xml += lib_string("<x id='%s' type='pptp'/>", name);
    return xml;
}

void ppp_port_list::add(str::view name, int channel, const ppp_ports& ports) {
    constexpr size_t most_ports = 8;
    const ppp_ports::port* port = ports.find(name);
    if (!port)
        return debug::printf("ip_config: unknown port '%s'", name);
    if (!entries.empty() && (kind != ppp_port_kind::isdn || port->kind != kind))
        return debug::printf("ip_config: illegal port '%s'", name);
    kind = port->kind;
    if (entries.size() < most_ports)
        entries.push_back({port->name, channel});
}

ppp_port_list ppp_port_list::read(str::view text, const ppp_ports& ports) {
    ppp_port_list list;
    for (const std::string_view item : str::split(text))
        list.add(item.substr(0, item.find(':')),
                 item.ends_with(":b1")   ? 1
                 : item.ends_with(":b2") ? 2
                                         : 0,
                 ports);
    return list;
}

std::string ppp_port_list::str() const {
    std::string text;
    for (const auto& [name, channel] : entries)
        text += lib_string("%s%s%s", text.empty() ? "" : ",", name,
                           channel ? lib_string(":b%i", channel) : "");
    return text;
}

// ---- Compression

static constexpr std::pair<const char*, bool ppp_compression::*> compression_options[] = {
    {"mppe", &ppp_compression::mppe},
    {"stateless", &ppp_compression::stateless},
    {"key-40", &ppp_compression::key_40},
    {"key-128", &ppp_compression::key_128}};

void ppp_compression::set_option(str::view name, bool on) {
    for (const auto& [known, member] : compression_options)
        if (str::equal_nocase(name, known))
            this->*member = on;
}

std::vector<const char*> ppp_compression::options() const {
    std::vector<const char*> names;
    for (const auto& [name, member] : compression_options)
        if (this->*member)
            names.push_back(name);
    return names;
}

ppp_compression ppp_compression::read(str::view text) {
    ppp_compression read;
    if (!str::after_prefix(text, "mppe"))
        return read;
    read.mppe = true;
    for (const std::string_view item : str::split(text))
        read.set_option(item, true);
    read.key_40 |= !read.key_128;
    return read;
}

std::string ppp_compression::str() const {
    std::string text;
    for (const char* name : mppe ? options() : std::vector<const char*>())
        text += lib_string("%s%s", text.empty() ? "" : ",", name);
    return text;
}

} // namespace tarv_os
