#include "common/pbx/client/contacts/client_contact.h"

#include "common/lib/document/xml_body.h"
#include "common/lib/enum_words.h"
#include "common/os/debug.h"
#include "common/pbx/client/client.h"
#include "common/pbx/client/client_display.h"
#include "common/pbx/client/client_session.h"
#include "common/pbx/users/user_presence.h"

namespace tarv_os {

pbx_client_contact::pbx_client_contact(pbx_client_session& session, contact_record record)
    : session_(session), record_(std::move(record)), calls_(session, record_.id) {
    report("add-contact");
    start();
}

pbx_client_contact::~pbx_client_contact() {
    stop();
    xml_body_writer removal(xml_declaration::none, "remove-contact");
    removal.root().number_attribute("id", record_.id);
    session_.queue_notification(removal.to_packet());
    watch("_pbx_client_contact");
}

void pbx_client_contact::change(contact_record record) {
    stop();
    record_ = std::move(record);
    report("update-contact");
    start();
}

void pbx_client_contact::report(const char* element) const {
    static constexpr enum_words<contact_record::external> types{"int", "tel", "sip"};
    xml_body_writer update(xml_declaration::none, element);
    update.root()
        .number_attribute("id", record_.id)
        .attribute("type", types[record_.ext])
        .text_if_any("display", record_.dsp)
        .text_if_any("number", record_.num)
        .text_if_any("name", record_.name)
        .flag("presence", record_.presence)
        .flag("dialog", record_.dialog);
    session_.queue_notification(update.to_packet());
}

// ---- Monitoring the party

void pbx_client_contact::start() {
    const bool internal = record_.ext == contact_record::external::no;
    sig_party party;
    if (!record_.name.empty())
        party = session_.phone_settings().party({}, record_.name);
    else if (internal)
        party = session_.phone_settings().party(record_.num, {});
    if (party.empty())
        return;
    if (internal || record_.presence)
        monitor_ = monitor_presence(session_.user(), *this, party);
    if (internal || record_.dialog)
        calls_.start(party);
}

void pbx_client_contact::stop() {
    monitor_ = nullptr;
    calls_.stop();
    rights_ = 0;
    presence_ = {};
}

void pbx_client_contact::monitor_state(const endpoint_addr& target, bool up, uint32_t rights) {
    rights_ = rights;
    if (!up) {
        presence_ = {};
        report_presence();
    }
    xml_body_writer update(xml_declaration::none, "update-contact-state");
    const xml_body_node contact = update.root().number_attribute("id", record_.id);
    contact.attribute("state", up ? "up" : "down");
    if (up) {
        contact.text_if_any("displaynumber", lib_string("%n", target.number))
            .text_if_any("displayname",
                         record_.dsp.empty() ? display_name_of(target) : record_.dsp);
        if (record_.ext == contact_record::external::no && record_.name.empty())
            contact.text_if_any("name", target.h323.utf8());
        contact.text_if_any("email", target.extra.view());
    }
    session_.queue_notification(update.to_packet());
}

// ---- Presence

void pbx_client_contact::presence_flags(uint32_t rights) {
    const auto has_changed = [&](uint32_t right, bool has_value) {
        return rights & right ? !(rights_ & right) && has_value : (rights_ & right) != 0;
    };
    const bool changed =
        has_changed(pbx_right::online, presence_.phone_status || presence_.im_status) ||
        has_changed(pbx_right::activity, !presence_.activity.empty()) ||
        (((rights ^ rights_) & pbx_right::note) && !presence_.note.empty());
    rights_ = rights;
    if (changed)
        report_presence();
}

void pbx_client_contact::presence_update(const std::vector<fty_event_presence_notify>& entries) {
    presence_ = {};
    if (!entries.empty()) {
        presence_.activity = presence_activity_name(entries.front().activity);
        presence_.note = entries.front().note;
    }
    for (const fty_event_presence_notify& entry : entries)
        if (entry.contact == user_presence::phones)
            presence_.phone_status = presence_status_name(entry.status);
        else if (entry.contact == user_presence::chats)
            presence_.im_status = presence_status_name(entry.status);
    if (rights_ & (pbx_right::online | pbx_right::activity | pbx_right::note))
        report_presence();
}

pbx_client_contact::presence_texts pbx_client_contact::visible() const {
    const auto if_allowed = [this](uint32_t right, const text& value) {
        return rights_ & right ? value : text();
    };
    return {.phone_status = if_allowed(pbx_right::online, presence_.phone_status),
            .im_status = if_allowed(pbx_right::online, presence_.im_status),
            .activity = if_allowed(pbx_right::activity, presence_.activity),
            .note = if_allowed(pbx_right::note, presence_.note)};
}

void pbx_client_contact::report_presence() const {
    if (session_.client().options().disable_presence)
        return;
    const presence_texts seen = visible();
    xml_body_writer update(xml_declaration::none, "update-contact-presence");
    update.root()
        .number_attribute("id", record_.id)
        .text_if_any("phone-status", seen.phone_status)
        .text_if_any("im-status", seen.im_status)
        .text_if_any("activity", seen.activity)
        .text_if_any("note", seen.note);
    session_.queue_notification(update.to_packet());
}

} // namespace tarv_os
