#include "common/protocol/ldap/directory/naming_context.h"

#include "common/lib/str.h"
#include "common/os/kernel.h"
#include "common/protocol/ldap/directory/ldap_dn.h"

namespace tarv_os {

bool naming_context::cn_order::operator()(std::string_view a, std::string_view b) const {
    const int order = str::utf8_casecmp(a, b);
    return order ? order < 0 : a < b;
}

bool naming_context::cn_order::operator()(std::string_view a, any_case b) const {
    return str::utf8_casecmp(a, b.cn) < 0;
}

bool naming_context::cn_order::operator()(any_case a, std::string_view b) const {
    return str::utf8_casecmp(a.cn, b) < 0;
}

naming_context::watcher::watcher(naming_context& context, function changed)
    : all_(context.watchers_), place_(all_.insert(all_.end(), std::move(changed))) {}

// ---- Finding

const ldap_entry* naming_context::find(std::string_view cn) const {
    const auto found = entries_.find(cn);
    return found == entries_.end() ? nullptr : &found->second;
}

const ldap_entry* naming_context::find_by_guid(std::string_view guid) const {
    const auto found = by_guid_.find(guid);
    return found == by_guid_.end() ? nullptr : found->second;
}

std::optional<std::string> naming_context::cn_of(std::string_view dn) const {
    const auto names = ldap_split_dn(dn);
    if (!names || !(names->size() == 1 || (names->size() == 2 && names->back() == name_)))
        return std::nullopt;
    return names->front();
}

// ---- Writing

static bool is_kept_by_context(std::string_view name) {
    return str::equal_nocase(name, "cn") || str::equal_nocase(name, "guid") ||
           str::equal_nocase(name, "usn") || str::equal_nocase(name, "isDeleted");
}

static std::vector<ldap_attribute> own_attributes(const ldap_entry& entry) {
    std::vector<ldap_attribute> own;
    for (const ldap_attribute& attribute : entry.attributes)
        if (!is_kept_by_context(attribute.name))
            own.push_back(attribute);
    return own;
}

static std::string_view guid_among(const ldap_mods& mods) {
    for (const ldap_mod& mod : mods)
        if (str::equal_nocase(mod.name, "guid"))
            return mod.value;
    return {};
}

static std::string new_entry_guid() {
    const guid drawn = kernel::create_guid();
    return {drawn.begin(), drawn.end()};
}

uint32_t naming_context::add(const std::string& cn, const ldap_mods& mods) {
    if (find(cn) || find_by_guid(guid_among(mods)))
        return ldap_result::entry_already_exists;
    return add_or_replace(cn, mods);
}

uint32_t naming_context::modify(const std::string& cn, const ldap_mods& mods) {
    const ldap_entry* entry = find(cn);
    if (!entry)
        return ldap_result::no_such_object;
    if (std::ranges::any_of(mods, is_kept_by_context, &ldap_mod::name))
        return ldap_result::unwilling_to_perform;
    ldap_entry changed = *entry;
    if (const uint32_t refused = changed.modify(mods))
        return refused;
    store(cn, std::string(entry->value("guid")), own_attributes(changed));
    return ldap_result::success;
}

uint32_t naming_context::add_or_replace(const std::string& cn, const ldap_mods& mods) {
    std::string guid(guid_among(mods));
    const ldap_entry* of_name = find(cn);
    const ldap_entry* of_guid = find_by_guid(guid);
    if (of_name && of_guid && of_name != of_guid)
        return ldap_result::entry_already_exists;

    const ldap_entry* before = of_name ? of_name : of_guid;
    ldap_entry changed = before ? *before : ldap_entry();
    changed.replace(mods);
    if (guid.empty())
        guid = before ? std::string(before->value("guid")) : new_entry_guid();
    store(cn, std::move(guid), own_attributes(changed));
    return ldap_result::success;
}

uint32_t naming_context::add_or_replace(const std::string& cn, ldap_mods mods,
                                        const ldap_renewal& renewal) {
    const ldap_entry* now = renewal.guid.empty() ? find(cn) : find_by_guid(renewal.guid);
    if (const uint32_t refused = renewal.renew(now, mods))
        return refused;
    const bool keeps_name = now && cn == renewal.cn; // another client may have renamed the entry
    return add_or_replace(keeps_name ? std::string(now->value("cn")) : cn, mods);
}

uint32_t naming_context::remove(const std::string& cn) {
    const ldap_entry* entry = find(cn);
    if (!entry)
        return ldap_result::no_such_object;
    const ldap_entry notice{entry->dn,
                            {{"guid", std::string(entry->value("guid"))},
                             {"usn", std::to_string(++last_usn_)},
                             {"isDeleted", "true"}}};
    erase(*entry);
    notify_watchers(notice);
    return ldap_result::success;
}

void naming_context::copy(const ldap_entry& original) {
    const std::string cn(original.value("cn")), guid(original.value("guid"));
    if (cn.empty() || guid.empty())
        return;
    attributes own = own_attributes(original);
    const ldap_entry* before = find(cn);
    if (!before || before->value("guid") != guid || own_attributes(*before) != own)
        store(cn, guid, std::move(own));
}

void naming_context::clear() {
    while (!entries_.empty())
        remove(std::string(entries_.begin()->first));
}

// Watchers identify entries by guid. A renamed entry is reported as changed; an entry whose name
// goes to another guid is reported as deleted.
void naming_context::store(const std::string& cn, std::string guid, attributes own) {
    if (const ldap_entry* before = find_by_guid(guid))
        erase(*before);
    remove(cn);

    own.insert(own.begin(), {{"cn", cn}, {"guid", guid}, {"usn", std::to_string(++last_usn_)}});
    const ldap_entry& entry = entries_[cn] = {ldap_dn_of(cn), std::move(own)};
    by_guid_[std::move(guid)] = &entry;
    by_usn_[last_usn_] = &entry;
    notify_watchers(entry);
}

void naming_context::erase(const ldap_entry& entry) {
    by_guid_.erase(by_guid_.find(entry.value("guid")));
    by_usn_.erase(std::stoull(std::string(entry.value("usn"))));
    entries_.erase(entries_.find(entry.value("cn")));
}

void naming_context::notify_watchers(const ldap_entry& changed) const {
    for (const watcher::function& each : watchers_)
        each(changed);
}

// ---- The store

std::shared_ptr<ldap_store> ldap_store::of_device() {
    static std::weak_ptr<ldap_store> in_use;
    std::shared_ptr<ldap_store> store = in_use.lock();
    if (!store)
        in_use = store = std::make_shared<ldap_store>();
    return store;
}

naming_context& ldap_store::context(const std::string& name) {
    return contexts_.try_emplace(name, name).first->second;
}

} // namespace tarv_os
