// A client's chat with one or more parties. The client is the hub: it forwards what one party sends
// to the others.
#pragma once

#include "common/pbx/client/chat/chat_meetings.h"
#include "common/pbx/client/chat/client_im_call.h"

#include <map>

namespace tarv_os {

class pbx_client_chats;
class pbx_client_request;

// A client's chat, which ends when the last party leaves.
class pbx_client_im_session final : public retirable, private chat_meetings::listener {
public:
    MEM_CLASS(pbx_client_im_session, "pbx_client_im_session")
    pbx_client_im_session(pbx_client_session& session, pbx_client_chats& all, uint32_t id)
        : session_(session), all_(all), id_(id), meetings_(session, id, *this) {}

    uint32_t id() const { return id_; }
    void show(std::string_view pseudo) const; // notifies the client of the new chat
    void add_caller(pbx_im_session& offered); // adds the party that has opened this chat
    void close();                             // called by pbx_client_chats, which then deletes it

    // ---- Client requests

    using request = const pbx_client_request&;
    void set_subject(request message);
    void send_text(request message);
    void send_typing(request);
    void start_meeting(request);
    void open_conference(request message);
    void invite(request message);
    void accept(request message);
    void clear(request message);
    void move_party(request message);

    // ---- Events from parties

    void state_changed(pbx_client_im_call& party);
    void receive(const pbx_client_im_call& from, const fty_event_im_message& message);

private:
    using party = pbx_client_im_call;
    using party_ptr = std::unique_ptr<party>;

    party* find(uint32_t id) const; // null if not found
    party& add(party_ptr added, std::string_view number, std::string_view name);
    party_ptr extract_party(party& leaving, uint8_t cause = 0);
    void remove(party& leaving);
    void report_removal(const party& left, uint8_t cause = 0) const;
    static void end(party_ptr left);
    void add_moved(party_ptr moved);

    // Visits all parties but `except`. They may leave while they are visited.
    template <class Visit>
    void each(Visit visit, const party* except = nullptr) const;
    void send_to_all(const fty_event_im_message& message, const party* except = nullptr) const;
    void send_chat_state(party& joined) const;
    bool is_connected_besides(const party& one) const; // true if other parties are connected
    void send_participants(party& to) const;

    void follow_state();
    void report_state() const;
    void show_text(std::string_view sender, std::string_view text,
                   const char* direction) const override;
    void invite_all(std::string_view url) const override;
    void report_subject(std::string_view sender) const;
    const std::string& own_name() const;

    pbx_client_session& session_;
    pbx_client_chats& all_;
    const uint32_t id_;
    std::map<uint32_t, party_ptr> parties_;
    uint32_t next_party_ = 0;
    bool up_ = false; // true while a party is connected
    bool closing_ = false;
    std::string subject_;
    chat_meetings meetings_;
};

} // namespace tarv_os
