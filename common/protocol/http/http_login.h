// The logins of one connection. The server checks no password: it hands the credentials to the
// command stream, whose answer decides.
#pragma once

#include "common/lib/crypto/proof_memory.h"
#include "common/os/module.h"
#include "common/protocol/http/http_response.h"
#include "common/protocol/http/http_settings.h"
#include "common/protocol/http/httpfile.h"

namespace tarv_os {

class cmdx;

// What is asked for, and from where.
struct http_login_request {
    const http_head& head;
    httpfile_type type;
    uint16_t flags; // of httpfile_flag
    ip_addr client;
    bool https;
    cmdx* service;
};

class http_login {
public:
    // The first three must outlive it.
    http_login(serial& connection, const http_settings& settings, proof_memory& proofs,
               const ip_addr& client);

    // One login for a request. Either way a MODULE_LOGIN_RESULT comes to the connection.
    void start(const http_login_request& request, const serial_ref& stream);
    bool awaited() const { return awaited_.has_value(); }
    void end_request(); // a result that is still to come is dropped

    // False for a result that nobody waits for.
    bool take_result(const serial* sender, const module_event_login_result& result);
    std::optional<http_code> refusal(const http_login_request& request,
                                     const module_event_login_result& result) const;

    const std::string& user() const { return user_; } // empty unless the service has admitted him
    std::string challenge(const http_login_request& request) const; // the lines for a 401

private:
    enum source : uint8_t { service, ourselves }; // of a result; each keeps its own order

    void make_nonce(const ip_addr& client);
    bool is_needed(uint16_t flags) const;
    void start_digest(const http_login_request& request, const serial_ref& stream);
    void start_clear(const http_login_request& request, const serial_ref& stream);
    void answer_ourselves(const serial_ref& stream, bool ok);

    serial& connection_;
    const http_settings& settings_;
    proof_memory& proofs_;
    const ip_addr client_;
    std::string proof_; // the response of a Digest that the service is to check
    std::string nonce_;
    uint32_t nonce_random_ = 0; // that it was made with

    bool started_ = false;
    bool stale_ = false; // the client's nonce
    std::optional<source> awaited_;
    unsigned unwanted_[2] = {}; // results for requests that have ended
    std::string claimed_user_;
    std::string user_;
};

} // namespace tarv_os
