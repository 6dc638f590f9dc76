#include "common/pbx/directory/pending_ids.h"

#include "common/lib/str.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/settings/pbx_settings.h"
#include "common/pbx/users/number_plan.h"
#include "common/voip/endpoint_addr.h"

namespace tarv_os {

bool pending_ids::without_case::operator()(std::string_view a, std::string_view b) const {
    return str::utf8_casecmp(a, b) < 0;
}

std::string digits_of(const user_record& record) {
    endpoint_addr address;
    address.set_e164(std::string_view(record.e164));
    return std::string(address.number.digits());
}

// Key of the number, which is unique only within its node. Empty for a user without a number.
std::string pending_ids::number_in_node(const user_record& record) const {
    const std::string digits = digits_of(record);
    const std::string& node = record.node.empty() ? pbx_.numbers().local().name() : record.node;
    return digits.empty() ? digits : digits + "@" + node;
}

void pending_ids::assign(const std::string& entry, const user_record* record) {
    std::vector<place>& places = of_entry_[entry];
    for (const auto& [which, at] : places)
        by_id_[which].erase(at);
    if (!record) {
        of_entry_.erase(entry);
        return;
    }
    places.clear();
    const auto file = [&](kind which, std::string id) {
        if (!id.empty())
            places.emplace_back(which, by_id_[which].emplace(std::move(id), entry));
    };
    file(cn, record->cn);
    file(number, number_in_node(*record));
    file(name, record->h323);
    for (const device_record& each : record->all_devices())
        file(device, each.hw);
    const pbx_settings& settings = pbx_.settings();
    for (const std::string& each : record->emails)
        file(email, settings.has_domain ? std::string(settings.without_system_name(each)) : each);
}

const std::string* pending_ids::entry_called(std::string_view name) const {
    const auto [first, last] = by_id_[cn].equal_range(name);
    const auto filed = std::find_if(first, last, [&](auto& each) { return each.first == name; });
    return filed == last ? nullptr : &filed->second;
}

bool pending_ids::belongs_to_other(kind which, std::string_view id, const std::string& own) const {
    const auto [first, last] = by_id_[which].equal_range(id);
    return std::any_of(first, last, [&](const auto& filed) {
        return filed.second != own &&
               (which != number || filed.first == id); // the names of nodes are case-sensitive
    });
}

// Ignores the PBX's own domain, which may follow a name.
bool pending_ids::finds_other(kind which, std::string_view id, const std::string& own) const {
    return belongs_to_other(which, id, own) ||
           belongs_to_other(which, pbx_.settings().without_system_name(id), own);
}

bool pending_ids::have_number_of(const user_record& record, const std::string& own) const {
    return belongs_to_other(number, number_in_node(record), own);
}

bool pending_ids::have_name(std::string_view name, const std::string& own) const {
    return finds_other(kind::name, name, own);
}

bool pending_ids::have_device(std::string_view hw, const std::string& own) const {
    return belongs_to_other(device, hw, own);
}

bool pending_ids::have_email(std::string_view address, const std::string& own) const {
    return finds_other(email, address, own);
}

} // namespace tarv_os
