#include "common/pbx/client/calls/client_ep_request.h"

#include "common/os/debug.h"
#include "common/pbx/client/calls/client_endpoints.h"
#include "common/pbx/client/client.h"
#include "common/pbx/client/client_display.h"
#include "common/pbx/client/client_session.h"
#include "common/pbx/users/pbx_user.h"
#include "common/pbx/users/user_presence.h"

namespace tarv_os {

// After this time the answer is sent without the presence.
constexpr uint32_t presence_wait_ticks = 10;
constexpr uint32_t presence_rights = pbx_right::activity | pbx_right::online | pbx_right::note;

pbx_client_ep_request::pbx_client_ep_request(pbx_client_session& session, std::string number,
                                             std::string name)
    : serial(session.client(), "PBX_CLIENT_EP_REQUEST", 0), session_(session),
      number_(std::move(number)), name_(std::move(name)), timer_(*this) {}

pbx_client_ep_request::~pbx_client_ep_request() {
    if (!retired()) // the session has ended first
        watch("_pbx_client_ep_request");
}

void pbx_client_ep_request::start() {
    const sig_party target = name_.empty() ? session_.phone_settings().party(number_, {})
                                           : session_.phone_settings().party({}, name_);
    dialog_monitor_ = monitor_dialog(session_.user(), dialogs_, target);
    presence_monitor_ = monitor_presence(session_.user(), *this, target, monitor_retry::no);
}

void pbx_client_ep_request::abort() {
    xml_body_writer answer(xml_declaration::none, "ep-complete");
    name_target(answer).flag("aborted", true);
    session_.queue_notification(answer.to_packet());
    session_.endpoints().end_request();
}

void pbx_client_ep_request::complete() {
    xml_body_writer answer(xml_declaration::none, "ep-complete");
    name_target(answer).flag("found", found_);
    session_.queue_notification(answer.to_packet());
    session_.endpoints().end_request();
}

xml_body_node pbx_client_ep_request::name_target(xml_body_writer& element) const {
    return element.root().text_if_any("number", number_).text_if_any("name", name_);
}

void pbx_client_ep_request::monitor_state(const endpoint_addr& target, bool up, uint32_t rights) {
    if (retired())
        return;
    rights_ = rights;
    found_ = up;
    if (!up)
        return complete();
    if (target.is_set() || !target.extra.empty()) {
        xml_body_writer display(xml_declaration::none, "ep-display");
        name_target(display)
            .text_if_any("displaynumber", lib_string("%n", target.number))
            .text_if_any("displayname", display_name_of(target))
            .text_if_any("h323", target.h323.utf8())
            .text_if_any("email", target.extra);
        session_.queue_notification(display.to_packet());
    }
    if (rights_ & presence_rights)
        timer_.start(presence_wait_ticks);
    else
        complete();
}

void pbx_client_ep_request::presence_update(const std::vector<fty_event_presence_notify>& entries) {
    if (retired() || !(rights_ & presence_rights))
        return;
    timer_.stop();
    const auto status_of = [&](const char* contact) -> const char* {
        const auto last = std::find_if(entries.rbegin(), entries.rend(),
                                       [=](const auto& entry) { return entry.contact == contact; });
        return last == entries.rend() ? nullptr : presence_status_name(last->status);
    };
    xml_body_writer presence(xml_declaration::none, "ep-presence");
    const xml_body_node ep = name_target(presence);
    if (rights_ & pbx_right::online)
        ep.attribute("phone-status", status_of(user_presence::phones))
            .attribute("im-status", status_of(user_presence::chats));
    if (!entries.empty() && rights_ & pbx_right::activity)
        ep.text_if_any("activity", text(presence_activity_name(entries.front().activity)));
    if (!entries.empty() && rights_ & pbx_right::note)
        ep.text_if_any("note", entries.front().note);
    ep.flag("has-calls",
            dialogs_.count && dialogs_.rights & (pbx_right::dialog | pbx_right::on_the_phone));
    session_.queue_notification(presence.to_packet());
    complete();
}

} // namespace tarv_os
