#include "common/dect/users/user_listing.h"

#include "common/dect/handset_checks.h"
#include "common/dect/location_provider.h"
#include "common/dect/users/dectuser_table.h"
#include "common/dect/users/gw_value.h"
#include "common/dect/users/handsets/handset_table.h"
#include "common/dect/users/users_context.h"
#include "common/lib/document/xml_body.h"
#include "common/os/hidden_password.h"

namespace tarv_os {

// ---- Pages

static void write_gw(const users_context& database, dectendpoint& handset, xml_body_node user) {
    const xml_body_node gw = user.add("gw")
                                 .attribute("ipei", handset.ipei)
                                 .attribute("dsp", handset.display_name)
                                 .attribute("ac", handset.authentication_code)
                                 .text_if_any("subs", lib_string("%H", handset.subscription))
                                 .flag("early-encryption", !handset.cki.empty())
                                 .text_if_any("cki", handset.cki)
                                 .text_if_any("ciph", lib_string("%H", handset.cipher_key))
                                 .attribute("master-id", handset.get_master_id())
                                 .flag("user-assigned", handset.is_user_assigned())
                                 .attribute("fc", handset.fc)
                                 .flag("subscribing", handset.is_subscribing());
    database.monitors.notify(&dectusers_monitor::write_handset_extras, handset, gw.document(),
                             gw.index());
    const ip_addr pbx =
        database.device.master ? database.device.master->pbx_of(handset.ipei) : ip_addr();
    if (!ip_addr_is_any(pbx))
        user.attribute("reg", lib_string("%a", pbx));
}

static const char* sort_value(const xml_io& document, std::string_view key) {
    constexpr std::string_view of_handset = "gw/";
    constexpr xml_io::index user = 0;
    const auto gw = document.get_tag(user, "gw");
    if (key.starts_with(of_handset) && gw != xml_io::none)
        if (const char* found =
                document.get_attrib(gw, std::string(key.substr(of_handset.size())).c_str()))
            return found;
    return document.get_attrib(user, std::string(key).c_str());
}

void write_user_xml(const users_context& database, const dectuser& user, const char* sort_key,
                    packet& into) {
    xml_io document;
    const xml_body_node element = xml_body_node(document, xml_io::none).add("user");
    element.text_if_any("cn", user.address.cn)
        .text_if_any("dn", user.address.dn)
        .attribute("guid", lib_string("%H", user.guid))
        .attribute("usn", lib_string("%u", user.usn))
        .text_if_any("e164", user.address.number.digits())
        .text_if_any("h323", user.address.h323.utf8())
        .text_if_any("pwd", user.password.empty() ? "" : hidden_password)
        .attribute("auth", user.auth)
        .text_if_any("admin", user.admin == dect_rights::none ? "" : dect_rights_name(user.admin));
    if (user.critical)
        element.attribute("critical", "on");
    element.text_if_any("repsrc", user.repsrc).flag("mihotdesk", user.hot_desk);
    if (user.handset)
        write_gw(database, *user.handset, element);
    if (const char* value = sort_key ? sort_value(document, sort_key) : nullptr)
        element.attribute("sort", std::string(value));
    document.encode(into);
    into.put_tail(byte_view("\r\n"));
}

// ---- Exports

// Fields aren't quoted, so blanks replace the characters that would end a field or line.
static std::string export_field(std::string_view value) {
    std::string field(value);
    const auto ends_field = [](char c) { return str::is_one_of(c, ";\t\r\n"); };
    std::ranges::replace_if(field, ends_field, ' ');
    return field + ';';
}

void write_export_line(const dectuser& user, packet& into) {
    if (user.address.cn.empty())
        return;
    const std::string h323 = user.address.h323.utf8();
    const dectendpoint* handset = user.handset.get();
    const std::string_view shown = handset ? handset->display_name : std::string_view();
    const std::string_view ipei = handset ? handset->ipei : std::string_view();
    std::string line;
    for (const std::string_view value :
         {user.address.cn.view(), std::string_view(h323), user.address.number.digits(),
          user.address.dn.view(), user.auth.view(), shown, ipei})
        line += export_field(value);
    into.put_tail(byte_view(line + ";\r\n"));
}

void write_export(const users_context& database, std::string_view search, dect_rights reader,
                  packet& into) {
    for (const dectuser* user : database.users.select(search))
        if (reader == dect_rights::none || user->admin == dect_rights::none || reader < user->admin)
            write_export_line(*user, into);
}

// ---- Imports

static std::string new_authentication_code() {
    constexpr int digits = 4;
    std::string code;
    for (int i = 0; i < digits; ++i) {
        const uint32_t drawn = kernel::get_random() & 0xffff;
        code += static_cast<char>(
            '0' + (drawn + drawn / 10 % 10 + drawn / 100 % 10 + drawn / 1000 % 10) % 10);
    }
    return code;
}

struct import_field {
    std::string value; // value in UTF-8
    size_t raw_length = 0;
};

// A separator at the end of the line adds no field.
static std::vector<import_field> split_import_line(std::string_view line) {
    constexpr size_t most = 8;
    constexpr size_t longest = 255;
    std::vector<import_field> fields;
    while (!line.empty() && fields.size() < most) {
        const std::string_view raw = str::take_until(line, "\t;");
        const std::string_view kept = raw.substr(0, longest);
        const bool is_plain = kept.empty() || str::is_utf8(kept);
        fields.push_back(
            {is_plain ? std::string(kept) : str::latin1_to_utf8(kept, longest), raw.size()});
    }
    return fields;
}

import_result read_import_line(const users_context& database, std::string_view line,
                               dectuser& into) {
    constexpr size_t longest_name = 30;
    constexpr size_t longest_password = 23;
    enum place : size_t { long_name, h323, number, display_name, auth, shown, ipei, password, all };
    std::vector<import_field> fields = split_import_line(line);
    const size_t given = fields.size();
    fields.resize(all);

    const std::string& cn = fields[long_name].value;
    if (cn.empty())
        return import_result::no_long_name;
    if (cn.size() > longest_name)
        return import_result::long_name_too_long;
    if (cn.find_first_of(",\"") != cn.npos)
        return import_result::long_name_illegal;
    if (fields[h323].value.size() > longest_name)
        return import_result::h323_too_long;
    if (fields[number].raw_length > longest_name)
        return import_result::number_too_long;
    into.address.set_e164(fields[number].value);
    if (given < 2 || (given > number && !into.address.number.digit_count()))
        return import_result::no_number;
    if (fields[display_name].value.size() > longest_name)
        return import_result::display_name_too_long;
    if (fields[auth].value.size() > longest_name)
        return import_result::auth_too_long;
    if (fields[shown].value.size() > gw_value::max_display_text)
        return import_result::shown_too_long;
    std::string checked_ipei;
    const dect_check ipei_result = dect_read_ipei_field(fields[ipei].value, checked_ipei);
    if (ipei_result != dect_check::ok)
        return static_cast<import_result>(ipei_result);
    if (fields[password].value.size() > longest_password)
        return import_result::password_too_long;

    into.address.cn = cn;
    into.address.h323 = ucs2_text::from_utf8(fields[h323].value);
    into.address.dn = fields[display_name].value;
    into.auth = fields[auth].value;
    into.password = fields[password].value;
    const std::string code = new_authentication_code();
    into.handset = database.handsets.make(
        {.ipei = checked_ipei, .display_name = fields[shown].value, .authentication_code = code});
    into.handset->assign_to(into);
    return import_result::ok;
}

} // namespace tarv_os
