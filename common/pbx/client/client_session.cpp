#include "common/pbx/client/client_session.h"

#include "common/lib/crypto/cipher.h"
#include "common/lib/enum_words.h"
#include "common/os/debug.h"
#include "common/pbx/admin/pbx_secrets.h"
#include "common/pbx/client/calls/client_calls.h"
#include "common/pbx/client/calls/client_endpoints.h"
#include "common/pbx/client/chat/client_chats.h"
#include "common/pbx/client/client.h"
#include "common/pbx/client/contacts/client_contacts.h"
#include "common/pbx/client/directory/client_searches.h"
#include "common/pbx/client/settings/client_settings.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/settings/pbx_settings.h"
#include "common/pbx/users/pbx_location.h"
#include "common/pbx/users/pbx_user.h"
#include "common/pbx/users/user_table.h"

namespace tarv_os {

// Destroyed in reverse order, which scripts see: calls first, settings last.
struct pbx_client_session::parts {
    explicit parts(pbx_client_session& session)
        : settings(session), searches(session), endpoints(session), chats(session),
          contacts(session), calls(session) {}

    pbx_client_settings settings;
    pbx_client_searches searches;
    pbx_client_endpoints endpoints;
    pbx_client_chats chats;
    pbx_client_contacts contacts;
    pbx_client_calls calls;
};

pbx_client_session::pbx_client_session(pbx_client& client, uint32_t id,
                                       const pbx_client_request& connect)
    : client_(client), signature_{.realm = std::string(client.pbx().settings().system_name),
                                  .session = id,
                                  .server_nonce = kernel::get_random()},
      created_(kernel::get_uptime()),
      version_(connect.has("version") ? connect.number("version") & 0xffff : 9),
      launcher_(connect["launcher"]), poll_(client, signature_) {}

pbx_client_session::~pbx_client_session() {
    poll_.drop(); // otherwise closing the contacts would answer the open request
    parts_ = nullptr;
    watch("_pbx_client_session");
}

void pbx_client_session::user_ends(pbx_user&) {
    client_.end(*this, "closed (user deleted)");
}

void pbx_client_session::login_changed(pbx_user& user) {
    const std::string password = login_password(user);
    if (password.empty() || (password != signature_.password && password != new_password_))
        client_.end(*this, "closed (password changed)");
}

bool pbx_client_session::on_timeout() {
    return poll_.on_timeout();
}

bool pbx_client_session::keep_poll_open(serial& requester, const pbx_client_request& request) {
    return state_ == state::connected && poll_.keep_open(requester, request.number("seq"));
}

bool pbx_client_session::is_served_elsewhere() const {
    return user_ && login_server_->is_over(*user_);
}

// ---- For its parts

pbx_api& pbx_client_session::pbx() const {
    return client_.pbx();
}

pbx_client_calls& pbx_client_session::calls() const {
    return parts_->calls;
}

pbx_client_contacts& pbx_client_session::contacts() const {
    return parts_->contacts;
}

pbx_client_settings& pbx_client_session::settings() const {
    return parts_->settings;
}

pbx_client_searches& pbx_client_session::searches() const {
    return parts_->searches;
}

pbx_client_chats& pbx_client_session::chats() const {
    return parts_->chats;
}

pbx_client_endpoints& pbx_client_session::endpoints() const {
    return parts_->endpoints;
}

// ---- Status and log

std::string pbx_client_session::log_line(const char* what) const {
    static constexpr enum_words<state> codes{"CLSD", "WAIT", "CONN", "RDIR"};
    return lib_string("(%010u:%s:%s) %s", id(), codes[state_],
                      signature_.user.empty() ? "-" : signature_.user, what);
}

packet pbx_client_session::info() const {
    static constexpr enum_words<state> states{"Closed", "Login", "Connected", "Redirected"};
    xml_body_writer info(xml_declaration::none, "client-session");
    const xml_body_node session = info.root();
    session.number_attribute("id", id())
        .number_attribute("time", kernel::get_uptime() - created_)
        .attribute("state", states[state_]);
    if (user_)
        session.attribute("guid", lib_string("%.16H", user_->record().guid))
            .attribute("cn", user_->cn())
            .attribute("name", signature_.user)
            .number_attribute("version", version_);
    session.text_if_any("launcher", launcher_);
    return info.to_packet();
}

void pbx_client_session::describe(const void* session, packet& into) {
    static constexpr enum_words<state> states{"CLOSED", "WAIT_LOGIN", "CONNECTED", ""};
    const auto& it = *static_cast<const pbx_client_session*>(session);
    into.put_tail(lib_string(
        "%u %s@%s %s (calls:%u, im:%u)", it.id(), it.signature_.user, it.signature_.realm,
        states[it.state_], it.parts_ ? it.calls().count() : 0, it.parts_ ? it.chats().count() : 0));
}

// ---- Login

packet pbx_client_session::request_login() {
    state_ = state::wait_login;
    poll_.start();
    return packet(
        lib_string("<login-request session=\"%u\" nonce=\"%u\"/>", id(), signature_.server_nonce));
}

pbx_client_session::login_result pbx_client_session::login(const pbx_client_request& request,
                                                           packet& answer) {
    if (state_ != state::wait_login)
        return login_result::refused;
    const auto fail = [this](const char* reason) {
        client_.log(*this, reason);
        return login_result::failed;
    };
    pbx_user* user = pbx().users().find_user_by_h323(request["username"]);
    if (!user)
        return fail("authentication failed (user not found)");
    signature_.user = request["username"];
    signature_.password = login_password(*user);
    signature_.client_nonce = request.number("nonce");
    replies_.start(request.number("seq"));
    const bool proves_profile =
        request.has("profile") && replies_.accepts(request, ":" + request["profile"]);
    if (signature_.password.empty() || !(proves_profile || replies_.accepts(request)))
        return fail("authentication failed (invalid password)");

    user_ = user;
    login_server_.emplace(*user);
    if (login_server_->elsewhere()) {
        answer = redirect(*login_server_->elsewhere());
        return login_result::redirected;
    }
    start(request.number("profile"));
    answer = connect();
    return login_result::connected;
}

void pbx_client_session::start(uint32_t profile) {
    state_ = state::connected;
    phone_settings_.emplace(client_, *user_);
    parts_ = std::make_unique<parts>(*this);
    settings().report_site();
    contacts().report(profile);
    settings().report_user();
    user_->add_holder(*this);
    settings().observe();
    calls().observe();
    chats().observe();
    contacts().observe();
}

packet pbx_client_session::redirect(const pbx_address& to) {
    state_ = state::redirected;
    const std::string port =
        to.http_port && to.http_port != 80 ? lib_string(":%u", to.http_port) : "";
    const std::string target =
        lib_string("http://%#a%s/%s/%s/client.htm", to.addr, port, to.path, client_.name());
    xml_body_writer answer(xml_declaration::none, "redirect");
    answer.root().attribute("target", target).number_attribute("session", id());
    return replies_.sign(answer, "redirect:" + target);
}

packet pbx_client_session::connect() {
    const pbx_settings& settings = pbx().settings();
    xml_body_writer answer(xml_declaration::none, "connect");
    answer.root()
        .number_attribute("session", id())
        .attribute("cn", user_->cn())
        .text_if_any("dn", user_->record().dn)
        .text_if_any("number", user_->address().number.digits())
        .text_if_any("email", user_->mail_text())
        .text_if_any("domain", settings.has_domain ? signature_.realm : "")
        .text_if_any("location", user_->location().name())
        .attribute("guid", lib_string("%.16H", user_->record().guid));
    return replies_.sign(answer, "connect");
}

// ---- Signed requests

packet pbx_client_session::close(const pbx_client_request& request) {
    if (state_ != state::connected || !request.is("message", "close-request") ||
        !replies_.accepts(request))
        return {};
    state_ = state::closed;
    return replies_.make("close");
}

packet pbx_client_session::run(const pbx_client_request& request) {
    if (state_ != state::connected)
        return {};
    if (request.is("message", "password-update"))
        return change_password(request);
    for (const pbx_client_method* method : pbx_client_method::named(request["message"]))
        if (method->given.match(request) &&
            replies_.accepts(request, method->given.signed_words(request))) {
            method->run(*this, request);
            return replies_.make("ok");
        }
    return {};
}

// The new password arrives encrypted. Zeros pad it to a fixed length, which hides how long it is.
packet pbx_client_session::change_password(const pbx_client_request& request) {
    constexpr client_arguments given("encrypted");
    if (!given.match(request) || !replies_.accepts(request, given.signed_words(request)))
        return {};
    std::array<uint8_t, 24> enciphered{};
    size_t end = 0;
    str::hex_to_bytes(request["encrypted"], enciphered, &end);
    const std::vector<uint8_t> plain = rc4(enciphered, replies_.key());
    if (end != 2 * enciphered.size() || end != request["encrypted"].size() || plain.back())
        return packet("<error/>");
    if (const std::string_view password = text_in(plain); !password.empty()) {
        const auto stored = pbx().secrets().encipher(password);
        if (!stored)
            return packet("<error/>");
        new_password_ = password;
        user_->rewrite([&](user_record& record) {
            record.password = stored;
            return true;
        });
    }
    return replies_.make("ok");
}

} // namespace tarv_os
