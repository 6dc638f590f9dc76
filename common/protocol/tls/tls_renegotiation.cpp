#include "common/protocol/tls/tls_renegotiation.h"

#include "common/lib/crypto/hmac.h"
#include "common/os/debug.h"

#include <algorithm>

namespace tarv_os {

// The contents of the extension: a length, then the data of the last Finished messages.
static std::vector<uint8_t>
renegotiation_info(std::initializer_list<const std::optional<tls_verify_data>*> finished) {
    std::vector<uint8_t> info{0};
    for (const auto* verify_data : finished)
        if (*verify_data)
            info.insert(info.end(), (*verify_data)->begin(), (*verify_data)->end());
    info[0] = static_cast<uint8_t>(info.size() - 1);
    return info;
}

void tls_renegotiation::add_to(tls_client_hello& hello) const {
    hello.renegotiation_suite = !client_finished_;
    if (client_finished_)
        hello.extensions.push_back(
            {tls_extension::renegotiation_info, packet(renegotiation_info({&client_finished_}))});
}

bool tls_renegotiation::accept(const packet& extension, const std::vector<uint8_t>& expected) {
    if (!same_secret(extension.str(), expected))
        return false;
    secure_ = true;
    return true;
}

bool tls_renegotiation::accept_client(const tls_client_hello& hello, tls_extensions& server_hello) {
    const packet* told = tls_extension_find(hello.extensions, tls_extension::renegotiation_info);
    if (told) {
        if (!accept(*told, renegotiation_info({&client_finished_})))
            return false;
    } else if (!hello.renegotiation_suite) {
        return !secure_; // a peer that supported the extension before must not omit it
    } else if (client_finished_) {
        return false; // the suite is allowed only in a first handshake
    }
    secure_ = true;
    if (client_finished_.has_value() != server_finished_.has_value())
        assertion_failed("TLS_VERIFY_DATA_LENGTH");
    server_hello.push_back({tls_extension::renegotiation_info,
                            packet(renegotiation_info({&client_finished_, &server_finished_}))});
    return true;
}

bool tls_renegotiation::accept_server(const tls_extensions& server_hello) {
    if (client_finished_.has_value() != server_finished_.has_value())
        assertion_failed("TLS_VERIFY_DATA_LENGTH");
    const packet* told = tls_extension_find(server_hello, tls_extension::renegotiation_info);
    return told ? accept(*told, renegotiation_info({&client_finished_, &server_finished_}))
                : !secure_;
}

void tls_renegotiation::finished(tls_role sender, const tls_verify_data& message) {
    (sender == tls_role::server ? server_finished_ : client_finished_) = message;
}

} // namespace tarv_os
