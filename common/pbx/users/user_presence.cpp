#include "common/pbx/users/user_presence.h"

#include "common/pbx/pbx_pseudo.h"
#include "common/pbx/users/pbx_user.h"
#include "common/pbx/users/user_calls.h"
#include "common/pbx/users/user_im.h"
#include "common/pbx/users/user_registrations.h"

namespace tarv_os {

presence::status user_presence::status_of(const presence_record& stored) const {
    if (stored.status != presence::unset)
        return stored.status;
    const bool open = (stored.contact == phones && !user_.registrations().empty()) ||
                      (stored.contact == chats && user_.im().is_open());
    return open ? presence::open : presence::closed;
}

std::vector<fty_event_presence_notify> user_presence::current() const {
    std::vector<presence_record> stored = user_.record().presence;
    for (const char* contact : {phones, chats})
        if (std::ranges::find(stored, contact, &presence_record::contact) == stored.end())
            stored.push_back({.contact = contact});

    std::vector<fty_event_presence_notify> entries;
    for (const presence_record& entry : stored)
        entries.push_back({.status = status_of(entry),
                           .activity = entry.activity,
                           .note = text::unless_empty(entry.note),
                           .contact = entry.contact});
    if (const pbx_pseudo_user* object = user_.pseudo())
        object->filter_presence(entries);
    return entries;
}

std::vector<fty_event_presence_notify> user_presence::seen_with(uint32_t rights) const {
    const bool talks = (rights & pbx_right::on_the_phone) && user_.calls().busy();
    std::vector<fty_event_presence_notify> entries = current();
    // Without these rights, a viewer doesn't even learn that the user has further contacts.
    if (!(rights & (pbx_right::online | pbx_right::activity | pbx_right::note)))
        entries = {{.contact = phones}, {.contact = chats}};
    for (fty_event_presence_notify& entry : entries) {
        if (!(rights & pbx_right::online))
            entry.status = presence::closed;
        if (!(rights & pbx_right::activity))
            entry.activity = presence::none;
        if (!(rights & pbx_right::note))
            entry.note = {};
        if (talks && entry.contact == phones && entry.activity == presence::none)
            entry.activity = presence::on_the_phone;
    }
    return entries;
}

void user_presence::set_presence(presence_record entry) {
    if (entry.contact.empty())
        entry.contact = phones;
    const bool says_nothing = entry == presence_record{.contact = entry.contact};
    user_.rewrite([&](user_record& record) {
        auto& stored = record.presence;
        const auto old = std::ranges::find(stored, entry.contact, &presence_record::contact);
        if (old == stored.end() && says_nothing)
            return false;
        if (old == stored.end())
            stored.push_back(entry);
        else if (says_nothing)
            stored.erase(old);
        else
            *old = entry;
        return true;
    });
}

} // namespace tarv_os
