#include "common/pbx/directory/user_store.h"

#include "common/os/modular.h"
#include "common/pbx/admin/pbx_secrets.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/record/pbx_filter.h"
#include "common/pbx/record/record_merge.h"
#include "common/pbx/settings/pbx_links.h"
#include "common/pbx/users/pbx_user.h"
#include "common/pbx/users/user_table.h"

namespace tarv_os {
namespace {

guid guid_of_bytes(std::string_view bytes) {
    guid id{};
    if (bytes.size() == id.size())
        std::ranges::copy(bytes, id.begin());
    return id;
}

guid guid_of_entry(const ldap_entry& entry) {
    return guid_of_bytes(entry.value("guid"));
}

// Returns zeros for a new entry, and if only the name is known.
guid guid_in(const directory_write& what) {
    if (what.user)
        return what.user->guid;
    const auto* deletion = what.request.as<ldap_event_delete>();
    return deletion ? guid_of_bytes(deletion->guid) : guid();
}

std::string key_of(const pbx_user& user) {
    return entry_key(user.record().guid, user.cn());
}

template <class... Requests>
void set_request_context(event& request, context_t context) {
    const auto set = [&](auto* found) {
        if (found)
            found->context = context;
    };
    (set(request.as<Requests>()), ...);
}

} // namespace

user_store::user_store(pbx_api& pbx, std::function<void()> state_changed)
    : pbx_receiver(pbx), pbx_(pbx), state_changed_(std::move(state_changed)), pending_(pbx) {}

user_store::~user_store() {
    drop_connection();
}

void user_store::send(event e) {
    pbx_.own_serial().send(connection_.get(), std::move(e));
}

void user_store::on_event(serial*, event& e) {
    dispatch<&user_store::on_bind_complete, &user_store::on_search_result,
             &user_store::on_add_result, &user_store::on_modify_result,
             &user_store::on_delete_result, &user_store::on_add_replace_result,
             &user_store::on_disconnected>(*this, e);
}

// ---- The connection

void user_store::open() {
    serial& own = pbx_.own_serial();
    if (ldapapi* directory = pbx_.links().directory)
        connection_ = directory->create_conn(
            {.user = &own, .context = context(), .name = "USERS", .trace = own.trace});
    send(ldap_event_bind{.dn = lib_string("cn=%s", pbx_.module().instance_name())});
}

// Requests notifications before it searches, so that it misses no change.
void user_store::on_bind_complete(ldap_event_bind_complete& e) {
    if (e.result != ldap_result::success || !connected() || notifications_)
        return;
    send(ldap_event_search::notification(notifications_ = ++last_context_));
    send(ldap_event_search{.filter = "(cn=*)",
                           .attributes = user_record::attribute_names(),
                           .context = first_search_ = ++last_context_});
}

void user_store::close() {
    users_read_ = false;
    if (connection_ && !std::exchange(closing_, true))
        send(ldap_event_unbind{});
}

void user_store::on_disconnected(ldap_event_disconnected&) {
    drop_connection();
    closing_ = false;
    notifications_ = first_search_ = 0;
    while (!requests_.empty()) {
        auto& [context, write] = *requests_.begin();
        if (const auto answered = std::exchange(write.answered, {}))
            answered(ldap_result::unavailable);
        finish(context, nullptr);
    }
    state_changed_();
}

void user_store::drop_connection() {
    if (serial* closing = connection_.take())
        pbx_.own_serial().send(pbx_.links().directory.get(),
                               serial_event_close{.closing = closing});
}

void user_store::ldap_ctl(text context) {
    send(ldap_event_ctl{.code = ldap_event_ctl::delete_context, .argument = std::move(context)});
}

// ---- Reading

// If several entries have the same name or number, the first one read gets it. Entries marked
// "yields" give way to others, so read them last.
static bool may_come_first(const ldap_entry& entry) {
    return !str::contains(entry.value("pbx"), "yields") || !user_record::read(entry).gives_way;
}

void user_store::on_search_result(ldap_event_search_result& e) {
    if (requests_.contains(e.context))
        return finish(e.context, &e);
    if (!e.context || (e.context != notifications_ && e.context != first_search_) || closing_)
        return;
    if (e.context == first_search_)
        std::ranges::stable_partition(e.entries, may_come_first);
    for (const ldap_entry& entry : e.entries)
        handle_report(entry);
    if (e.context == first_search_ && !std::exchange(users_read_, true))
        state_changed_();
}

pbx_user* user_store::find_user(const guid& id, std::string_view cn) const {
    pbx_user* user = pbx_.users().find_user_by_guid(id);
    return user ? user : pbx_.users().find_user_by_cn(cn);
}

void user_store::handle_report(const ldap_entry& entry) {
    const guid id = guid_of_entry(entry);
    const std::string_view cn = entry.value("cn");
    // The directory has just created the guid of a new entry.
    const bool is_new = !pbx_.users().find_user_by_guid(id) && !pending_.latest(entry_key(id, cn));
    if (pending_.accept(entry_key(is_new ? guid() : id, cn), entry))
        apply(entry);
    else if (pbx_user* user = find_user(id, cn)) // phones and observers are notified all the same
        user->notify_unchanged();
}

void user_store::apply(const ldap_entry& entry) {
    if (entry.is_deleted())
        return remove(guid_of_entry(entry), entry.value("cn"));
    user_record record = user_record::read(entry);
    if (record.cn == admin_cn) {
        admin_ = admin_record::read(entry);
        pbx_.filters().define(admin_.filters);
        pbx_.secrets().follow(admin_.secrets);
        record = {.cn = record.cn,
                  .guid = record.guid,
                  .h323 = record.h323,
                  .hide = true,
                  .no_dev = true};
    } else if (record.cn.empty() || is_reserved_cn(record.cn)) {
        return;
    }
    user_table& users = pbx_.users();
    pbx_user* user = find_user(record.guid, record.cn);
    if (user && user->is_reserved() && user->cn() != record.cn) // a reserved object keeps its guid
        return;
    // The directory has given this user the name, so the former owner has lost it.
    if (pbx_user* former = users.find_user_by_cn(record.cn); former && former != user)
        users.remove(*former);
    (user ? *user : users.add()).update(std::move(record));
}

void user_store::remove(const guid& id, std::string_view cn) {
    pbx_user* user = find_user(id, cn);
    if (user && (!user->is_reserved() || user->cn() == admin_cn))
        pbx_.users().remove(*user);
}

// ---- Writing

const user_record& user_store::latest(const pbx_user& user) const {
    const user_record* written = pending_.latest(key_of(user));
    return written ? *written : user.record();
}

const user_record* user_store::latest(std::string_view cn) const {
    const pbx_user* user = pbx_.users().find_user_by_cn(cn);
    return user ? &latest(*user) : pending_.latest_of_name(cn);
}

std::vector<device_record> user_store::devices_held(const user_record& by) const {
    std::vector<device_record> held = by.all_devices();
    // A name of this user may be the device of another one, who keeps it.
    std::erase_if(held, [&](const device_record& device) {
        const pbx_user* holder = pbx_.users().find_user_by_device(device.hw);
        return holder && holder->record().guid != by.guid &&
               !std::ranges::count(by.devices, device);
    });
    return held;
}

// The user whose entry a request changes; null for a new entry, which may get the old name of a
// user who is being renamed.
const pbx_user* user_store::user_of(const directory_write& what) const {
    if (const guid id = guid_in(what); id != guid{})
        return pbx_.users().find_user_by_guid(id);
    const pbx_user* user = pbx_.users().find_user_by_cn(what.cn);
    return user && latest(*user).cn == what.cn ? user : nullptr;
}

ldap_renewal user_store::merge_of(const directory_write& what, const std::string& entry,
                                  const pbx_user* user) const {
    if (what.admin)
        return tarv_os::merge_of(admin_, *what.admin);
    if (!what.user)
        return {};
    const user_record* before = user ? &latest(*user) : pending_.latest(entry);
    return tarv_os::merge_of(pending_.is_being_deleted(entry) ? nullptr : before, *what.user);
}

bool user_store::write(directory_write what) {
    if (!connected())
        return false;
    if (what.user)
        what.user->unlist_derived_devices();
    const context_t context = ++last_context_;
    const pbx_user* const user = user_of(what);
    const guid id = user ? user->record().guid : guid_in(what);
    const std::string old_cn = user ? user->cn() : what.cn;
    const std::string entry = entry_key(id, old_cn);
    if (auto* replace = what.request.as<ldap_event_tarv_add_replace>())
        replace->renewal = merge_of(what, entry, user);
    set_request_context<ldap_event_add, ldap_event_modify, ldap_event_delete,
                        ldap_event_tarv_add_replace>(what.request, context);
    using kind = pending_changes::kind;
    pending_.begin(entry, context,
                   what.request.is<ldap_event_delete>() ? kind::deletion : kind::write,
                   std::move(what.user), user);
    const bool always_read =
        what.take_effect || (what.answered && !what.request.is<ldap_event_add>());
    requests_[context] = {.entry = entry,
                          .id = id,
                          .old_cn = old_cn,
                          .cn = what.cn,
                          .answered = std::move(what.answered),
                          .applied = std::move(what.applied),
                          .always_read = always_read};

    const bool is_first = unsent_.empty();
    unsent_.push_back(std::move(what.request));
    if (what.take_effect)
        what.take_effect();
    if (is_first) // observers of the change may have written more
        for (event& request : std::exchange(unsent_, {}))
            send(std::move(request));
    return true;
}

void user_store::write_own(const pbx_user& user, user_record changed,
                           const std::function<void()>& take_effect) {
    // A change of an entry that is being deleted would create it again.
    if (!connected() || user.is_reserved() || pending_.is_being_deleted(key_of(user)))
        return take_effect();
    const user_record& before = latest(user);
    changed.devices = devices_held(changed);
    write({.request = ldap_event_tarv_add_replace{.dn = ldap_dn_of(changed.cn),
                                                  .mods = changed.write(&before)},
           .cn = changed.cn,
           .user = std::move(changed),
           .take_effect = take_effect});
}

void user_store::set_limits(const admin_record& by) {
    admin_.filters = by.filters;
    admin_.access = by.access;
    pbx_.filters().define(admin_.filters);
}

void user_store::on_add_result(ldap_event_add_result& e) {
    on_written(e.context, e.result, order::search_first);
}

void user_store::on_modify_result(ldap_event_modify_result& e) {
    on_written(e.context, e.result, order::answer_first);
}

void user_store::on_add_replace_result(ldap_event_tarv_add_replace_result& e) {
    on_written(e.context, e.result, order::search_first);
}

void user_store::on_delete_result(ldap_event_delete_result& e) {
    const auto found = requests_.find(e.context);
    if (found == requests_.end())
        return;
    request& write = found->second;
    write.ok = e.result == ldap_result::success;
    if (write.ok)
        pending_.accept(write.entry, {}); // this result counts as a report
    remove(write.id, write.id == guid{} ? write.old_cn : "");
    if (const auto answered = std::exchange(write.answered, {}))
        answered(e.result);
    finish(e.context, nullptr);
}

void user_store::on_written(context_t context, uint32_t result, order how) {
    const auto found = requests_.find(context);
    if (found == requests_.end())
        return;
    request& write = found->second;
    write.ok = result == ldap_result::success;
    if (!write.ok) // the next changes don't build on it
        pending_.refused(write.entry, context);
    const bool reads = write.ok || write.always_read;
    const auto answered = std::exchange(write.answered, {});
    if (reads && how == order::search_first)
        read_again(context);
    if (answered)
        answered(result);
    if (!reads)
        finish(context, nullptr);
    else if (how == order::answer_first)
        read_again(context);
}

// After a failed rename, the entry still has its old name.
void user_store::read_again(context_t context) {
    const request& write = requests_.at(context);
    const std::string& cn = write.ok ? write.cn : write.old_cn;
    send(ldap_event_search{.filter = lib_string("(&(cn=%s))", ldap_filter_escape(cn)),
                           .attributes = user_record::attribute_names(),
                           .context = context});
}

void user_store::finish(context_t context, const ldap_event_search_result* read) {
    const request write = std::move(requests_.extract(context).mapped());
    if (read && connected())
        for (const ldap_entry& entry : read->entries)
            handle_report(entry);
    if (const auto holds = pending_.end(write.entry); holds && connected())
        apply(*holds);
    if (write.applied)
        write.applied(write.ok);
}

} // namespace tarv_os
