// Imports objects from the XML that user_element.cpp writes in the stored view.
#include "common/pbx/admin/admin_entry.h"
#include "common/pbx/admin/duplicates.h"
#include "common/pbx/admin/pbx_secrets.h"
#include "common/pbx/admin/user_element.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/record/record_xml.h"
#include "common/pbx/users/pbx_user.h"
#include "common/pbx/users/user_presence.h"
#include "common/pbx/users/user_table.h"

namespace tarv_os {

static const char* import_admin_entry(pbx_api& pbx, xml_body_element element) {
    admin_record record{element.text_attribute("h323"), pbx.store().admin().secrets};
    const stored_secrets given = read_record<stored_secrets>(element);
    if (given.key && given.pwd &&
        (given.key != record.secrets.key || given.pwd != record.secrets.pwd))
        record.secrets = given;
    for (const xml_body_element child : element.children()) {
        if (!has_valid_networks(child))
            return pbx_invalid_network;
        record.read_child(child);
    }
    directory_write write = admin_entry_write(std::move(record));
    const auto id = guid_of_hex(element.attribute("guid"));
    if (id && !pbx.users().find_user_by_guid(*id)) {
        ldap_mods& mods = write.request.as<ldap_event_tarv_add_replace>()->mods;
        mods.insert(mods.begin(), user_record{.guid = *id}.guid_mod());
    }
    pbx.store().write(std::move(write));
    return nullptr;
}

// Reads an exported user, except for the password.
static user_record read_exported_user(xml_body_element element) {
    ldap_entry entry;
    for (const std::string& name : user_record::attribute_names())
        if (const text value = element.attribute(name.c_str()); value && name != "guid")
            entry.attributes.push_back({name, value.c_str()});
    user_record record = user_record::read(entry);
    record.guid = guid_of_hex(element.attribute("guid")).value_or(guid());
    read_record(element, record);
    record.password.reset();
    record.other_attributes.clear();
    for (const xml_body_element child : element.children())
        record.read_child(child, child.source());

    // An export also contains values that the PBX derives itself. Leave them out.
    record.unlist_derived_devices();
    for (presence_record& each : record.presence)
        if (each.contact == user_presence::phones || each.contact == user_presence::chats)
            each.status = presence::unset;
    return record;
}

static std::optional<stored_password> imported_password(pbx_api& pbx, xml_body_element element,
                                                        const user_record* before) {
    const text password = element.attribute("pwd");
    if (password != hidden_password)
        return pbx.secrets().encipher(password);
    if (const text stored = element.attribute("pwdx"))
        return bytes_of_hex<stored_password>(stored);
    return before ? before->password : std::nullopt;
}

static void keep_unexported_values(user_record& record, const user_record& before) {
    if (str::contains(record.phone, hidden_password))
        record.phone = before.phone;
    record.rep = before.rep;
    record.phys = before.phys;
    record.other_attributes = before.other_attributes;
    if (std::erase(record.devices, device_record{.hw = before.hw_id}))
        record.hw_id = before.hw_id;
}

const char* import_object(pbx_api& pbx, xml_body_element element) {
    if (!is_open_for_changes(pbx))
        return pbx_not_started;
    if (!element.is("user") || element.attribute("cn").empty())
        return "cn Missing";
    if (element.attribute("cn") == admin_cn)
        return import_admin_entry(pbx, element);

    user_record record = read_exported_user(element);
    const pbx_user* of_guid = pbx.users().find_user_by_guid(record.guid);
    const user_record* of_name = pbx.store().latest(record.cn);
    const user_record* before = of_guid ? &pbx.store().latest(*of_guid) : of_name;
    if (is_reserved_cn(record.cn) || (of_guid && of_guid->is_reserved()))
        return "cn is reserved Name";
    if (of_name && of_name != before)
        return "cn already exists";
    if (of_name && !of_guid) // an export from another PBX, where the guid was different
        record.guid = of_name->guid;

    // A user who had a password must not come back without one.
    const text password = element.attribute("pwd");
    if (pbx_secrets::is_too_long(password.view()))
        return pbx_password_too_long;
    if (!password.empty()) {
        record.password = imported_password(pbx, element, before);
        if (!record.password)
            return pbx_password_not_set;
    }
    if (before)
        keep_unexported_values(record, *before);
    // An object that already holds the number keeps it. Import this one all the same: the export
    // may give the holder another number later.
    record.gives_way = has_duplicate(pbx, of_guid ? of_guid->cn() : record.cn, record);
    if (record.gives_way)
        keep_ids_of_holders(pbx, record);
    ldap_mods mods = record.write(before);
    if (record.guid != guid())
        mods.insert(mods.begin(), record.guid_mod());
    pbx.store().write({.request = ldap_event_tarv_add_replace{ldap_dn_of(record.cn), mods},
                       .cn = record.cn,
                       .user = std::move(record)});
    return nullptr;
}

} // namespace tarv_os
