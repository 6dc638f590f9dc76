#include "common/pbx/registrar/admission.h"

#include "common/lib/str.h"
#include "common/pbx/admin/pbx_secrets.h"
#include "common/pbx/directory/user_store.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/registrar/peer_systems.h"
#include "common/pbx/settings/pbx_settings.h"
#include "common/pbx/users/pbx_user.h"
#include "common/pbx/users/user_identity.h"
#include "common/pbx/users/user_object.h"
#include "common/pbx/users/user_table.h"
#include "common/voip/alias_list.h"

namespace tarv_os {
namespace {

std::string text_of_alias(const alias_entry& alias) {
    return alias.type == alias_type::h323   ? str::ucs2_to_utf8(alias.name())
           : alias.type == alias_type::e164 ? alias.value
                                            : "";
}

pbx_user* find_by_alias_number(pbx_api& pbx, const std::string& digits) {
    const pbx_destination found =
        pbx.numbers().find(pbx.numbers().local(), party_number(party_number::unknown, digits));
    return found.rest.empty() ? found.object : nullptr;
}

// Searches by device, then by name, then by number.
admission identify(pbx_api& pbx, const std::vector<alias_entry>& aliases) {
    const user_table& users = pbx.users();
    const std::string standby = standby_name(pbx.settings().location);
    for (const alias_entry& alias : aliases)
        if (const std::string id = text_of_alias(alias);
            pbx_user* user = users.find_user_by_device(id))
            return {.user = user, .name = id, .hw = user->identity().find_device(id)->hw};
    for (const alias_type wanted : {alias_type::h323, alias_type::e164})
        for (const alias_entry& alias : aliases) {
            if (alias.type != wanted)
                continue;
            const std::string name = text_of_alias(alias);
            pbx_user* user = wanted == alias_type::e164 ? find_by_alias_number(pbx, name)
                             : name == standby          ? users.find(built_in::standby)
                                                        : users.find_user_by_h323(name);
            if (!user)
                continue;
            const user_identity& identity = user->identity();
            const device_record* device = identity.find_device(identity.h323());
            if (wanted == alias_type::e164 || !device)
                device = identity.devices().empty() ? nullptr : &identity.devices().front();
            return {.user = user, .name = name, .hw = device ? device->hw : ""};
        }
    return {.name = aliases.empty() ? "" : text_of_alias(aliases.front())};
}

// A standby accepts no other standby. The sender may be itself, if it has got the address of an
// active PBX that has failed, or searches for one. It would then send all phones away.
bool accepts_registrations(pbx_api& pbx, const pbx_user& user) {
    if (user.is_reserved())
        return &user == pbx.users().find(built_in::moh) ||
               (&user == pbx.users().find(built_in::standby) && !pbx.settings().is_standby());
    const pbx_pseudo_handler* type = user.object().handler();
    return !type || !type->common().no_registrations;
}

// Reserved objects and administrators' devices have no password of their own. If the PBX's password
// weren't needed, any endpoint could register as one of these.
bool needs_pbx_password(pbx_api& pbx, const admission& found) {
    if (found.user == pbx.users().find(built_in::unknown))
        return pbx.settings().reg_unknown_admin;
    const device_record* device = found.user->identity().find_device(found.hw);
    return found.user->is_reserved() || (device && device->admin);
}

// None if this PBX can't decrypt the stored password. With an empty one, a protocol stack would
// admit the endpoint without a password.
std::optional<std::string> password_for(pbx_api& pbx, const admission& found) {
    const pbx_secrets& secrets = pbx.secrets();
    if (needs_pbx_password(pbx, found)) {
        if (!secrets.password().empty())
            return std::string(secrets.password());
        if (pbx.store().admin().secrets.pwd)
            return std::nullopt;
    }
    const std::optional<stored_password>& stored = found.user->record().password;
    return stored ? secrets.decipher(*stored) : "";
}

} // namespace

admission admission::of(pbx_api& pbx, const packet& aliases) {
    const peer_systems& peers = pbx.peers();
    if (!pbx.users().find(built_in::unknown)) // the PBX isn't running
        return {};
    if (peers.master_registered())
        return {.elsewhere = peers.master_address()};

    admission found = identify(pbx, alias_list_entries(aliases));
    if (found.user && !accepts_registrations(pbx, *found.user))
        return {};
    if (!found.user && pbx.settings().reg_unknown)
        found.user = pbx.users().find(built_in::unknown);
    if (!found.user)
        return {};
    if (const pbx_user* other_pbx = peers.resolve_object(*found.user);
        other_pbx && !peers.is_pbx(*found.user))
        return {.elsewhere = peers.serving_address(*other_pbx).addr};

    const std::optional<std::string> password = password_for(pbx, found);
    if (!password)
        return {};
    found.password = *password;
    return found;
}

} // namespace tarv_os
