#include "common/pbx/client/chat/client_chats.h"

#include "common/pbx/client/chat/client_im_session.h"
#include "common/pbx/client/client_session.h"
#include "common/pbx/users/pbx_user.h"
#include "common/pbx/users/user_im.h"

namespace tarv_os {

pbx_client_chats::pbx_client_chats(pbx_client_session& session) : session_(session) {}

pbx_client_chats::~pbx_client_chats() {
    session_.user().im().remove_info(*this);
    while (!chats_.empty())
        end(*chats_.begin()->second);
}

void pbx_client_chats::observe() {
    session_.user().im().add_info(*this);
}

void pbx_client_chats::set_status(std::string_view name) {
    using presence_of = user_im::presence_of;
    session_.user().im().set_im_state(*this, name == presence_status_name(presence::open)
                                                 ? presence_of::open
                                                 : presence_of::closed);
}

// ---- The chats

pbx_client_im_session& pbx_client_chats::add(std::string_view pseudo) {
    const uint32_t id = next_id_++;
    auto& added = chats_[id];
    added = std::make_unique<pbx_client_im_session>(session_, *this, id);
    added->show(pseudo);
    return *added;
}

pbx_client_im_session* pbx_client_chats::find(uint32_t id) const {
    const auto found = chats_.find(id);
    return found == chats_.end() ? nullptr : found->second.get();
}

void pbx_client_chats::end(pbx_client_im_session& chat) {
    auto ended = std::move(chats_.extract(chat.id()).mapped());
    ended->close();
    retire(std::move(ended));
}

void pbx_client_chats::im_session_added(pbx_im_session& offered) {
    add().add_caller(offered);
}

// ---- Requests

namespace {

using chat = pbx_client_im_session;
using request = const pbx_client_request&;
using chat_operation = void (chat::*)(request);

void run(chat* in, chat_operation operation, request message) {
    if (in)
        (in->*operation)(message);
}

// In a request about a chat, "id" is the chat's id. In a request about one party of the chat, "id"
// is the party's id, and "im" is the chat's id.
template <chat_operation Operation>
void in_chat(pbx_client_session& session, request message) {
    run(session.chats().find(message.number("id")), Operation, message);
}
template <chat_operation Operation>
void with_party(pbx_client_session& session, request message) {
    run(session.chats().find(message.number("im")), Operation, message);
}

const pbx_client_method chat_methods[] = {
    {"im-add", "[pseudo]",
     [](pbx_client_session& session, request message) { session.chats().add(message["pseudo"]); }},
    {"im-remove", "id",
     [](pbx_client_session& session, request message) {
         if (chat* removed = session.chats().find(message.number("id")))
             session.chats().end(*removed);
     }},
    {"im-subject", "id text", in_chat<&chat::set_subject>},
    {"im-typing", "id", in_chat<&chat::send_typing>},
    {"im-send", "id text", in_chat<&chat::send_text>},
    {"im-meeting", "id", in_chat<&chat::start_meeting>},
    {"im-audioconf", "id hw [reserve]", in_chat<&chat::open_conference>},
    {"im-call-initiate", "im number|name", with_party<&chat::invite>},
    {"im-call-connect", "im id", with_party<&chat::accept>},
    {"im-call-join", "im id target", with_party<&chat::move_party>},
    {"im-call-clear", "im id", with_party<&chat::clear>},
    {"im-status-update", "[status]",
     [](pbx_client_session& session, request message) {
         session.chats().set_status(message["status"]);
     }},
};

} // namespace
} // namespace tarv_os
