#include "common/pbx/users/user_profiles.h"

#include "common/lib/document/xml_body.h"
#include "common/pbx/directory/user_store.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/users/pbx_user.h"

#include <set>

namespace tarv_os {
namespace {

template <class Items>
auto* with_id(Items& items, uint16_t id) {
    const auto found = std::ranges::find(items, id, &Items::value_type::id);
    return found == items.end() ? nullptr : &*found;
}

// The id after the highest one, so that a client doesn't mistake a new item for an old one. If the
// highest possible id is in use, returns the lowest free id, or 0 if there is none.
template <class Item>
uint16_t free_id(const std::vector<Item>& in_force, const std::vector<Item>& written) {
    std::set<uint16_t> taken{0};
    for (const auto* items : {&in_force, &written})
        for (const Item& item : *items)
            taken.insert(item.id);
    uint16_t id = *taken.rbegin() + 1;
    if (!id && taken.size() <= UINT16_MAX)
        while (taken.contains(id))
            ++id;
    return id;
}

bool are_full(const std::vector<profile_record>& profiles) {
    size_t contacts = 0;
    for (const profile_record& profile : profiles)
        contacts += profile.contacts.size();
    return contacts >= user_profiles::max_contacts;
}

contact_record contact_of_command(const xml_io& xml, xml_io::index command) {
    using external = contact_record::external;
    const xml_body_element element(&xml, command);
    const int32_t ext = xml.get_attrib_int(command, "contact_ext");
    return {.id = static_cast<uint16_t>(xml.get_attrib_int(command, "id")),
            .name = element.text_attribute("name"),
            .num = element.text_attribute("num"),
            .dsp = element.text_attribute("dsp"),
            .ext = ext == 0   ? external::no
                   : ext == 1 ? external::tel
                              : external::sip,
            .presence = xml.get_attrib_bool(command, "presence"),
            .dialog = xml.get_attrib_bool(command, "dialog")};
}

} // namespace

const profile_record* user_profiles::find(uint16_t profile) const {
    return with_id(user_.record().profiles, profile);
}

const contact_record* user_profiles::find(uint16_t profile, uint16_t contact) const {
    const profile_record* found = find(profile);
    return found ? with_id(found->contacts, contact) : nullptr;
}

bool user_profiles::contacts_full() const {
    return are_full(user_.record().profiles);
}

// ---- Changes

// The phones get the new profiles after they have been written.
void user_profiles::change(const std::function<bool(std::vector<profile_record>&)>& edit) {
    if (user_.rewrite([&](user_record& record) { return edit(record.profiles); }))
        user_.send_profiles();
}

void user_profiles::change(uint16_t profile, const std::function<bool(profile_record&)>& edit) {
    change([&](std::vector<profile_record>& profiles) {
        profile_record* found = with_id(profiles, profile);
        return found && edit(*found);
    });
}

uint16_t user_profiles::add_profile(std::string name) {
    const uint16_t id =
        free_id(user_.record().profiles, user_.pbx().store().latest(user_).profiles);
    if (id)
        change([&](std::vector<profile_record>& profiles) {
            profiles.push_back({id, name});
            return true;
        });
    return id;
}

void user_profiles::rename_profile(uint16_t profile, std::string name) {
    if (const profile_record* old = find(profile); old && old->name == name)
        observers_.notify(&pbx_user_profile_info::profile_changed, profile);
    change(profile, [&](profile_record& changed) {
        changed.name = name;
        return true;
    });
}

void user_profiles::remove_profile(uint16_t profile) {
    change([&](std::vector<profile_record>& profiles) {
        return std::erase_if(profiles, [&](const auto& each) { return each.id == profile; }) > 0;
    });
}

uint16_t user_profiles::add_contact(uint16_t profile, contact_record contact) {
    const profile_record* in_force = find(profile);
    const profile_record* written = with_id(user_.pbx().store().latest(user_).profiles, profile);
    if (!in_force || !written || contacts_full() || (contact.name.empty() && contact.num.empty()))
        return 0;
    contact.id = free_id(in_force->contacts, written->contacts);
    change(profile, [&](profile_record& changed) {
        changed.contacts.push_back(contact);
        return true;
    });
    return contact.id;
}

void user_profiles::update_contact(uint16_t profile, contact_record contact) {
    if (contact.name.empty() && contact.num.empty())
        return;
    // Clients also get a confirmation if the contact stays the same.
    if (const contact_record* old = find(profile, contact.id); old && *old == contact)
        observers_.notify(&pbx_user_profile_info::contact_changed, profile, contact.id);
    change(profile, [&](profile_record& changed) {
        contact_record* found = with_id(changed.contacts, contact.id);
        if (found)
            *found = contact;
        return found != nullptr;
    });
}

void user_profiles::remove_contact(uint16_t profile, uint16_t contact) {
    change(profile, [&](profile_record& changed) {
        return std::erase_if(changed.contacts,
                             [&](const auto& each) { return each.id == contact; }) > 0;
    });
}

void user_profiles::contact_command(const packet& text) {
    constexpr int max_command = 16383;
    xml_io xml(text.copy_head(max_command).str());
    const xml_io::index command = xml.decode() ? xml.get_tag(xml_io::none) : xml_io::none;
    if (command == xml_io::none)
        return;
    const std::string_view name = xml.text(command);
    const contact_record given = contact_of_command(xml, command);
    const auto profile = static_cast<uint16_t>(xml.get_attrib_int(command, "profile"));
    if (name == "add_profile")
        add_profile(given.name);
    else if (name == "update_profile")
        rename_profile(given.id, given.name);
    else if (name == "delete_profile")
        remove_profile(given.id);
    else if (name == "add_contact")
        add_contact(profile, given);
    else if (name == "update_contact")
        update_contact(profile, given);
    else if (name == "delete_contact")
        remove_contact(profile, given.id);
}

// ---- Observers

void user_profiles::notify_differences(const std::vector<profile_record>& before) const {
    using info = pbx_user_profile_info;
    if (observers_.empty())
        return;
    const std::vector<profile_record> now = user_.record().profiles; // observers may change it
    for (const profile_record& old : before)
        if (!with_id(now, old.id))
            observers_.notify(&info::profile_removed, old.id);
    for (const profile_record& profile : now) {
        const profile_record* old = with_id(before, profile.id);
        if (!old) {
            observers_.notify(&info::profile_added, profile.id);
            continue;
        }
        if (old->name != profile.name)
            observers_.notify(&info::profile_changed, profile.id);
        for (const contact_record& contact : old->contacts)
            if (!with_id(profile.contacts, contact.id))
                observers_.notify(&info::contact_removed, profile.id, contact.id);
        for (const contact_record& contact : profile.contacts) {
            const contact_record* was = with_id(old->contacts, contact.id);
            if (!was || *was != contact)
                observers_.notify(was ? &info::contact_changed : &info::contact_added, profile.id,
                                  contact.id);
        }
    }
    if (are_full(now) != are_full(before))
        observers_.notify(&info::contacts_full, are_full(now));
}

} // namespace tarv_os
