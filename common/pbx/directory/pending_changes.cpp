#include "common/pbx/directory/pending_changes.h"

#include "common/lib/str.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/settings/pbx_settings.h"
#include "common/pbx/users/number_plan.h"
#include "common/pbx/users/pbx_user.h"
#include "common/voip/endpoint_addr.h"

namespace tarv_os {

std::string digits_of(const user_record& record) {
    endpoint_addr address;
    address.set_e164(std::string_view(record.e164));
    return std::string(address.number.digits());
}

std::string entry_key(const guid& id, std::string_view cn) {
    return id == guid{} ? std::string(cn) : std::string(id.begin(), id.end());
}

// ---- The requests

void pending_changes::begin(const std::string& entry, context_t request, kind what,
                            std::optional<user_record> written, const pbx_user* before) {
    changes& of = entries_[entry];
    ++of.requests;
    of.deletes = what == kind::deletion;
    if (of.deletes)
        release_ids(of);
    if (!written)
        return;
    if (of.versions.empty() && before)
        of.versions.emplace(0, before->record());
    of.versions.emplace(request, std::move(*written));
    reserve_ids(entry, of);
}

void pending_changes::refused(const std::string& entry, context_t request) {
    changes& of = entries_.at(entry);
    if (of.versions.erase(request) && !of.deletes)
        reserve_ids(entry, of);
}

std::optional<ldap_entry> pending_changes::end(const std::string& entry) {
    const auto found = entries_.find(entry);
    if (--found->second.requests)
        return std::nullopt;
    release_ids(found->second);
    return std::move(entries_.extract(found).mapped().ignored);
}

bool pending_changes::accept(const std::string& entry, const ldap_entry& reported) {
    const auto found = entries_.find(entry);
    if (found == entries_.end())
        return true;
    changes& of = found->second;
    const user_record now = user_record::read(reported);
    of.versions.erase(of.versions.begin(), std::ranges::find_if(of.versions, [&](const auto& each) {
                          return each.second == now;
                      }));
    const user_record* const last = of.last();
    const bool is_old = last && *last != now && last->guid == now.guid;
    of.ignored = is_old ? std::optional(reported) : std::nullopt;
    if (is_old)
        return false;
    release_ids(of);
    // With a version left, this is our last change before a deletion that is still under way.
    if (of.versions.empty())
        of.deletes = false;
    return true;
}

const user_record* pending_changes::latest(const std::string& entry) const {
    const auto found = entries_.find(entry);
    return found == entries_.end() ? nullptr : found->second.last();
}

const user_record* pending_changes::latest_of_name(std::string_view cn) const {
    const auto found = ids_.find({id_kind::cn, std::string(cn)});
    return found == ids_.end() ? nullptr : latest(found->second);
}

bool pending_changes::is_being_deleted(const std::string& entry) const {
    const auto found = entries_.find(entry);
    return found != entries_.end() && found->second.deletes;
}

// ---- Numbers, names and addresses

bool pending_changes::id_order::operator()(const id& a, const id& b) const {
    if (a.first != b.first)
        return a.first < b.first;
    const bool ignores_case = a.first > id_kind::number;
    return ignores_case ? str::utf8_casecmp(a.second, b.second) < 0 : a.second < b.second;
}

void pending_changes::release_ids(changes& of) {
    for (const id_index::iterator& each : std::exchange(of.ids, {}))
        ids_.erase(each);
}

void pending_changes::reserve_ids(const std::string& entry, changes& of) {
    release_ids(of);
    if (const user_record* const last = of.last())
        for (id& each : ids_of(*last))
            of.ids.push_back(ids_.emplace(std::move(each), entry));
}

// A number is unique only within its node.
pending_changes::id pending_changes::number_of(const user_record& record) const {
    const std::string& node = record.node.empty() ? pbx_.numbers().local().name() : record.node;
    return {id_kind::number, digits_of(record) + "@" + node};
}

// The PBX's own domain may follow a name.
pending_changes::id pending_changes::name_id(id_kind kind, std::string_view name) const {
    return {kind, std::string(pbx_.settings().without_system_name(name))};
}

std::vector<pending_changes::id> pending_changes::ids_of(const user_record& record) const {
    std::vector<id> ids{{id_kind::cn, record.cn}};
    if (!digits_of(record).empty())
        ids.push_back(number_of(record));
    if (!record.h323.empty())
        ids.push_back(name_id(id_kind::name, record.h323));
    for (const device_record& each : record.all_devices())
        ids.emplace_back(id_kind::device, each.hw);
    for (const std::string& each : record.emails)
        ids.push_back(name_id(id_kind::email, each));
    return ids;
}

bool pending_changes::others_get(const id& wanted, const std::string& own) const {
    const auto [first, last] = ids_.equal_range(wanted);
    return std::any_of(first, last, [&](const auto& filed) { return filed.second != own; });
}

bool pending_changes::has_number_of(const user_record& record, const std::string& own) const {
    return others_get(number_of(record), own);
}

bool pending_changes::has_name(std::string_view name, const std::string& own) const {
    return others_get(name_id(id_kind::name, name), own);
}

bool pending_changes::has_device(std::string_view hw, const std::string& own) const {
    return others_get({id_kind::device, std::string(hw)}, own);
}

bool pending_changes::has_email(std::string_view address, const std::string& own) const {
    return others_get(name_id(id_kind::email, address), own);
}

} // namespace tarv_os
