#include "common/dect/users/user_entry.h"

#include "common/dect/handset_checks.h"
#include "common/dect/users/credentials.h"
#include "common/dect/users/gw_value.h"
#include "common/dect/users/handsets/handset_table.h"
#include "common/dect/users/users_context.h"
#include "common/lib/document/xml_body.h"

namespace tarv_os {

static octets bytes_of(const text& hexadecimal, size_t most) {
    std::vector<uint8_t> bytes(most);
    const size_t size = str::hex_to_bytes(hexadecimal, bytes);
    return size ? octets(bytes.data(), size) : octets();
}

// Drops invalid data of a stored handset, with everything that depends on them.
static std::unique_ptr<dectendpoint> read_handset(handset_table& handsets, const gw_value& gw,
                                                  std::string_view value) {
    constexpr size_t max_subscription = 32;
    constexpr size_t max_cipher_key = 16;
    dectendpoint::source from{.display_name = gw.dsp,
                              .authentication_code = gw.ac,
                              .fc = gw.fc,
                              .directory_value = value,
                              .master_id = gw.master_id};
    std::string ipei(gw.ipei);
    if (dect_ipei_check(ipei) == dect_check::ok) {
        from.ipei = ipei;
        from.subscription = bytes_of(gw.subs, max_subscription);
        if (gw.cki.empty() || dect_cki_check(gw.cki) == dect_check::ok) {
            from.cki = gw.cki;
            from.cipher_key = bytes_of(gw.ciph, max_cipher_key);
        }
    }
    from.user_assigned = gw.user_assigned && !from.ipei.empty() && !from.subscription.empty();
    return handsets.make(from);
}

std::vector<std::string>::const_iterator
find_user_value(const std::vector<std::string>& pbx_values) {
    return std::ranges::find_if(pbx_values, [](const std::string& value) {
        return !!xml_body_reader(xml_io::unlimited_nodes(), value).root("user");
    });
}

std::string stored_password(std::string_view user_value, const credentials& secrets) {
    const xml_body_reader document(xml_io::unlimited_nodes(), user_value);
    return secrets.decipher(document.root("user").text_attribute("pwd"));
}

static void read_user_value(std::string_view value, const credentials& secrets, user_entry& into) {
    const xml_body_reader document(xml_io::unlimited_nodes(), value);
    const xml_body_element user = document.root("user");
    into.password = secrets.decipher(user.text_attribute("pwd"));
    into.admin = dect_rights_from_name(user.text_attribute("admin"));
    into.critical = !!user.attribute("critical");
}

static void read_pbx_value(const users_context& database, const std::string& value,
                           user_entry& into) {
    const std::optional<gw_value> gw = gw_value::read(value);
    if (gw && gw->name == database.system_name.value()) {
        into.handsets.push_back(read_handset(database.handsets, *gw, value));
        into.hot_desk |= gw->hot_desk;
        return;
    }
    into.pbx_values.push_back(value);
}

// Entries from other directories name the handset and its code in attributes of their own.
static void apply_own_attributes(const ldap_entry& entry, user_entry& to) {
    std::string ipei(entry.value("ipei"));
    if (dect_ipei_check(ipei) != dect_check::ok)
        ipei.clear();
    const std::string_view code = entry.value("authCode");
    const std::string_view shown = entry.value("asab_pbx_dsp");
    const bool shows_name = !to.dn.empty() && shown.empty();
    if (to.dn.empty())
        to.dn = shown;
    for (const auto& handset : to.handsets) {
        if (shows_name && handset->display_name.empty())
            handset->display_name = str::copy_utf8(to.dn, gw_value::max_display_text);
        if (!ipei.empty() && handset->ipei != ipei)
            handset->change_ipei(ipei);
        if (!code.empty())
            handset->authentication_code = str::copy(code, gw_value::max_code);
    }
}

user_entry user_entry::read(const users_context& database, const ldap_entry& entry) {
    user_entry read;
    const std::string_view id = entry.value("guid");
    if (id.size() == std::tuple_size<tarv_os::guid>())
        std::ranges::copy(id, read.guid.emplace().begin());
    read.usn = str::to_unsigned(entry.value("usn"), 10);
    read.deleted = entry.is_deleted();
    read.cn = entry.value("cn");
    read.dn = entry.value("dn");
    read.e164 = entry.value("e164");
    read.h323 = entry.value("h323");
    if (const std::string_view auth = entry.value("auth"); !auth.empty())
        read.auth = auth;
    read.repsrc = entry.value("repsrc");
    for (const ldap_attribute& attribute : entry.attributes)
        if (str::equal_nocase(attribute.name, "pbx"))
            read_pbx_value(database, attribute.value, read);
    if (const auto user = find_user_value(read.pbx_values); user != read.pbx_values.end())
        read_user_value(*user, database.secrets, read);
    if (const std::string_view password = entry.value("password"); !password.empty())
        read.password = str::copy(password, credentials::max_user_password);
    apply_own_attributes(entry, read);
    return read;
}

} // namespace tarv_os
