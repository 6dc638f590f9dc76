// A browser at the PBX. Each message, in either direction, is a JSON object with a "messageType".
#pragma once

#include "common/lib/document/json.h"
#include "common/os/kernel.h"
#include "common/pbx/websocket/pbx_websocket_sig.h"
#include "common/pbx/websocket/pbx_websocket_subscription.h"
#include "common/protocol/soap/ws_session.h"

#include <map>

namespace tarv_os {

class pbx_api;
class pbx_websocket;

struct websocket_message {
    explicit websocket_message(const char* type);

    json_io document;
    const json_io::index top;
};

// Has no user until a login proves the password. Closes when the user is deleted.
class pbx_websocket_session final : public ws_connection,
                                    // Element of pbx_websocket::unauthenticated_.
                                    public list_element,
                                    private pbx_user_holder {
public:
    MEM_CLASS(pbx_websocket_session, "pbx_websocket_session")
    pbx_websocket_session(pbx_websocket& module, const modular_login& login);
    ~pbx_websocket_session() override;

    pbx_api& pbx() const;
    void send(const websocket_message& message) { send_message(message.document.encode()); }
    void remove(pbx_websocket_sig& line);
    void close();

private:
    using request = const json_io&; // the message; its top item is an object
    struct request_kind {
        std::string_view type;
        void (pbx_websocket_session::*handler)(request);
    };
    static const request_kind requests[]; // allowed after login

    void receive(packet message) override;

    void on_login(request message);
    bool log_in(request message);
    void complete_login(pbx_user& user, std::string_view proof);
    void challenge();
    std::string digest(const char* whose, std::string_view user_name, std::string_view password,
                       uint32_t client_nonce) const;

    void on_create_sig(request message);
    uint32_t open_line(const char* hw, std::string_view place); // 0 if there is no device for it
    void on_delete_sig(request message);
    void on_sig_channels(request message);
    pbx_websocket_sig* line_of(request message) const; // null if not found

    void on_subscribe(request message);
    void on_unsubscribe(request message);
    void remove(pbx_websocket_subscription& subscription);

    void user_ends(pbx_user&) override;
    void login_changed(pbx_user& user) override;
    void remove_all();

    pbx_websocket& module_;
    const ip_addr address_;
    const bool secure_;
    const guid id_ = kernel::create_guid();
    uint32_t nonce_ = 0; // nonce of the last challenge; 0 once it has been used

    pbx_user* user_ = nullptr;
    uint32_t last_line_ = 0;
    std::map<uint32_t, std::unique_ptr<pbx_websocket_sig>> lines_;
    std::map<sig_party, std::unique_ptr<pbx_websocket_subscription>, endpoint_order> subscriptions_;
};

} // namespace tarv_os
