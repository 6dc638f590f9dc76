#include "common/pbx/websocket/pbx_websocket_session.h"

#include "common/lib/crypto/hmac.h"
#include "common/lib/crypto/sha.h"
#include "common/lib/str.h"
#include "common/os/debug.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/registrar/registrar.h"
#include "common/pbx/registrar/user_login.h"
#include "common/pbx/settings/pbx_settings.h"
#include "common/pbx/users/pbx_user.h"
#include "common/pbx/users/user_identity.h"
#include "common/pbx/users/user_table.h"
#include "common/pbx/websocket/pbx_websocket.h"

#include <algorithm>

namespace tarv_os {

websocket_message::websocket_message(const char* type)
    : top(document.add_object(json_io::none, nullptr)) {
    document.add_string(top, "messageType", type);
}

pbx_websocket_session::pbx_websocket_session(pbx_websocket& module, const modular_login& login)
    : ws_connection(module.pbx().own_serial(), login.client), module_(module), address_(login.addr),
      secure_(login.secure_channel) {}

pbx_websocket_session::~pbx_websocket_session() {
    closing_ = true;
    remove_all();
    watch("_PBX_WEBSOCKET_SESSION");
}

pbx_api& pbx_websocket_session::pbx() const {
    return module_.pbx();
}

void pbx_websocket_session::remove_all() {
    while (!lines_.empty())
        remove(*lines_.begin()->second);
    while (!subscriptions_.empty())
        remove(*subscriptions_.begin()->second);
}

void pbx_websocket_session::close() {
    list_element::remove();
    close_connection();
}

void pbx_websocket_session::login_changed(pbx_user& user) {
    stop_observing();
    user_ends(user);
}

void pbx_websocket_session::user_ends(pbx_user&) {
    close();
    remove_all();
    user_ = nullptr;
}

// ---- Messages

const pbx_websocket_session::request_kind pbx_websocket_session::requests[] = {
    {"CreateSig", &pbx_websocket_session::on_create_sig},
    {"DeleteSig", &pbx_websocket_session::on_delete_sig},
    {"SigChannels", &pbx_websocket_session::on_sig_channels},
    {"SubscribeEndpoint", &pbx_websocket_session::on_subscribe},
    {"UnsubscribeEndpoint", &pbx_websocket_session::on_unsubscribe},
};

void pbx_websocket_session::receive(packet message) {
    json_io content(message.str());
    const bool is_object =
        content.decode() && content.item_count() && content.type(0) == json_io::item_type::object;
    const std::string_view type = str::view(is_object ? content.get_string(0, "messageType") : "");
    if (!user_ && type == "Login")
        return on_login(content);
    for (const request_kind& kind : requests)
        if (user_ && type == kind.type)
            return (this->*kind.handler)(content);
}

// ---- Login: both sides prove the password by a digest over the session id and both nonces

void pbx_websocket_session::on_login(request message) {
    if (!log_in(message))
        challenge();
}

bool pbx_websocket_session::log_in(request message) {
    const str::view name = message.get_string(0, "username");
    const str::view proof = message.get_string(0, "digest");
    const uint32_t client_nonce = message.get_unsigned(0, "nonce");
    pbx_user* user = nonce_ && client_nonce ? pbx().users().find_user_by_h323(name) : nullptr;
    const std::string password = user ? login_password(*user) : "";
    if (password.empty() ||
        !same_secret(str::to_lower(proof), digest("ClientAuth", name, password, client_nonce)))
        return false;

    const std::string own_proof = digest("ServerAuth", name, password, client_nonce);
    nonce_ = 0;
    const login_server server(*user);
    if (const pbx_address* elsewhere = server.elsewhere()) {
        websocket_message redirect("Redirect");
        redirect.document.add_string(redirect.top, "uri",
                                     websocket_uri(*elsewhere, module_.name(), secure_));
        redirect.document.add_string(redirect.top, "digest", own_proof);
        send_message(redirect.document.encode(), true);
    } else {
        complete_login(*user, own_proof);
    }
    return true;
}

void pbx_websocket_session::complete_login(pbx_user& user, std::string_view proof) {
    user_ = &user;
    user.add_holder(*this);
    list_element::remove();

    const user_record& record = user.record();
    const pbx_settings& settings = pbx().settings();
    websocket_message result("LoginResult");
    json_io& out = result.document;
    const json_io::index info = out.add_object(result.top, "userInfo");
    const auto add = [&](const char* name, std::string_view value) {
        if (!value.empty())
            out.add_string(info, name, value);
    };
    out.add_hexstring(info, "guid", record.guid);
    add("name", user.identity().h323());
    add("number", user.address().number.digits());
    add("cn", record.cn);
    add("dn", record.dn);
    add("email", user.mail_text());
    add("domain", settings.has_domain ? settings.system_name.view() : "");
    add("location", record.loc.empty() ? settings.location.view() : record.loc);
    out.add_string(result.top, "digest", proof);
    send(result);
}

void pbx_websocket_session::challenge() {
    do
        nonce_ = kernel::get_random();
    while (!nonce_);
    websocket_message question("Authenticate");
    question.document.add_string(question.top, "realm", pbx().settings().system_name);
    question.document.add_hexstring(question.top, "sessionId", id_);
    question.document.add_unsigned(question.top, "nonce", nonce_);
    send(question);
}

std::string pbx_websocket_session::digest(const char* whose, std::string_view user_name,
                                          std::string_view password, uint32_t client_nonce) const {
    sha256 made;
    made.update(lib_string("tarvelonics:%s:%s:%H:%s:%s:%u:%u", whose, pbx().settings().system_name,
                           id_, user_name, password, client_nonce, nonce_));
    return lib_string("%H", made.finish());
}

// ---- Lines

void pbx_websocket_session::on_create_sig(request message) {
    const char* hw = message.get_string(0, "hw");
    const uint32_t line = open_line(hw, str::view(message.get_string(0, "phys")));
    websocket_message result("CreateSigResult");
    if (line)
        result.document.add_unsigned(result.top, "id", line);
    else
        result.document.add_string(result.top, "error", hw ? "INVALID_DEVICE" : "NO_VALID_DEVICE");
    send(result);
}

uint32_t pbx_websocket_session::open_line(const char* hw, std::string_view place) {
    const std::vector<device_record>& devices = user_->identity().devices();
    const auto device = std::ranges::find_if(devices, [&](const device_record& each) {
        return pbx().registrations().is_websocket(each) && (!hw || each.hw == hw);
    });
    if (device == devices.end())
        return 0;
    const uint32_t id = ++last_line_;
    pbx_websocket_sig& line = *(lines_[id] = std::make_unique<pbx_websocket_sig>(*this, id));
    if (line.open(*user_, device->hw, std::string(place), address_))
        return id;
    lines_.erase(id);
    return 0;
}

void pbx_websocket_session::on_delete_sig(request message) {
    if (pbx_websocket_sig* line = line_of(message))
        remove(*line);
}

void pbx_websocket_session::on_sig_channels(request message) {
    if (pbx_websocket_sig* line = line_of(message))
        line->media_from_client(message);
}

pbx_websocket_sig* pbx_websocket_session::line_of(request message) const {
    const auto found = lines_.find(message.get_unsigned(0, "id"));
    return found == lines_.end() ? nullptr : found->second.get();
}

void pbx_websocket_session::remove(pbx_websocket_sig& line) {
    auto removed = std::move(lines_.extract(line.id()).mapped());
    removed->close();
    retire(std::move(removed));
}

// ---- Presence

static sig_party endpoint_of(const json_io& message) {
    endpoint_addr endpoint{.h323 = ucs2_text::from_utf8(str::view(message.get_string(0, "name")))};
    endpoint.set_e164(str::view(message.get_string(0, "number")));
    return {endpoint.number, endpoint.h323};
}

void pbx_websocket_session::on_subscribe(request message) {
    const sig_party endpoint = endpoint_of(message);
    if (!endpoint.name && endpoint.number.digits().empty())
        return;
    const auto [at, is_new] = subscriptions_.try_emplace(endpoint);
    if (!is_new)
        return at->second->add_subscriber();
    at->second = std::make_unique<pbx_websocket_subscription>(*this, endpoint);
    at->second->start(*user_);
}

void pbx_websocket_session::on_unsubscribe(request message) {
    const auto found = subscriptions_.find(endpoint_of(message));
    if (found != subscriptions_.end() && !found->second->remove_subscriber())
        remove(*found->second);
}

void pbx_websocket_session::remove(pbx_websocket_subscription& subscription) {
    auto removed = std::move(subscriptions_.extract(subscription.endpoint()).mapped());
    removed->close();
    retire(std::move(removed));
}

} // namespace tarv_os
