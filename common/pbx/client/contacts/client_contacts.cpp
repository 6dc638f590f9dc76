#include "common/pbx/client/contacts/client_contacts.h"

#include "common/lib/document/xml_body.h"
#include "common/pbx/client/client.h"
#include "common/pbx/client/client_session.h"
#include "common/pbx/users/pbx_user.h"
#include "common/pbx/users/user_presence.h"
#include "common/pbx/users/user_profiles.h"

namespace tarv_os {

pbx_client_contacts::pbx_client_contacts(pbx_client_session& session) : session_(session) {}

pbx_client_contacts::~pbx_client_contacts() {
    remove_all();
}

constexpr uint16_t no_entry = 0;

static uint16_t entry_id(uint32_t given) {
    return given <= UINT16_MAX ? static_cast<uint16_t>(given) : no_entry;
}

void pbx_client_contacts::report(uint32_t wanted) {
    const std::vector<profile_record>& profiles = session_.user().record().profiles;
    const profile_record* selected = session_.user().profiles().find(entry_id(wanted));
    select(selected ? selected->id : profiles.empty() ? no_entry : profiles.front().id);
}

void pbx_client_contacts::observe() {
    pbx_user& user = session_.user();
    user.profiles().add_info(*this);
    own_presence_ = monitor_presence(user, *this, {.name = user.address().h323});
}

// ---- Profiles

void pbx_client_contacts::select(uint16_t profile) {
    profile_ = profile;
    remove_all();
    report_profiles();
    const user_profiles& profiles = session_.user().profiles();
    if (const profile_record* selected = profiles.find(profile))
        for (const contact_record& contact : selected->contacts)
            add(contact);
    contacts_full(profiles.contacts_full());
}

void pbx_client_contacts::report_profiles() const {
    xml_body_writer update(xml_declaration::none, "update-profiles");
    for (const profile_record& each : session_.user().record().profiles)
        update.root()
            .add("profile")
            .number_attribute("id", each.id)
            .text_if_any("name", each.name)
            .flag("active", each.id == profile_);
    session_.queue_notification(update.to_packet());
}

void pbx_client_contacts::profile_changed(uint16_t) {
    report_profiles();
}

void pbx_client_contacts::profile_removed(uint16_t profile) {
    if (profile == profile_)
        report(0);
    else
        report_profiles();
}

// ---- Contacts

pbx_client_contact* pbx_client_contacts::find(uint16_t contact) const {
    const auto found = std::ranges::find(contacts_, contact, &pbx_client_contact::id);
    return found == contacts_.end() ? nullptr : found->get();
}

void pbx_client_contacts::add(const contact_record& contact) {
    if (!find(contact.id))
        contacts_.push_back(std::make_unique<pbx_client_contact>(session_, contact));
}

void pbx_client_contacts::remove_all() {
    while (!contacts_.empty())
        contacts_.pop_front();
}

void pbx_client_contacts::contact_added(uint16_t profile, uint16_t contact) {
    const contact_record* added = session_.user().profiles().find(profile, contact);
    if (added && profile == profile_)
        add(*added);
}

void pbx_client_contacts::contact_changed(uint16_t profile, uint16_t contact) {
    const contact_record* changed = session_.user().profiles().find(profile, contact);
    if (pbx_client_contact* shown = find(contact); shown && changed && profile == profile_)
        shown->change(*changed);
}

void pbx_client_contacts::contact_removed(uint16_t profile, uint16_t contact) {
    if (profile == profile_)
        std::erase_if(contacts_, [&](const auto& each) { return each->id() == contact; });
}

void pbx_client_contacts::contacts_full(bool full) {
    if (std::exchange(full_, full) == full)
        return;
    xml_body_writer update(xml_declaration::none, "maximum-contact");
    update.root().flag("reached", full);
    session_.queue_notification(update.to_packet());
}

// ---- The user's own presence

using presence_entry = fty_event_presence_notify;

static bool has_activity_or_note(const presence_entry& entry) {
    return entry.activity || !entry.note.empty();
}

void pbx_client_contacts::monitor_state(const endpoint_addr&, bool up, uint32_t) {
    if (!up)
        report_presence({});
}

void pbx_client_contacts::presence_update(const std::vector<presence_entry>& entries) {
    has_im_presence_ = std::ranges::any_of(entries, [](const presence_entry& each) {
        return each.contact == user_presence::chats && has_activity_or_note(each);
    });
    report_presence(entries);
}

void pbx_client_contacts::report_presence(const std::vector<presence_entry>& entries) const {
    if (session_.client().options().disable_presence)
        return;
    xml_body_writer update(xml_declaration::none, "update-presence");
    const auto put = [&](const char* activity, const char* note, const presence_entry& entry) {
        update.root()
            .text_if_any(activity, text(presence_activity_name(entry.activity)))
            .text_if_any(note, entry.note);
    };
    const auto is_of_phones = [](const presence_entry& each) {
        return each.contact == user_presence::phones;
    };
    const auto phones = std::ranges::find_if(entries, [&](const presence_entry& each) {
        return is_of_phones(each) && has_activity_or_note(each);
    });
    if (phones != entries.end())
        put("activity", "note", *phones);
    if (!entries.empty())
        put("display-activity", "display-note", entries[0]);
    if (entries.size() > 1 && is_of_phones(entries[0]))
        put("next-activity", "next-note", entries[1]);
    session_.queue_notification(update.to_packet());
}

void pbx_client_contacts::set_presence(const std::string& activity, const std::string& note) {
    user_presence& presence = session_.user().presence();
    presence.set_presence({.contact = user_presence::phones,
                           .activity = presence_activity_from_name(activity.c_str()),
                           .note = note});
    if (has_im_presence_)
        presence.set_presence({.contact = user_presence::chats});
}

// ---- Requests

namespace {

void add_client_profile(pbx_client_session& session, const pbx_client_request& request) {
    session.user().profiles().add_profile(request["name"]); // also selects the new profile
}

void remove_client_profile(pbx_client_session& session, const pbx_client_request& request) {
    session.user().profiles().remove_profile(entry_id(request.number("id")));
}

void rename_client_profile(pbx_client_session& session, const pbx_client_request& request) {
    session.user().profiles().rename_profile(entry_id(request.number("id")), request["name"]);
}

void select_client_profile(pbx_client_session& session, const pbx_client_request& request) {
    const uint16_t profile = entry_id(request.number("id"));
    if (session.user().profiles().find(profile))
        session.contacts().select(profile);
}

// None if the request lacks an argument that this type of contact needs.
std::optional<contact_record> requested_contact(const pbx_client_request& request) {
    using external = contact_record::external;
    contact_record contact{.id = entry_id(request.number("id")),
                           .name = request["name"],
                           .num = request["number"],
                           .dsp = request["display"],
                           .ext = request.is("type", "tel")   ? external::tel
                                  : request.is("type", "sip") ? external::sip
                                                              : external::no,
                           .presence = request.is("presence", "true"),
                           .dialog = request.is("dialog", "true")};
    const bool lacks_number = contact.ext == external::tel && contact.num.empty();
    const bool lacks_name = contact.ext == external::sip && contact.name.empty();
    return lacks_number || lacks_name ? std::nullopt : std::optional(std::move(contact));
}

void add_client_contact(pbx_client_session& session, const pbx_client_request& request) {
    user_profiles& profiles = session.user().profiles();
    const std::optional<contact_record> contact = requested_contact(request);
    if (!contact)
        return;
    if (!profiles.find(session.contacts().profile()))
        profiles.add_profile("."); // also selects the new profile
    profiles.add_contact(session.contacts().profile(), *contact);
}

void update_client_contact(pbx_client_session& session, const pbx_client_request& request) {
    if (const std::optional<contact_record> contact = requested_contact(request))
        session.user().profiles().update_contact(session.contacts().profile(), *contact);
}

void remove_client_contact(pbx_client_session& session, const pbx_client_request& request) {
    session.user().profiles().remove_contact(session.contacts().profile(),
                                             entry_id(request.number("id")));
}

void pick_up_contact_call(pbx_client_session& session, const pbx_client_request& request) {
    if (pbx_client_contact* contact = session.contacts().find(entry_id(request.number("contact"))))
        contact->calls().pick_up(request.number("id"));
}

void update_client_presence(pbx_client_session& session, const pbx_client_request& request) {
    session.contacts().set_presence(request["activity"], request["note"]);
}

const pbx_client_method contact_methods[] = {
    {"profile-add", "name", add_client_profile},
    {"profile-remove", "id", remove_client_profile},
    {"profile-update", "id name", rename_client_profile},
    {"profile-select", "id", select_client_profile},
    {"contact-add", "[type] [display] number|name [presence] [dialog]", add_client_contact},
    {"contact-remove", "id", remove_client_contact},
    {"contact-update", "id [type] [display] number|name [presence] [dialog]",
     update_client_contact},
    {"contact-call-pickup", "contact id", pick_up_contact_call},
    {"presence-update", "[activity] [note]", update_client_presence},
};

} // namespace
} // namespace tarv_os
