#include "common/pbx/record/object_update.h"

namespace tarv_os {

void written_elements::restore(ldap_mods& mods) const {
    for (ldap_mod& mod : mods)
        if (const auto written = by_own_text_.find(mod.value); written != by_own_text_.end())
            mod.value = written->second;
}

void pbx_object_update::apply_to(user_record& record, const user_settings& inherited) const {
    const auto set = []<class Field>(Field& field, const std::optional<Field>& wanted) {
        if (wanted)
            field = *wanted;
    };
    if (email) {
        const bool had_marker = record.h323_email;
        record.set_email_text(*email);
        record.h323_email |= had_marker;
    }
    record.settings.change(settings, inherited);

    set(record.cn, cn);
    set(record.dn, dn);
    set(record.h323, h323);
    set(record.e164, e164);
    set(record.hw_id, hw_id);
    set(record.h323_email, h323_email);
    set(record.loc, loc);
    set(record.node, node);
    set(record.fake, fake);
    set(record.text, text);
    set(record.url, url);
    set(record.type, type);
    set(record.gi, gi);
    set(record.local, local);
    set(record.admin, admin);
    set(record.admin_node, admin_node);
    set(record.admin_pbx, admin_pbx);
    set(record.critical, critical);
    set(record.hide, hide);
    set(record.no_dev, no_dev);
    set(record.config, config);
    set(record.pseudo, pseudo);

    set(record.groups, groups);
    set(record.diversions, diversions);
    set(record.forks, forks);
    set(record.others, others);
    set(record.devices, devices);
    set(record.profiles, profiles);
    set(record.allows, allows);
    set(record.presence, presence);
    set(record.wakeups, wakeups);
    set(record.phone, phone);
    set(record.rep, rep);
    set(record.phys, phys);
}

} // namespace tarv_os
