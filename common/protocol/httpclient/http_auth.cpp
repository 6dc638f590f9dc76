#include "common/protocol/httpclient/http_auth.h"

#include "common/lib/codec/base64.h"
#include "common/lib/crypto/digest_auth.h"
#include "common/lib/header_parameters.h"
#include "common/lib/str.h"
#include "common/os/kernel.h"

namespace tarv_os {

http_auth::http_auth(const ip_addr& server)
    : cnonce_(lib_string("%08x%H", kernel::get_random(),
                         std::span<const uint8_t>(server.v4_bytes(), 4))) {}

void http_auth::begin_request() {
    if (state_ != state::accepted)
        state_ = state::none;
}

void http_auth::probe_passed() {
    state_ = state::must_resend;
    basic_ = false;
    digest_.reset();
}

void http_auth::succeeded() {
    if (state_ == state::resent)
        state_ = state::accepted;
}

const char* http_auth::challenged(const http_request_text& request, bool can_repeat) {
    const state before = std::exchange(state_, state::failed);
    basic_ = false;
    digest_.reset();
    if (!request.asked.username)
        return "required, miss credentials";
    if (before == state::must_resend || before == state::failed)
        return "failed, illegal";
    if (before == state::resent)
        return "failed, bad credentials";
    if (!can_repeat)
        return "failed, digest changed in PUT";
    state_ = state::must_resend;
    return nullptr;
}

// A server may offer several values of qop. The answer must name one.
static std::string chosen_protection(std::string_view offered) {
    for (std::string_view rest = offered; !rest.empty();)
        if (str::trim(str::take_until(rest, ",")) == "auth")
            return "auth";
    return std::string(offered);
}

const char* http_auth::read_challenges(const std::vector<std::string>& challenges) {
    for (std::string_view rest : challenges) {
        const std::string_view scheme = str::take_word(rest);
        basic_ |= str::equal_nocase(scheme, "Basic");
        if (digest_ || !str::equal_nocase(scheme, "Digest"))
            continue;
        const header_parameters offer(rest, ',');
        const std::string_view algorithm = offer["algorithm"];
        if (algorithm.empty() || str::equal_nocase(algorithm, "MD5") ||
            str::equal_nocase(algorithm, "MD5-sess"))
            digest_ = {std::string(offer["realm"]), std::string(offer["nonce"]),
                       chosen_protection(offer["qop"]), std::string(algorithm)};
    }
    if (basic_ || digest_)
        return nullptr;
    state_ = state::failed;
    return "failed, unsupported method requested by server";
}

std::string http_auth::header_line(const http_request_text& request) {
    if (state_ == state::must_resend)
        state_ = state::resent;
    if (state_ != state::resent && state_ != state::accepted)
        return {};
    if (digest_)
        return digest_line(request);
    const httpclient_event_request& asked = request.asked;
    if (!basic_ || !asked.username)
        return {};
    return lib_string(
        "Authorization: Basic %s\r\n",
        base64_encode(lib_string("%s:%s", asked.username.view(), asked.password.view())));
}

std::string http_auth::digest_line(const http_request_text& request) {
    const httpclient_event_request& asked = request.asked;
    const std::string nc = lib_string("%08x", nonce_count_++);
    const std::string response =
        digest_response({.user = asked.username,
                         .realm = digest_->realm,
                         .password = asked.password,
                         .method = httpclient_method_name(asked.method),
                         .uri = request.uri,
                         .nonce = digest_->nonce,
                         .nc = nc,
                         .cnonce = cnonce_,
                         .qop = digest_->qop,
                         .session = str::equal_nocase(digest_->algorithm, "MD5-sess")});
    return str::escape_controls(lib_string(
               "Authorization: Digest username=\"%s\",realm=\"%s\",qop=\"%s\",algorithm=\"%s\","
               "nonce=\"%s\",uri=\"%s\",nc=%s,cnonce=\"%s\",response=\"%s\"",
               asked.username.view(), digest_->realm, digest_->qop,
               digest_->algorithm.empty() ? "MD5" : digest_->algorithm, digest_->nonce, request.uri,
               nc, cnonce_, response)) +
           "\r\n";
}

} // namespace tarv_os
