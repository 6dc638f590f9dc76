#include "common/dect/users/dectuser_table.h"

#include "common/lib/str.h"
#include "common/protocol/ldap/ldap_event.h"

namespace tarv_os {

bool guid_order::operator()(const guid& a, const guid& b) const {
    constexpr size_t word = 4;
    for (size_t start = 0; start < a.size(); start += word)
        for (size_t i = start + word; i-- > start;)
            if (a[i] != b[i])
                return a[i] < b[i];
    return false;
}

bool long_name_order::operator()(std::string_view a, std::string_view b) const {
    return str::utf8_casecmp(a, b) < 0;
}

// ---- Lookup

template <class Index, class Key>
static dectuser* find_in(const Index& index, const Key& key) {
    const auto found = index.find(key);
    return found == index.end() ? nullptr : found->second;
}

dectuser* dectuser_table::find(const guid& id) const {
    const auto found = users_.find(id);
    return found == users_.end() ? nullptr : found->second.get();
}

dectuser* dectuser_table::find_cn(std::string_view long_name) const {
    return find_in(names_, long_name);
}

dectuser* dectuser_table::find_number(std::string_view digits) const {
    return find_in(numbers_, digits);
}

dectuser* dectuser_table::find_h323(std::u16string_view name) const {
    return find_in(aliases_, name);
}

dectuser* dectuser_table::next_number(std::string_view digits) const {
    const auto next = numbers_.lower_bound(digits);
    return next == numbers_.end() ? nullptr : next->second;
}

std::vector<dectuser*> dectuser_table::with_number(std::string_view digits, size_t most) const {
    std::vector<dectuser*> found;
    for (auto at = numbers_.lower_bound(digits);
         at != numbers_.end() && at->first.starts_with(digits) && found.size() < most; ++at)
        found.push_back(at->second);
    return found;
}

std::vector<dectuser*> dectuser_table::select(std::string_view search) const {
    if (!search.empty() && (str::is_digit(search[0]) || search[0] == '*' || search[0] == '#'))
        return with_number(party_number::from_text(search).digits());
    std::vector<dectuser*> found;
    if (search.empty())
        for (const auto& [id, user] : users_)
            found.push_back(user.get());
    else
        for (auto at = names_.lower_bound(search);
             at != names_.end() && !str::n_utf8_casecmp(at->first, search, search.size()); ++at)
            found.push_back(at->second);
    return found;
}

bool dectuser_table::is_taken(std::string_view long_name) const {
    return names_.contains(long_name) || foreign_names_.contains(long_name) ||
           is_reserved_cn(long_name);
}

// ---- Changes

void dectuser_table::remember_foreign_entry(const guid& id, std::string_view long_name) {
    if (const auto before = foreign_entries_.extract(id))
        foreign_names_.erase(before.mapped());
    if (!long_name.empty()) {
        foreign_entries_[id] = long_name;
        foreign_names_.emplace(long_name);
    }
}

void dectuser_table::add_to_indexes(dectuser& user) {
    names_[std::string(user.address.cn)] = &user;
    const std::string digits(user.address.number.digits());
    if (!digits.empty() && !user.hot_desk && !numbers_.try_emplace(digits, &user).second) {
        refused_[user.guid].number = digits;
        user.address.number = {};
    }
    const std::u16string h323(user.address.h323);
    if (!h323.empty() && !aliases_.try_emplace(h323, &user).second) {
        refused_[user.guid].h323 = h323;
        user.address.h323 = {};
    }
}

void dectuser_table::remove_from_indexes(dectuser& user) {
    const auto forget = [&](auto& index, const auto& key) {
        const auto found = index.find(key);
        if (found != index.end() && found->second == &user)
            index.erase(found);
    };
    forget(names_, std::string_view(user.address.cn));
    forget(numbers_, user.address.number.digits());
    forget(aliases_, std::u16string_view(user.address.h323));
    refused_.erase(user.guid);
}

dectuser& dectuser_table::add(std::unique_ptr<dectuser> user) {
    dectuser& added = *user;
    users_[added.guid] = std::move(user);
    add_to_indexes(added);
    return added;
}

std::unique_ptr<dectuser> dectuser_table::remove(dectuser& user) {
    remove_from_indexes(user);
    return std::move(users_.extract(user.guid).mapped());
}

std::set<std::string> dectuser_table::take_refused() {
    std::set<std::string> names;
    std::erase_if(refused_, [&](const auto& each) {
        const auto& [id, keys] = each;
        const bool is_free = (!keys.number.empty() && !numbers_.contains(keys.number)) ||
                             (!keys.h323.empty() && !aliases_.contains(keys.h323));
        if (is_free)
            names.insert(std::string(find(id)->address.cn));
        return is_free;
    });
    return names;
}

} // namespace tarv_os
