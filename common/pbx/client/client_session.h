// A client's session, as its parts use it, and the map of this folder.
//
//   client.h                 the module "pbx_client", which owns the sessions
//   client_request.h         the table of requests, to which each part adds its own
//   client_signature.h       how client and PBX prove that they know the password
//   client_replies.h         the answers to signed requests
//   client_poll.h            notifications to the client
//   client_phone_settings.h  settings shared with the user's phones
//   client_options.h         lists that a client sends
//   client_display.h         how clients show calls and their parties
//   calls/      calls, displays of special objects, and lookups of parties
//   contacts/   profiles and contacts, the user's presence, and who may see it
//   settings/   diversions, mobiles, devices and registrations
//   directory/  searches in directories
//   chat/       chats and meetings
//
// A request for something that doesn't exist does nothing, but is answered all the same.
#pragma once

#include "common/pbx/client/client_phone_settings.h"
#include "common/pbx/client/client_poll.h"
#include "common/pbx/client/client_replies.h"
#include "common/pbx/client/client_request.h"
#include "common/pbx/client/client_signature.h"
#include "common/pbx/pbx_observers.h"
#include "common/pbx/registrar/user_login.h"

namespace tarv_os {

class pbx_api;
class pbx_client;
class pbx_client_calls;
class pbx_client_chats;
class pbx_client_contacts;
class pbx_client_endpoints;
class pbx_client_searches;
class pbx_client_settings;

// Ends when its user is deleted, when the client logs out, or when it stops asking for
// notifications.
class pbx_client_session final : private pbx_user_holder {
public:
    MEM_CLASS_DESCRIBED(pbx_client_session, "pbx_client_session", describe)
    pbx_client_session(pbx_client& client, uint32_t id, const pbx_client_request& connect);
    ~pbx_client_session();

    // ---- For its parts, which exist from login to the end of the session

    pbx_client& client() const { return client_; }
    pbx_api& pbx() const;
    pbx_user& user() const { return *user_; }
    client_phone_settings& phone_settings() { return *phone_settings_; }
    const client_phone_settings& phone_settings() const { return *phone_settings_; }

    // Queues one element for the next update to the client. Does nothing for an empty packet.
    //
    //     xml_body_writer update(xml_declaration::none, "update-call");
    //     update.root().number_attribute("id", id_).flag("hold", held);
    //     session.queue_notification(update.to_packet());
    void queue_notification(packet element) { poll_.queue(std::move(element)); }
    // Key that encrypts secrets in the next update.
    std::string notification_key() const { return poll_.key(); }

    pbx_client_calls& calls() const;
    pbx_client_contacts& contacts() const;
    pbx_client_settings& settings() const;
    pbx_client_searches& searches() const;
    pbx_client_chats& chats() const;
    pbx_client_endpoints& endpoints() const;

    // ---- For the client module

    enum class state : uint8_t { closed, wait_login, connected, redirected };

    uint32_t id() const { return signature_.session; }
    state current() const { return state_; }
    packet info() const; // the element "client-session"
    std::string log_line(const char* what) const;

    packet request_login(); // returns the element "login-request" for a new client
    enum class login_result : uint8_t { refused, failed, redirected, connected };
    login_result login(const pbx_client_request& request, packet& answer);
    bool keep_poll_open(serial& requester, const pbx_client_request& request); // false: refused
    // The answer to a signed request; none if it is refused.
    packet close(const pbx_client_request& request);
    packet run(const pbx_client_request& request);
    bool on_timeout();                // false: the session must end
    bool is_served_elsewhere() const; // true when another PBX serves the user now

private:
    struct parts;

    static void describe(const void* session, packet& into);
    void user_ends(pbx_user& user) override;
    void login_changed(pbx_user& user) override;
    packet change_password(const pbx_client_request& request);
    void start(uint32_t profile);
    packet connect();
    packet redirect(const pbx_address& to);

    pbx_client& client_;
    client_signature signature_;
    std::string new_password_; // chosen by this client, which still signs with the old one
    const uint32_t created_;
    const uint32_t version_;
    const std::string launcher_;
    state state_ = state::closed;
    client_replies replies_{signature_};
    client_poll poll_;

    pbx_user* user_ = nullptr; // set at login
    std::optional<login_server> login_server_;
    std::optional<client_phone_settings> phone_settings_;
    std::unique_ptr<parts> parts_;
};

} // namespace tarv_os
