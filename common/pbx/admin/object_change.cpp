#include "common/pbx/admin/object_change.h"

#include "common/pbx/admin/duplicates.h"
#include "common/pbx/admin/pbx_secrets.h"
#include "common/pbx/directory/user_store.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/record/record_xml.h"
#include "common/pbx/users/number_plan.h"
#include "common/pbx/users/pbx_user.h"
#include "common/pbx/users/user_table.h"
#include "common/pbx/users/user_templates.h"

namespace tarv_os {

admin_rights admin_rights::of(const user_record& administrator) {
    return {administrator.admin, administrator.admin_node, administrator.admin_pbx};
}

std::function<void(bool)> object_update_pending::completion(object_update_pending* requester) {
    if (!requester)
        return {};
    ++*requester->under_way_;
    return [requester, alive = std::weak_ptr(requester->under_way_)](bool ok) {
        if (alive.expired())
            return;
        --*requester->under_way_;
        requester->update_done(ok);
    };
}

bool is_open_for_changes(pbx_api& pbx) {
    return pbx.store().connected();
}

namespace {

constexpr const char* invalid_cn = "Invalid CN";
constexpr const char* invalid_guid = "Invalid GUID";
constexpr const char* reserved_name = "cn is reserved Name";
constexpr const char* insufficient_rights = "Unsufficient rights";

// ---- Rights

bool may_touch(pbx_api& pbx, const admin_rights& rights, const user_record& object) {
    const auto within = [&](const std::string& confined_to, const std::string& place) {
        return confined_to.empty() ||
               confined_to == (place.empty() ? pbx.numbers().local().name() : place);
    };
    return rights.level == admin_level::none ||
           (within(rights.node, object.node) && within(rights.location, object.loc) &&
            !(rights.level >= admin_level::non_critical && object.critical));
}

// An administrator's password gives access to their rights. If these also hold at other places than
// our own, they count as more, unless they only allow viewing.
bool has_more_rights(const user_record& administrator, const admin_rights& own) {
    using enum admin_level;
    const bool reaches_further = (!own.node.empty() && own.node != administrator.admin_node) ||
                                 (!own.location.empty() && own.location != administrator.admin_pbx);
    return administrator.admin != none &&
           administrator.admin < (reaches_further ? view : own.level);
}

bool may_set(const admin_rights& rights, const pbx_object_update& update,
             const user_record* object) {
    using enum admin_level;
    const admin_level level = rights.level;
    const bool takes_over = update.pwd && object && has_more_rights(*object, rights);
    if (level > full && (update.admin || update.admin_node || update.admin_pbx || takes_over))
        return false;
    if (level >= non_critical && update.critical.value_or(false))
        return false;
    return level < cf_grp || !(update.h323 || update.e164 || update.hw_id ||
                               update.settings.filter || update.settings.cd_filter);
}

// ---- A modification

class modification {
public:
    modification(pbx_api& pbx, const pbx_object_update& update) : pbx_(pbx), update_(update) {}

    const char* prepare(const admin_rights& rights);
    void send(object_update_pending* requester);

private:
    const char* find_object();
    const char* check_name() const;

    pbx_api& pbx_;
    const pbx_object_update& update_;
    // The object as last written to the directory; null if new.
    const user_record* before_ = nullptr;
    std::string own_cn_; // the object's current name in the PBX
    enum class found_by : uint8_t { reference, guid, cn } found_by_ = found_by::reference;
    user_record record_;
};

const char* modification::prepare(const admin_rights& rights) {
    if (const char* error = find_object())
        return error;
    if (before_) {
        const pbx_user* in_force = pbx_.users().find_user_by_guid(before_->guid);
        if (pbx_.store().pending().is_being_deleted(
                entry_key(before_->guid, in_force ? in_force->cn() : before_->cn)))
            return found_by_ == found_by::cn ? invalid_cn : invalid_guid;
        record_ = in_force ? in_force->next_record() : *before_;
    }
    update_.apply_to(record_, inherited_settings(record_, finder_of(pbx_.templates())));
    if (before_ && !update_.devices)
        record_.devices = pbx_.store().devices_held(*before_);
    // Keep the new name of an object that was found by its old one while a rename is pending.
    if (before_ && found_by_ == found_by::cn)
        record_.cn = before_->cn;

    if (const char* error = check_name())
        return error;
    if (update_.pwd && !pbx_.secrets().has_key())
        return pbx_password_not_set;
    if (update_.pwd && pbx_secrets::is_too_long(*update_.pwd))
        return pbx_password_too_long;
    if ((before_ && !may_touch(pbx_, rights, *before_)) || !may_set(rights, update_, before_))
        return insufficient_rights;
    if (update_.pwd)
        record_.password =
            update_.pwd->empty() ? std::nullopt : pbx_.secrets().encipher(*update_.pwd);

    record_.gives_way = record_.gives_way && has_duplicate(pbx_, own_cn_, record_);
    return find_duplicate(pbx_, own_cn_, update_, record_);
}

const char* modification::find_object() {
    const user_table& users = pbx_.users();
    const std::string text = update_.guid.value_or("");
    if (text.starts_with('*') || text.starts_with('?')) {
        found_by_ = found_by::cn;
        own_cn_ = update_.cn.value_or("");
        before_ = pbx_.store().latest(own_cn_);
        const bool may_create = text.starts_with('?') || !update_.cn;
        return before_ || may_create ? nullptr : invalid_cn;
    }
    if (!text.empty())
        found_by_ = found_by::guid;
    else if (!update_.object)
        return nullptr;

    const auto id = !text.empty() ? guid_of_hex(text) : update_.object;
    const pbx_user* object = id ? users.find_user_by_guid(*id) : nullptr;
    if (!object)
        return invalid_guid;
    own_cn_ = object->cn();
    before_ = &pbx_.store().latest(*object);
    return nullptr;
}

const char* modification::check_name() const {
    if (record_.cn.empty())
        return "cn Missing";
    if (const user_record* of_name = pbx_.store().latest(record_.cn); of_name && of_name != before_)
        return "cn already exists";
    if (is_reserved_cn(record_.cn) || is_reserved_cn(own_cn_))
        return reserved_name;
    return record_.cn.starts_with(' ') ? "Invalid cn" : nullptr;
}

void modification::send(object_update_pending* requester) {
    ldap_mods mods = record_.write(before_);
    update_.elements.restore(mods);
    if (found_by_ == found_by::guid || (before_ && before_->cn != record_.cn))
        mods.insert(mods.begin(), record_.guid_mod());
    pbx_.store().write({.request = ldap_event_tarv_add_replace{ldap_dn_of(record_.cn), mods},
                        .cn = record_.cn,
                        .user = std::move(record_),
                        .applied = object_update_pending::completion(requester)});
}

} // namespace

const char* object_modify(pbx_api& pbx, object_update_pending* requester,
                          const pbx_object_update& update) {
    if (!is_open_for_changes(pbx))
        return pbx_not_started;
    modification change(pbx, update);
    const char* error = change.prepare(requester ? requester->rights() : admin_rights());
    if (!error)
        change.send(requester);
    return error;
}

const char* object_delete(pbx_api& pbx, object_update_pending* requester, const guid& object) {
    if (!is_open_for_changes(pbx))
        return pbx_not_started;
    const pbx_user* user = pbx.users().find_user_by_guid(object);
    if (!user)
        return invalid_guid;
    if (user->is_reserved())
        return reserved_name;
    const user_record& record = pbx.store().latest(*user);
    if (requester && !may_touch(pbx, requester->rights(), record))
        return insufficient_rights;
    pbx.store().write({.request = ldap_event_delete{.dn = ldap_dn_of(record.cn),
                                                    .guid = user->record().guid_mod().value},
                       .cn = user->cn(),
                       .applied = object_update_pending::completion(requester)});
    return nullptr;
}

} // namespace tarv_os
