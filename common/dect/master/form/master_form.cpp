#include "common/dect/master/form/master_form.h"

#include "common/dect/master/context/master_context.h"
#include "common/dect/master/peers/mirror_link.h"
#include "common/dect/master/peers/mobility_link.h"
#include "common/dect/master/trunks/trunk_table.h"
#include "common/lib/str.h"
#include "common/os/hidden_password.h"
#include "common/os/kernel.h"

namespace tarv_os {

static bool has(arguments words, const char* option) {
    return str::args_value(words, option);
}

// ---- The document

static const char* state_of(const master_context& master, const trunk_line& line) {
    if (!line.trunk)
        return "n.a.";
    switch (line.trunk->state) {
    case trunk_line_state::unknown:
    case trunk_line_state::down:
        return "Down";
    case trunk_line_state::active:
        return master.role.acting() ? "Active" : "Up";
    case trunk_line_state::up:
        return "Up";
    case trunk_line_state::standby:
        return "Standby";
    }
    return "";
}

static void write_trunk(const master_context& master, const trunk_line& line, xml_io& xml,
                        xml_io::index info) {
    const xml_io::index trunk = xml.add_tag(info, "trunk");
    if (line.number)
        xml.add_attrib_unsigned(trunk, "number", line.number);
    xml.add_flag(trunk, "primary", line.primary);
    xml.add_attrib(trunk, "desc", line.description);
    xml.add_attrib_ip(trunk, "ip", line.addr);
    xml.add_attrib_unsigned(trunk, "local-port", line.local_port);
    xml.add_attrib_unsigned(trunk, "gk-port", line.gk_port);
    xml.add_attrib(trunk, "state", state_of(master, line));
    if (!line.password.empty())
        xml.add_attrib(trunk, "password", hidden_password);
}

static std::string modes_of_device() {
    return kernel::get_mode("CPU", "ADMIN").value_or("") +
           kernel::get_mode("PROVISION", "ACTIVE").value_or("");
}

packet master_form::xml_info(arguments words, const write_options& options) {
    xml_io xml;
    const xml_io::index info = xml.add_tag(xml_io::none, "info");
    xml.add_flag(info, "trunks", words.empty() ? last_had_trunks_ : has(words, "/trunks"));
    options(xml, info);
    xml.add_attrib(info, "mm-pwd", master_.mobility.has_password() ? hidden_password : "");
    xml.add_flag(info, "mm-allowed", master_.role.may_join_mobility_master());
    xml.add_flag(info, "admin-pwd", !master_.users.admin_password().empty());
    master_.mobility.write_xml(xml, info);
    xml.add_flag(info, "pri-no-connection", master_.role.taken_over());
    xml.add_flag(info, "ldap-not-synchronized", !master_.directory.up());
    for (const trunk_line& line : master_.trunks.configuration())
        write_trunk(master_, line, xml, info);
    xml.add_flag(info, "switch-pri", master_.trunks.may_switch_back());
    xml.add_attrib(info, "manufacturer_name", kernel::get_manufacturer());
    xml.add_attrib(info, "modes", modes_of_device());
    xml.add_flag(info, "srtp", master_.users.settings().uses_srtp());
    master_.mirror.write_xml(xml, info);
    return xml.encode();
}

// ---- A submitted form

// With "/userlevel" the user may only view the form, so buttons have no effect.
bool master_form::handle_button(arguments words) {
    const bool may_act = !has(words, "/userlevel");
    if (has(words, "/switch-pri")) {
        if (may_act && master_.trunks.may_switch_back())
            master_.trunks.switch_to_primary();
        return true;
    }
    last_had_trunks_ = has(words, "/trunks");
    if (!has(words, "/activate-mirror"))
        return false;
    if (may_act && master_.mirror.exists())
        master_.mirror.activate();
    return true;
}

void master_form::begin() {
    row_ = {};
    rows_written_ = 0;
    const trunk_table::lines& configured = master_.trunks.configuration();
    numbered_.assign(configured.begin(), configured.end());
}

void master_form::row_field(arguments group, config_lines& lines) {
    constexpr size_t longest_text = 31;
    const std::string_view field = group[0];
    const char* const value = group.size() > 1 ? group[1] : "";
    const auto number = [&] { return static_cast<uint16_t>(str::to_unsigned(value)); };
    if (field == "/trunk.desc")
        row_.description = str::copy_utf8(str::url_decode(value), longest_text);
    else if (field == "/trunk.password")
        row_.password = str::copy_utf8(str::url_decode(value), longest_text);
    else if (field == "/trunk.primary")
        row_.primary = true;
    else if (field == "/trunk.ip")
        row_.addr = str::to_ip(value).address;
    else if (field == "/trunk.local-port")
        row_.local_port = number();
    else if (field == "/trunk.gk-port")
        row_.gk_port = number();
    else if (field == "/trunk.number")
        row_.number = number();
    else if (field == "/trunk.end")
        finish_row(std::exchange(row_, {}), lines);
    else if (field == "/mm-pwd" && str::view(value) != hidden_password)
        master_.mobility.set_password(str::url_decode(value));
}

void master_form::finish_row(trunk_line row, config_lines& lines) {
    if (ip_addr_is_any(row.addr)) {
        if (!rows_written_)
            lines.rem += " /trunks ";
        if (row.number)
            store_trunk_password(row.number, "");
        return;
    }
    if (!row.number)
        row.number = free_trunk_number(numbered_, row.primary ? 2 : 1);
    lines.add += lib_string("%s%a,%u,%u,%u,%E", rows_written_++ ? ":" : " /trunks ", row.addr,
                            row.local_port, row.gk_port, row.primary, row.description);
    if (!row.password.empty())
        lines.add += lib_string(",%u", row.number);
    if (row.password != hidden_password) {
        store_trunk_password(row.number, row.password);
        if (!row.password.empty()) {
            master_.trunks.set_password(row.number, row.password);
            master_.trunks.apply_configuration();
        }
    }
    numbered_.push_back(std::move(row));
}

} // namespace tarv_os
