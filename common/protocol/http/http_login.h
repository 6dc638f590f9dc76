// The logins of one connection. The server doesn't check passwords: it passes the credentials to
// the command stream, whose answer decides.
#pragma once

#include "common/lib/crypto/replay_guard.h"
#include "common/os/module.h"
#include "common/protocol/http/http_response.h"
#include "common/protocol/http/http_settings.h"
#include "common/protocol/http/httpfile.h"

namespace tarv_os {

class cmdx;

// The request that needs a login, and its origin.
struct http_login_request {
    const http_head& head;
    httpfile_type type;
    uint16_t flags; // flags of httpfile_flag
    ip_addr client;
    bool https;
    cmdx* service;
};

class http_login {
public:
    // `connection`, `settings` and `proofs` must outlive this object.
    http_login(serial& connection, const http_settings& settings, replay_guard& proofs,
               const ip_addr& client);

    // Starts the only login of a request. The connection always receives a MODULE_LOGIN_RESULT.
    void start(const http_login_request& request, const serial_ref& stream);
    bool awaited() const { return awaited_.has_value(); }
    void end_request(); // drops a login result that arrives later

    // False if no request is waiting for the result.
    bool accept_result(const serial* sender, const module_event_login_result& result);
    std::optional<http_code> refusal(const http_login_request& request,
                                     const module_event_login_result& result) const;

    // The name of the user; empty unless the service has accepted the login.
    const std::string& user() const { return user_; }
    std::string challenge(const http_login_request& request) const; // header lines for a 401

private:
    // The sources of login results. Results of the same source arrive in order.
    enum source : uint8_t { service, local };

    void make_nonce(const ip_addr& client);
    bool is_needed(uint16_t flags) const;
    void start_digest(const http_login_request& request, const serial_ref& stream);
    void start_clear(const http_login_request& request, const serial_ref& stream);
    enum class verdict : bool { refused, admitted };
    void answer_locally(const serial_ref& stream, verdict found);

    serial& connection_;
    const http_settings& settings_;
    replay_guard& proofs_;
    const ip_addr client_;
    std::string proof_; // the Digest response that the service must check
    std::string nonce_;
    uint32_t nonce_random_ = 0; // the random number in nonce_

    bool started_ = false;
    bool stale_ = false; // the client must use a new nonce
    std::optional<source> awaited_;
    // How many results each source still owes to requests that have ended.
    unsigned late_results_[2] = {};
    std::string claimed_user_;
    std::string user_;
};

} // namespace tarv_os
