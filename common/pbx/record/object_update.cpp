#include "common/pbx/record/object_update.h"

namespace tarv_os {

void written_elements::restore(ldap_mods& mods) const {
    for (ldap_mod& mod : mods)
        if (const auto written = by_own_text_.find(mod.value); written != by_own_text_.end())
            mod.value = written->second;
}

void pbx_object_update::apply_to(user_record& record, const user_settings& inherited) const {
    const auto take = []<class Field>(Field& field, const std::optional<Field>& wanted) {
        if (wanted)
            field = *wanted;
    };
    if (email) {
        const bool had_marker = record.h323_email;
        record.set_email_text(*email);
        record.h323_email |= had_marker;
    }
    record.settings.change(settings, inherited);

    take(record.cn, cn);
    take(record.dn, dn);
    take(record.h323, h323);
    take(record.e164, e164);
    take(record.hw_id, hw_id);
    take(record.h323_email, h323_email);
    take(record.loc, loc);
    take(record.node, node);
    take(record.fake, fake);
    take(record.text, text);
    take(record.url, url);
    take(record.type, type);
    take(record.gi, gi);
    take(record.local, local);
    take(record.admin, admin);
    take(record.admin_node, admin_node);
    take(record.admin_pbx, admin_pbx);
    take(record.critical, critical);
    take(record.hide, hide);
    take(record.no_dev, no_dev);
    take(record.config, config);
    take(record.pseudo, pseudo);

    take(record.groups, groups);
    take(record.diversions, diversions);
    take(record.forks, forks);
    take(record.others, others);
    take(record.devices, devices);
    take(record.profiles, profiles);
    take(record.allows, allows);
    take(record.presence, presence);
    take(record.wakeups, wakeups);
    take(record.phone, phone);
    take(record.rep, rep);
    take(record.phys, phys);
}

} // namespace tarv_os
