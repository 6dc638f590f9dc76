#include "common/pbx/client/chat/client_im_session.h"

#include "common/os/debug.h"
#include "common/pbx/client/chat/client_chats.h"
#include "common/pbx/client/clean_xml.h"
#include "common/pbx/client/client.h"
#include "common/pbx/client/client_display.h"
#include "common/pbx/client/client_session.h"
#include "common/pbx/legs/endpoint_facilities.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/settings/pbx_settings.h"

namespace tarv_os {

using im_direction = pbx_client_im_call::direction;

const std::string& pbx_client_im_session::own_name() const {
    return session_.user().display_name();
}

// ---- Start, end and state

void pbx_client_im_session::show(std::string_view pseudo) const {
    xml_body_writer notice(xml_declaration::none, "add-im");
    notice.root()
        .number_attribute("id", id_)
        .text_if_any("pseudo", pseudo)
        .flag("meeting-support", session_.client().appshare_available())
        .flag("audioconf-support", !session_.pbx().settings().audioconf_format.empty());
    session_.queue_notification(notice.to_packet());
}

void pbx_client_im_session::close() {
    closing_ = true;
    while (!parties_.empty()) {
        party& left = *parties_.begin()->second;
        remove(left);
        left.leave();
    }
    meetings_.close();
    session_.queue_notification(packet(lib_string("<remove-im id=\"%u\"/>", id_)));
    watch("_pbx_client_im_session");
}

void pbx_client_im_session::follow_state() {
    const bool is_up = std::ranges::any_of(
        parties_, [](const auto& each) { return each.second->state() == im_state::connected; });
    if (std::exchange(up_, is_up) != is_up)
        report_state();
}

void pbx_client_im_session::report_state() const {
    xml_body_writer notice(xml_declaration::none, "update-im");
    notice.root().number_attribute("id", id_).attribute("state", up_ ? "up" : "down");
    session_.queue_notification(notice.to_packet());
}

// ---- Parties

pbx_client_im_call* pbx_client_im_session::find(uint32_t id) const {
    const auto found = parties_.find(id);
    return found == parties_.end() ? nullptr : found->second.get();
}

template <class Visit>
void pbx_client_im_session::each(Visit visit, const party* except) const {
    for (auto at = parties_.begin(); at != parties_.end();) {
        const uint32_t id = at->first;
        if (at->second.get() != except)
            visit(*at->second);
        at = parties_.upper_bound(id);
    }
}

pbx_client_im_call& pbx_client_im_session::add(party_ptr added, std::string_view number,
                                               std::string_view name) {
    party& kept = *added;
    kept.join(*this, next_party_++);
    parties_[kept.id()] = std::move(added);
    xml_body_writer notice(xml_declaration::none, "add-im-call");
    notice.root()
        .number_attribute("im", id_)
        .number_attribute("id", kept.id())
        .text_if_any("number", number)
        .text_if_any("name", name)
        .attribute("direction", kept.from() == im_direction::outgoing ? "outgoing" : "incoming");
    session_.queue_notification(notice.to_packet());
    return kept;
}

pbx_client_im_session::party_ptr pbx_client_im_session::extract_party(party& leaving,
                                                                      uint8_t cause) {
    party_ptr taken = std::move(parties_.extract(leaving.id()).mapped());
    if (!closing_) {
        follow_state();
        each([this](party& other) { send_participants(other); });
    }
    report_removal(leaving, cause);
    return taken;
}

void pbx_client_im_session::report_removal(const party& left, uint8_t cause) const {
    xml_body_writer notice(xml_declaration::none, "remove-im-call");
    notice.root()
        .number_attribute("im", id_)
        .number_attribute("id", left.id())
        .number_if_any("cause", cause == cause_normal ? 0 : cause);
    session_.queue_notification(notice.to_packet());
}

void pbx_client_im_session::add_caller(pbx_im_session& offered) {
    add(std::make_unique<party>(im_direction::incoming), {}, {}).attach(offered);
}

// Removes a party without notifying the others.
void pbx_client_im_session::remove(party& leaving) {
    party_ptr taken = std::move(parties_.extract(leaving.id()).mapped());
    report_removal(leaving);
    end(std::move(taken));
}

void pbx_client_im_session::end(party_ptr left) {
    retire(std::move(left));
    watch("_pbx_client_im_call");
}

void pbx_client_im_session::invite(request message) {
    party& invited =
        add(std::make_unique<party>(im_direction::outgoing), message["number"], message["name"]);
    if (invited.call(session_.user(),
                     session_.phone_settings().party(message["number"], message["name"])))
        return send_chat_state(invited);
    if (invited.retired()) // the party has declined, and is removed already
        return;
    remove(invited);
    if (parties_.empty())
        report_state();
}

void pbx_client_im_session::accept(request message) {
    if (party* accepted = find(message.number("id")))
        accepted->accept();
}

void pbx_client_im_session::clear(request message) {
    if (party* cleared = find(message.number("id")))
        cleared->clear();
}

void pbx_client_im_session::move_party(request message) {
    party* moved = find(message.number("id"));
    pbx_client_im_session* to = all_.find(message.number("target"));
    if (!moved || !to || to == this)
        return;
    party_ptr owned = extract_party(*moved);
    if (parties_.empty())
        all_.end(*this);
    to->add_moved(std::move(owned));
}

void pbx_client_im_session::add_moved(party_ptr moved) {
    const im_state before = moved->state();
    party& joined = add(std::move(moved), {}, {});
    joined.accept();
    if (joined.state() == before && before != im_state::down) // accept() hasn't reported the state
        state_changed(joined);
    send_chat_state(joined);
}

void pbx_client_im_session::state_changed(party& changed) {
    if (changed.state() == im_state::down) {
        party_ptr left = extract_party(changed, changed.cause());
        if (parties_.empty() && !closing_)
            all_.end(*this); // scripts see the end of the chat before that of its last party
        end(std::move(left));
        return;
    }
    const bool is_connected = changed.state() == im_state::connected;
    xml_body_writer notice(xml_declaration::none, "update-im-call");
    notice.root()
        .number_attribute("im", id_)
        .number_attribute("id", changed.id())
        .attribute("state", is_connected ? "connected" : "alerting")
        .text_if_any("number", lib_string("%n", changed.remote().number))
        .text_if_any("name", display_name_of(changed.remote()));
    session_.queue_notification(notice.to_packet());
    if (!is_connected)
        return;
    follow_state();
    each(
        [this](party& other) {
            if (is_connected_besides(other))
                send_participants(other);
        },
        &changed);
}

// ---- The list of other participants, for each party

static bool is_connected_other(const pbx_client_im_call& other, const pbx_client_im_call& one) {
    return &other != &one && other.state() == im_state::connected;
}

bool pbx_client_im_session::is_connected_besides(const party& one) const {
    return std::ranges::any_of(
        parties_, [&](const auto& each) { return is_connected_other(*each.second, one); });
}

void pbx_client_im_session::send_participants(party& to) const {
    xml_body_writer list(xml_declaration::none, "participants");
    for (const auto& [id, other] : parties_)
        if (is_connected_other(*other, to))
            list.root()
                .add("ep")
                .text_if_any("display", display_name_of(other->remote()))
                .text_if_any("name", other->remote().h323.utf8())
                .text_if_any("number",
                             lib_string("%n", number_for_reader(other->remote().number,
                                                                session_.user(), to.remote())));
    to.send({.sender = own_name(), .participants = list.str()});
}

void pbx_client_im_session::send_chat_state(party& joined) const {
    if (!subject_.empty())
        joined.send({.sender = own_name(), .subject = subject_});
    if (is_connected_besides(joined))
        send_participants(joined);
    for (const std::string& url : meetings_.urls())
        joined.send({.sender = own_name(), .message = url});
}

// ---- Messages

void pbx_client_im_session::send_to_all(const fty_event_im_message& message,
                                        const party* except) const {
    each([&](party& each) { each.send(message); }, except);
}

void pbx_client_im_session::show_text(std::string_view sender, std::string_view text,
                                      const char* direction) const {
    xml_body_writer notice(xml_declaration::none, "recv-im");
    notice.root()
        .number_attribute("id", id_)
        .text_if_any("sender", sender)
        .text_if_any("text", text)
        .attribute("direction", direction);
    session_.queue_notification(notice.to_packet());
}

void pbx_client_im_session::report_subject(std::string_view sender) const {
    xml_body_writer notice(xml_declaration::none, "update-im-subject");
    notice.root()
        .number_attribute("id", id_)
        .text_if_any("sender", sender)
        .text_if_any("subject", subject_);
    session_.queue_notification(notice.to_packet());
}

void pbx_client_im_session::set_subject(request message) {
    subject_ = message["text"];
    report_subject(own_name());
    send_to_all({.sender = own_name(), .subject = subject_});
}

void pbx_client_im_session::send_text(request message) {
    show_text(own_name(), message["text"], "outgoing");
    send_to_all({.sender = own_name(), .message = message["text"]});
}

void pbx_client_im_session::send_typing(request) {
    send_to_all({.sender = own_name(), .typing = true});
}

void pbx_client_im_session::invite_all(std::string_view url) const {
    send_to_all({.sender = own_name(), .message = url});
}

void pbx_client_im_session::start_meeting(request) {
    meetings_.start_meeting();
}

void pbx_client_im_session::open_conference(request message) {
    const size_t reserved = message.number("reserve");
    meetings_.open_conference(message["hw"], reserved ? reserved : parties_.size() + 2);
}

void pbx_client_im_session::receive(const party& from, const fty_event_im_message& message) {
    const std::string_view sender = message.sender;
    if (!message.message.empty())
        show_text(sender, message.message, "incoming");
    if (message.subject) {
        subject_ = message.subject.view();
        report_subject(sender);
    }
    if (message.typing || (!message.subject && message.message.empty())) {
        xml_body_writer notice(xml_declaration::none,
                               message.typing ? "notify-im-typing" : "notify-im-typing-stopped");
        notice.root().number_attribute("id", id_).text_if_any("sender", sender);
        session_.queue_notification(notice.to_packet());
    }
    if (message.participants) {
        xml_body_writer notice(xml_declaration::none, "update-im-call-participants");
        notice.root()
            .number_attribute("im", id_)
            .number_attribute("id", from.id())
            .add_xml(clean_xml(message.participants));
        session_.queue_notification(notice.to_packet());
    }
    // Forward only the party's own messages, not those it has forwarded for others.
    const endpoint_addr& remote = from.remote();
    if (sender != own_name() &&
        (remote.dn == sender || remote.cn == sender || is_signed_by_address(message, remote)))
        send_to_all({.sender = message.sender,
                     .subject = message.subject,
                     .message = message.message,
                     .typing = message.typing},
                    &from);
}

} // namespace tarv_os
