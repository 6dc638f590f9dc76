#include "common/pbx/users/user_table.h"

#include "common/lib/str.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/settings/pbx_settings.h"
#include "common/pbx/users/pbx_location.h"
#include "common/pbx/users/pbx_user.h"

namespace tarv_os {
namespace {

struct built_in_object {
    const char* cn;
    bool has_name; // the cn is also its H.323 name
    bool is_gateway;
};

constexpr built_in_object built_in_objects[] = {
    {"_MOH_", true, false},      {"_HTTP_", true, true},    {"_CONF_", true, true},
    {"_STANDBY_", false, false}, {"_MASTER_", false, true}, {"_ACTIVE_", false, false},
    {"_UNKNOWN_", true, false},
};
static_assert(std::size(built_in_objects) == enum_size<built_in>());

template <class Index, class Position>
pbx_user* user_at(const Index& index, Position position) {
    return position == index.end() ? nullptr : position->second;
}

template <class Index, class Key>
void erase_own(Index& index, const Key& key, const pbx_user& user) {
    if (const auto found = index.find(key); user_at(index, found) == &user)
        index.erase(found);
}

} // namespace

bool user_table::without_case::operator()(std::string_view a, std::string_view b) const {
    return str::utf8_casecmp(a, b) < 0;
}

bool user_table::cn_order::operator()(std::string_view a, std::string_view b) const {
    const int order = str::utf8_casecmp(a, b);
    return order ? order < 0 : a < b;
}

bool user_table::cn_order::operator()(std::string_view a, any_case b) const {
    return str::utf8_casecmp(a, b.cn) < 0;
}

bool user_table::key_order::operator()(const unique_key& a, const unique_key& b) const {
    if (a.where != b.where || a.node != b.node)
        return std::pair(a.where, a.node) < std::pair(b.where, b.node);
    return str::utf8_casecmp(a.text, b.text) < 0;
}

user_table::user_table(pbx_api& pbx) : pbx_(pbx) {}

user_table::~user_table() = default;

// ---- Finding

pbx_user* user_table::find_user_by_cn(std::string_view cn) const {
    return user_at(by_cn_, by_cn_.find(cn));
}

pbx_user* user_table::find_user_by_guid(const guid& id) const {
    return user_at(by_guid_, by_guid_.find(id));
}

pbx_user* user_table::find_name(index where, std::string_view name) const {
    const name_index& names = by_name_[static_cast<size_t>(where)];
    return user_at(names, names.find(name));
}

pbx_user* user_table::find_user_by_h323(std::string_view name) const {
    pbx_user* found = find_name(index::h323, name);
    return found ? found : find_name(index::h323, pbx_.settings().without_system_name(name));
}

pbx_user* user_table::find_user_by_email(std::string_view address) const {
    pbx_user* found = find_name(index::email, address);
    return found ? found : find_name(index::email, pbx_.settings().without_system_name(address));
}

pbx_user* user_table::find_user_by_device(std::string_view hw) const {
    return find_name(index::device, hw);
}

pbx_user* user_table::find_domain(std::string_view domain) const {
    return find_name(index::domain, domain);
}

pbx_user* user_table::find(built_in which) const {
    return built_in_[static_cast<size_t>(which)];
}

pbx_user* user_table::next_user_by_cn(std::string_view cn) const {
    return user_at(by_cn_, by_cn_.upper_bound(cn));
}

pbx_user* user_table::first_user_from(std::string_view cn) const {
    return user_at(by_cn_, by_cn_.lower_bound(any_case{cn}));
}

pbx_user* user_table::next_user_by_h323(std::string_view name) const {
    const name_index& names = by_name_[static_cast<size_t>(index::h323)];
    return user_at(names, names.upper_bound(name));
}

// ---- Adding and removing

pbx_user& user_table::add() {
    auto user = std::make_unique<pbx_user>(pbx_);
    pbx_user& added = *user;
    owned_.emplace(&added, std::move(user));
    return added;
}

pbx_user& user_table::add(built_in which) {
    const built_in_object& object = built_in_objects[static_cast<size_t>(which)];
    user_record record{.cn = object.cn,
                       .guid = kernel::create_guid(),
                       .h323 = object.has_name ? object.cn : "",
                       .hide = true,
                       .type = object.is_gateway ? "gw" : "",
                       .no_dev = true};
    if (which == built_in::unknown)
        record.settings.filter = "unknown";
    if (which == built_in::master) // between PBXs, numbers are relative to the root
        record.node = "root";
    pbx_user& user = add();
    built_in_[static_cast<size_t>(which)] = &user;
    user.update(std::move(record));
    return user;
}

void user_table::remove(pbx_user& user) {
    if (!user.ending())
        reassign_keys(end(user));
}

void user_table::remove_all() {
    while (!by_cn_.empty())
        end(*by_cn_.begin()->second);
}

user_table::key_list user_table::end(pbx_user& user) {
    key_list given_up = user.end();
    std::ranges::replace(built_in_, &user, nullptr);
    retire(std::move(owned_.extract(&user).mapped()));
    return given_up;
}

// ---- The indexes

void user_table::enter_identity(pbx_user& user) {
    by_cn_.emplace(user.cn(), &user);
    if (user.record().guid != guid{})
        by_guid_.emplace(user.record().guid, &user);
}

void user_table::leave_identity(pbx_user& user) {
    erase_own(by_cn_, user.cn(), user);
    erase_own(by_guid_, user.record().guid, user);
}

bool user_table::enter(index where, std::string_view key, pbx_user& user) {
    return by_name_[static_cast<size_t>(where)].emplace(key, &user).second;
}

void user_table::leave(index where, std::string_view key) {
    by_name_[static_cast<size_t>(where)].erase(std::string(key));
}

// ---- Keys that several users want

void user_table::await(const unique_key& key, const pbx_user& user) {
    waiting_[key].insert(user.cn());
}

void user_table::stop_waiting(const unique_key& key, const pbx_user& user) {
    const auto found = waiting_.find(key);
    if (found != waiting_.end() && found->second.erase(user.cn()) && found->second.empty())
        waiting_.erase(found);
}

void user_table::reassign_keys(const key_list& given_up) {
    for (const unique_key& key : given_up) {
        const auto waiting = waiting_.find(key);
        if (waiting == waiting_.end() ||
            (key.node ? key.node->find_number(key.text) : find_name(key.where, key.text)))
            continue;
        if (pbx_user* next = find_user_by_cn(*waiting->second.begin()))
            next->update(user_record(next->record()));
    }
}

} // namespace tarv_os
