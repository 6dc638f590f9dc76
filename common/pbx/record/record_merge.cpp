#include "common/pbx/record/record_merge.h"

namespace tarv_os {
namespace {

// Whether both describe the same part of the record, so that only the later one is kept.
template <class Part>
bool is_same_part(const Part& one, const Part& other) {
    if constexpr (requires { one.contact; })
        return one.contact == other.contact;
    else if constexpr (requires { one.hw; })
        return one.hw == other.hw;
    else if constexpr (std::is_same_v<Part, std::pair<std::string, std::string>>) // attributes
        return one.first == other.first;
    else
        return one == other;
}

template <class Part>
void change_list(const std::vector<Part>& before, const std::vector<Part>& written,
                 std::vector<Part>& now) {
    if (now == before) {
        now = written;
        return;
    }
    std::erase_if(now, [&](const Part& part) {
        return std::ranges::count(before, part) && !std::ranges::count(written, part);
    });
    for (const Part& part : written) {
        if (std::ranges::count(before, part))
            continue;
        std::erase_if(now, [&](const Part& other) { return is_same_part(other, part); });
        now.push_back(part);
    }
}

// Applies the differences between `before` and `written` to `now`, a newer record.
template <class Record>
struct record_change {
    const Record& before;
    const Record& written;
    Record& now;

    template <class... Values>
    void values(Values Record::*... members) const {
        const auto change = [&](auto member) {
            if (written.*member != before.*member)
                now.*member = written.*member;
        };
        (change(members), ...);
    }
    template <class... Lists>
    void lists(Lists Record::*... members) const {
        (change_list(before.*members, written.*members, now.*members), ...);
    }
};

void make_change(const user_record& before, const user_record& written, user_record& now) {
    using record = user_record;
    const record_change<record> change{before, written, now};
    change.values(&record::dn, &record::h323, &record::e164, &record::hw_id, &record::h323_email,
                  &record::loc, &record::node, &record::hide, &record::type, &record::config,
                  &record::fake, &record::text, &record::url, &record::local, &record::gi,
                  &record::password, &record::admin, &record::admin_node, &record::admin_pbx,
                  &record::critical, &record::no_dev, &record::gives_way, &record::pseudo,
                  &record::phone);
    const record_change<user_settings> settings{before.settings, written.settings, now.settings};
    user_settings::for_each(
        [&](const char*, auto member, const auto&) { settings.values(member); });
    change.lists(&record::emails, &record::rep, &record::phys, &record::groups, &record::diversions,
                 &record::forks, &record::profiles, &record::allows, &record::devices,
                 &record::presence, &record::wakeups, &record::others, &record::other_attributes);
}

void make_change(const admin_record& before, const admin_record& written, admin_record& now) {
    const record_change<admin_record> change{before, written, now};
    change.values(&admin_record::h323);
    const record_change<access_lists> access{before.access, written.access, now.access};
    access.values(&access_lists::open, &access_lists::with_password);
    change.lists(&admin_record::filters);
    const record_change<stored_secrets> secrets{before.secrets, written.secrets, now.secrets};
    secrets.values(&stored_secrets::pwd, &stored_secrets::key, &stored_secrets::kpwd);
}

// Keeps the guid, which the change may also set.
void replace_all_but_guid(ldap_mods& mods, ldap_mods by) {
    std::erase_if(mods, [](const ldap_mod& mod) { return mod.name != "guid"; });
    std::ranges::move(by, std::back_inserter(mods));
}

uint32_t renew_user(const user_record& before, const user_record& written, const ldap_entry* entry,
                    ldap_mods& mods) {
    if (!entry)
        return ldap_result::no_such_object;
    const user_record now = user_record::read(*entry);
    if (now == before)
        return ldap_result::success;
    user_record renewed = now;
    make_change(before, written, renewed);
    replace_all_but_guid(mods, renewed.write(&now));
    return ldap_result::success;
}

} // namespace

ldap_renewal merge_of(const user_record* before, const user_record& written) {
    if (!before)
        return {.renew = [](const ldap_entry* now, ldap_mods&) -> uint32_t {
            return now ? ldap_result::entry_already_exists : ldap_result::success;
        }};
    const bool has_guid = before->guid != guid(); // a user that is still being created has none
    return {.cn = before->cn,
            .guid = has_guid ? before->guid_mod().value : "",
            .renew = [before = *before, written](const ldap_entry* now, ldap_mods& mods) {
                return renew_user(before, written, now, mods);
            }};
}

ldap_renewal merge_of(const admin_record& before, const admin_record& written) {
    return {.renew = [before, written](const ldap_entry* entry, ldap_mods& mods) -> uint32_t {
        admin_record now = entry ? admin_record::read(*entry) : before;
        // Without the old key, all stored passwords would be lost.
        if (now.secrets.key && !before.secrets.key && now.secrets.key != written.secrets.key)
            return ldap_result::unavailable;
        if (now != before) {
            make_change(before, written, now);
            replace_all_but_guid(mods, now.write());
        }
        return ldap_result::success;
    }};
}

} // namespace tarv_os
