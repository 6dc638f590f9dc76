#include "common/dect/users/entry_merger.h"

#include "common/dect/users/credentials.h"
#include "common/dect/users/directory_link.h"
#include "common/dect/users/handsets/handset_table.h"
#include "common/dect/users/system_object.h"
#include "common/dect/users/user_entry.h"
#include "common/dect/users/users_context.h"

namespace tarv_os {

static void fill(dectuser& user, user_entry& read) {
    user.usn = read.usn;
    user.password = std::move(read.password);
    user.address = {};
    user.address.cn = read.cn;
    user.address.dn = read.dn;
    if (!read.e164.empty())
        user.address.set_e164(read.e164);
    user.address.h323 = ucs2_text::from_utf8(read.h323);
    user.auth = std::move(read.auth);
    user.admin = read.admin;
    user.critical = read.critical;
    user.hot_desk = read.hot_desk;
    user.repsrc = std::move(read.repsrc);
    user.pbx_values = std::move(read.pbx_values);
}

// Updates a user from an entry. Returns what is new for the user's handset, as bits of
// handset_change.
static uint16_t update_user(dectuser_table& users, dectuser& user, user_entry& read) {
    const endpoint_addr address = user.address;
    const std::string password = user.password;
    const text auth = user.auth;
    users.change(user, [&](dectuser& changed) { fill(changed, read); });

    using namespace handset_change;
    return static_cast<uint16_t>((user.password != password ? user_password : 0) |
                                 (user.address.number != address.number ? user_number : 0) |
                                 (user.address.h323 != address.h323 ? user_h323 : 0) |
                                 (user.auth != auth ? user_password | user_number | user_h323 : 0));
}

static void merge_user(users_context& database, user_entry read) {
    if (!read.guid)
        return;
    dectuser* user = database.users.find(*read.guid);
    if (read.deleted || read.cn.empty() || read.handsets.empty()) {
        if (user)
            database.handsets.remove_user(*user);
        return database.users.remember_foreign_entry(*read.guid, read.deleted ? "" : read.cn);
    }
    database.users.remember_foreign_entry(*read.guid, "");
    if (const dectuser* holder = database.users.find_cn(read.cn); holder && holder != user)
        return; // two users never share a long name

    std::unique_ptr<dectendpoint> handset = std::move(read.handsets.back());
    read.handsets.pop_back();
    for (const auto& surplus : read.handsets)
        database.directory.remove_value(read.cn, surplus->directory_value().c_str());

    uint16_t changes = 0;
    if (user) {
        changes = update_user(database.users, *user, read);
    } else {
        auto added = std::make_unique<dectuser>();
        added->guid = *read.guid;
        fill(*added, read);
        user = &database.users.add(std::move(added));
    }
    database.handsets.replace(*user, std::move(handset), changes);
}

void read_missing_passwords(users_context& database) {
    for (const auto& [id, user] : database.users.all()) {
        if (!user->password.empty())
            continue;
        if (const auto value = find_user_value(user->pbx_values); value != user->pbx_values.end())
            user->password = stored_password(*value, database.secrets);
        if (!user->password.empty() && user->handset && !user->handset->ipei.empty())
            database.handsets.report_changed(*user->handset, handset_change::user_password);
    }
}

void merge_entry(users_context& database, const ldap_entry& entry) {
    if (entry.value("cn") == "_ADMIN_")
        database.secrets.follow(entry);
    else if (database.system.is(entry))
        database.system.follow(entry);
    else
        merge_user(database, user_entry::read(database, entry));
    for (const std::string& cn : database.users.take_refused())
        database.directory.read_again(cn);
    for (const std::string& cn : database.handsets.take_claimants())
        database.directory.read_again(cn);
}

} // namespace tarv_os
