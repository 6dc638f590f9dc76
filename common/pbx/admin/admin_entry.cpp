#include "common/pbx/admin/admin_entry.h"

#include "common/pbx/admin/pbx_secrets.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/record/pbx_filter.h"
#include "common/pbx/users/pbx_user.h"
#include "common/pbx/users/user_table.h"

namespace tarv_os {

std::vector<filter_record> all_filters(pbx_api& pbx) {
    std::vector<filter_table::filter_ref> referred;
    for (const pbx_user& user : pbx.users().all())
        for (const auto& name : {user.record().settings.filter, user.record().settings.cd_filter})
            referred.push_back(pbx.filters().acquire(name.value_or("")));
    return pbx.filters().records();
}

admin_record next_admin_record(pbx_api& pbx) {
    admin_record record = pbx.store().admin();
    record.secrets = pbx.secrets().seal(record.secrets);

    for (const filter_record& filter : all_filters(pbx))
        if (!std::ranges::count(record.filters, filter.name, &filter_record::name))
            record.filters.push_back(filter);
    std::ranges::stable_sort(record.filters, {}, &filter_record::name);
    for (filter_record& filter : record.filters) {
        filter_record ordered{filter.name};
        filter_table::add_destinations(ordered, filter);
        filter = std::move(ordered);
    }
    return record;
}

directory_write admin_entry_write(admin_record record) {
    return {.request = ldap_event_tarv_add_replace{ldap_dn_of(admin_cn), record.write()},
            .cn = std::string(admin_cn),
            .admin = std::move(record)};
}

const char* set_passwords(pbx_api& pbx, object_update_pending* requester,
                          const admin_update& update) {
    if (!is_open_for_changes(pbx))
        return pbx_not_started;
    pbx_secrets& secrets = pbx.secrets();
    if (!update.kerberos_password.value_or("").empty() && !secrets.has_key() && !update.password)
        return pbx_password_not_set;
    if (update.filters &&
        !std::ranges::all_of(*update.filters, filter_record::is_name, &filter_record::name))
        return "wrong name";

    admin_record record = next_admin_record(pbx);
    const bool enters_password = update.password && !secrets.has_key();
    if (enters_password && !record.secrets.key) {
        secrets.create(*update.password);
    } else if (enters_password) {
        if (!secrets.open(record.secrets, *update.password))
            return "wrong password";
        secrets.mark_synchronised();
        if (!update.kerberos_password && !update.filters && !update.access) { // nothing to write
            if (requester)
                requester->update_done(true);
            return nullptr;
        }
    }

    record.h323 = "pbx-admin";
    record.secrets = secrets.seal(record.secrets, update.password, update.kerberos_password);
    record.filters = update.filters.value_or(record.filters);
    record.access = update.access.value_or(record.access);
    directory_write write = admin_entry_write(std::move(record));
    update.elements.restore(write.request.as<ldap_event_tarv_add_replace>()->mods);
    write.applied = object_update_pending::completion(requester);
    pbx.store().write(std::move(write));
    return nullptr;
}

} // namespace tarv_os
