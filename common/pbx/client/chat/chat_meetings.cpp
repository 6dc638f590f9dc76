#include "common/pbx/client/chat/chat_meetings.h"

#include "common/os/log_events.h"
#include "common/pbx/client/chat/client_im_meeting.h"
#include "common/pbx/client/client.h"
#include "common/pbx/client/client_session.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/settings/pbx_links.h"
#include "common/pbx/settings/pbx_settings.h"
#include "common/pbx/users/pbx_user.h"
#include "common/pbx/users/user_identity.h"

namespace tarv_os {

std::vector<std::string> chat_meetings::urls() const {
    std::vector<std::string> urls;
    if (!conference_url_.empty())
        urls.push_back(conference_url_);
    if (const appshare_meeting* meeting = meeting_ ? meeting_->urls() : nullptr)
        if (!meeting->attendee_url().empty())
            urls.emplace_back(meeting->attendee_url());
    return urls;
}

void chat_meetings::report() const {
    const appshare_meeting* urls = meeting_urls();
    if (conference_url_.empty() && !urls)
        return;
    xml_body_writer notice(xml_declaration::none, "update-im-uc");
    const xml_body_node root = notice.root();
    root.number_attribute("id", chat_).text_if_any("audioconf", conference_url_);
    if (urls)
        root.attribute("meeting-presenter", urls->presenter_url())
            .attribute("meeting-audience", urls->attendee_url());
    session_.queue_notification(notice.to_packet());
}

void chat_meetings::close() {
    conference_.stop();
    if (meeting_)
        remove_meeting();
}

// ---- The conference

void chat_meetings::open_conference(const std::string& hw, size_t seats) {
    constexpr size_t last_room = 99;
    std::string room(session_.pbx().settings().audioconf_format);
    if (room.empty() || !conference_.is_idle())
        return;
    if (const size_t place = room.find("%r"); place != room.npos)
        room.replace(place, 2, lib_string("%02u", std::min(seats, last_room)));
    conference_url_.clear();
    conference_.dial(hw, room);
}

void chat_meetings::conference_connected(const party_number& number) {
    conference_url_ = lib_string("tel:%n", number);
    report();
    to_.invite_all(conference_url_);
}

// ---- The meeting

const appshare_meeting* chat_meetings::meeting_urls() const {
    const appshare_meeting* urls = meeting_ ? meeting_->urls() : nullptr;
    return urls && !urls->presenter_url().empty() && !urls->attendee_url().empty() ? urls : nullptr;
}

void chat_meetings::start_meeting() {
    if (meeting_) {
        session_.client().log(session_, "reuse meeting");
        if (const appshare_meeting* urls = meeting_urls()) {
            to_.show_text(session_.user().display_name(), urls->presenter_url(), "outgoing");
            to_.invite_all(urls->attendee_url());
        }
        return;
    }
    meeting_ =
        &session_.client().keep(std::make_unique<pbx_client_im_meeting>(session_.client(), *this));
    meeting_->create(lib_string("%H", kernel::create_guid()),
                     lib_string("%s@%s", session_.user().identity().h323(),
                                session_.pbx().settings().system_name));
}

void chat_meetings::meeting_created() {
    session_.client().log(session_, "create meeting");
    report();
    if (const appshare_meeting* urls = meeting_urls())
        to_.invite_all(urls->attendee_url());
}

void chat_meetings::meeting_failed(const text& error) {
    session_.client().log(session_, lib_string("create meeting failed (%s)", error).c_str());
    if (error) {
        const std::string message = lib_string("Could not create meeting: %s", error);
        to_.show_text("ERROR", message, "incoming");
        if (!session_.client().options().disable_log)
            session_.pbx().own_serial().send(
                session_.pbx().links().log,
                log_event_error{.code = 0x1d0000, .message = message, .source = "zeLKO"});
    }
    remove_meeting();
}

void chat_meetings::remove_meeting() {
    if (meeting_->urls())
        session_.client().log(session_, "delete meeting");
    std::exchange(meeting_, nullptr)->remove();
}

} // namespace tarv_os
