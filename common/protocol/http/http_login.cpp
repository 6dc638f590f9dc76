#include "common/protocol/http/http_login.h"

#include "common/lib/header_parameters.h"
#include "common/lib/str.h"
#include "common/os/debug.h"
#include "common/os/hidden_password.h"
#include "common/os/open_account.h"
#include "common/os/services.h"

namespace tarv_os {

constexpr size_t max_digest_user = 255;

static uint32_t first_word_of(byte_view bytes) {
    uint32_t word = 0;
    little_endian_reader(bytes).u32(word);
    return word;
}

// A service that can't check digests gets the clear password, but only over TLS.
static bool wants_clear_password(const http_login_request& request) {
    return request.https && request.service && request.service->needs_clear_password();
}

static bool has_domain(const http_login_request& request) {
    return !(request.flags & (httpfile_flag::no_domain | httpfile_flag::is_public));
}

http_login::http_login(serial& connection, const http_settings& settings, replay_guard& proofs,
                       const ip_addr& client)
    : connection_(connection), settings_(settings), proofs_(proofs), client_(client) {
    make_nonce(client);
}

void http_login::make_nonce(const ip_addr& client) {
    nonce_random_ = settings_.random[0];
    nonce_ = lib_string("%08x%08x", first_word_of(client.bytes) ^ settings_.random[0],
                        first_word_of(kernel::get_mac()) ^ settings_.random[1]);
}

bool http_login::is_needed(uint16_t flags) const {
    return !(flags & httpfile_flag::is_public) ||
           (settings_.protect_all && !(flags & httpfile_flag::always_public));
}

void http_login::start(const http_login_request& request, const serial_ref& stream) {
    if (std::exchange(started_, true))
        return;
    if (request.head.digest)
        start_digest(request, stream);
    else if (is_needed(request.flags))
        start_clear(request, stream);
    else
        answer_locally(stream, verdict::admitted);
}

void http_login::answer_locally(const serial_ref& stream, verdict found) {
    connection_.send(stream, module_event_logout{});
    connection_.post(connection_, module_event_login_result{.ok = found == verdict::admitted});
    awaited_ = local;
}

// ---- Passwords

// Converts "anna@example" to "example\anna".
static std::string with_realm_in_front(const std::string& user) {
    const size_t at = user.find('@');
    return at == user.npos ? user : user.substr(at + 1) + '\\' + user.substr(0, at);
}

void http_login::start_clear(const http_login_request& request, const serial_ref& stream) {
    const http_head& head = request.head;
    const http_credentials* given = nullptr;
    for (const http_credentials& each : head.credentials) {
        if (each.from == http_credentials::source::cookie || settings_.basic_allowed ||
            wants_clear_password(request))
            given = &each;
        else
            debug::printf("Basic auth not good enough");
    }
    if (given)
        claimed_user_ = request.type == httpfile_type::websocket ? given->user
                                                                 : with_realm_in_front(given->user);
    const text domain = has_domain(request) && !head.domain.empty() ? text(head.domain) : text();
    const std::string path =
        head.domain.empty() ? head.uri : head.uri.substr(0, head.uri.rfind('/'));
    settings_.http_trace("u=%s p=%s", claimed_user_, hidden_password);
    settings_.http_trace("do_login %s.%u ( %s ) %s", connection_.name(), connection_.level(), path,
                         domain ? domain.c_str() : "no domain");
    connection_.send(
        stream, module_event_login{.user = claimed_user_,
                                   .password = given ? text(given->password) : text(),
                                   .module = domain,
                                   .addr = request.client,
                                   .path = text::unless_empty(path),
                                   .secure_channel = request.https,
                                   .public_file = (request.flags & httpfile_flag::is_public) != 0});
    awaited_ = service;
}

// ---- Digests (RFC 2617)

// A backslash before a letter or digit is no escape: it separates the domain, as in "example\anna".
static std::string without_escapes(std::string_view name) {
    std::string plain;
    for (size_t i = 0; i < name.size() && plain.size() < max_digest_user; ++i) {
        i += name[i] == '\\' && i + 1 < name.size() && !str::is_alnum(name[i + 1]);
        plain += name[i];
    }
    return plain;
}

static std::string_view without_authority(std::string_view uri) {
    const size_t scheme = uri.find("://");
    if (uri.starts_with('/') || scheme == uri.npos)
        return uri;
    const size_t path = uri.find('/', scheme + 3);
    return path == uri.npos ? "/" : uri.substr(path);
}

// True if a Digest header is for the requested page. Without this check, one overheard header would
// open every page (RFC 2617, 3.2.2.5).
static bool names_target(std::string_view uri, const http_head& head) {
    const std::string_view named = without_authority(uri);
    const std::string_view target = without_authority(head.target);
    return named == target || named == target.substr(0, target.find('?'));
}

void http_login::start_digest(const http_login_request& request, const serial_ref& stream) {
    const header_parameters digest(*request.head.digest, ',');
    if (nonce_random_ != settings_.random[0]) {
        settings_.http_trace("new nonce");
        make_nonce(request.client);
    }
    stale_ = digest["nonce"] != nonce_;
    if (stale_)
        settings_.http_trace("Wrong nonce!");

    const auto has = [&](const char* name) { return digest.find(name).has_value(); };
    const bool has_uri = has("uri") && names_target(digest["uri"], request.head);
    if (!has_uri ||
        !std::ranges::all_of(std::array{"response", "username", "nc", "cnonce", "qop"}, has)) {
        answer_locally(stream, verdict::refused);
        return debug::printf("http digest err: %x %x %x %x %x %x %x %x", has("response"), has_uri,
                             has("username"), has("realm"), has("nonce"), has("nc"), has("cnonce"),
                             has("qop"));
    }
    if (!is_needed(request.flags))
        return answer_locally(stream, verdict::admitted);

    // All IPv4 clients share a nonce, and the digest doesn't cover a form, so a client must not
    // reuse the response of another one.
    proof_ = digest["response"];
    if (proofs_.is_of_another(proof_, client_)) {
        stale_ = true;
        return answer_locally(stream, verdict::refused);
    }
    claimed_user_ = without_escapes(digest["username"]);
    connection_.send(stream, module_event_login_digest{
                                 .module = has_domain(request) ? request.head.domain : "",
                                 .response = digest["response"],
                                 .method = http_method_name(request.head.method),
                                 .uri = digest["uri"],
                                 .user = claimed_user_,
                                 .realm = settings_.realm,
                                 .nonce = nonce_,
                                 .nc = digest["nc"],
                                 .cnonce = digest["cnonce"],
                                 .qop = digest["qop"],
                                 .opaque = has("opaque") ? text(digest["opaque"]) : text(),
                                 .addr = request.client,
                                 .secure_channel = request.https,
                                 .public_file = (request.flags & httpfile_flag::is_public) != 0});
    awaited_ = service;
}

std::string http_login::challenge(const http_login_request& request) const {
    const bool clear = wants_clear_password(request);
    std::string lines;
    if (!clear || request.type == httpfile_type::websocket)
        lines = lib_string("WWW-Authenticate: Digest realm=\"%s\",nonce=\"%s\",stale=%s,"
                           "algorithm=MD5,qop=\"auth\"\r\n",
                           settings_.realm, nonce_, stale_ ? "true" : "false");
    if (clear || settings_.basic_allowed)
        lines += lib_string("WWW-Authenticate: Basic realm=\"%s\"\r\n", settings_.realm);
    return lines;
}

// ---- Results

// Some modules accept every login and authenticate the user later, over a websocket. Such a login
// opens nothing but websockets.
static bool is_open_account(const module_event_login_result& result) {
    return result.name.view() == open_account;
}

void http_login::end_request() {
    if (awaited_) {
        debug::printf("ERROR: newstate(%s.%u) Go to idle while await_login_result!",
                      connection_.name(), connection_.level());
        ++late_results_[*awaited_];
    }
    awaited_.reset();
    started_ = stale_ = false;
    claimed_user_ = user_ = proof_ = "";
}

bool http_login::accept_result(const serial* sender, const module_event_login_result& result) {
    const source from = sender == &connection_ ? local : service;
    if (late_results_[from] || awaited_ != from) {
        late_results_[from] -= late_results_[from] > 0;
        debug::printf("ERROR: serial_event(%s.%u) Unexpected MODULE_LOGIN_RESULT!",
                      connection_.name(), connection_.level());
        return false;
    }
    awaited_.reset();
    const bool proved = result.ok && !is_open_account(result);
    if (proved)
        user_ = claimed_user_;
    if (proved && from == service && !proof_.empty())
        proofs_.record(proof_, client_);
    return true;
}

std::optional<http_code> http_login::refusal(const http_login_request& request,
                                             const module_event_login_result& result) const {
    if (result.https_required)
        return http_code::https_required;
    if (result.redirect)
        return http_code::temporary_redirect;
    const bool is_public = request.flags & httpfile_flag::is_public;
    if (!is_needed(request.flags) || (is_public && request.type == httpfile_type::webdav))
        return {};
    const bool level_fits = result.level != 1 || is_public || request.flags & httpfile_flag::level1;
    const bool may_enter = !is_open_account(result) || request.type == httpfile_type::websocket;
    if (result.ok && level_fits && may_enter)
        return {};
    return http_code::unauthorized;
}

} // namespace tarv_os
