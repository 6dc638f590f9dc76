#include "common/protocol/tls/dtls.h"

#include "common/lib/crypto/digest.h"
#include "common/os/kernel.h"

namespace tarv_os {

// The time that a server waits for a ClientHello.
constexpr uint32_t client_hello_ticks = 5 * ticks_per_second;

dtls::dtls(dtls_user& user, context_t context, const char* name, uint16_t id, bool trace)
    : trace_(trace, "DTLS.%s.%u: ", name, id), user_(user), user_context_(context) {
    user.dtls_disabled = false;
}

dtls::~dtls() = default;

void dtls::initialize(certificate_manager* certificates) {
    trace_("Initialize");
    reset();
    certificates_ = certificates;
    own_certificates_ = {};
    if (certificates && !user_.dtls_disabled)
        own_certificates_ = certificates->get_device_cert();
    if (own_certificates_.empty()) {
        trace_("Initialized DISABLED");
        user_.dtls_disabled = true;
        user_.initialized(user_context_, {});
        return;
    }
    const auto fingerprint = digest_of<sha256>(own_certificates_[0]);
    trace_("Initialized fingerprint=%.*H", fingerprint.size(), fingerprint);
    user_.initialized(user_context_, fingerprint);
}

// ---- Associations

void dtls::connect(tls_role role, uint32_t options, byte_view peer_fingerprint, start when) {
    const bool server = role == tls_role::server;
    trace_("Connect %s options=%x fingerprint=%.*H", server ? "SERVER" : "CLIENT", options,
           peer_fingerprint.size(), peer_fingerprint);
    reset();
    options_ = options;
    paused_ = when == start::paused;
    peer_fingerprint_ = octets(peer_fingerprint);
    if (options & dtls_option::use_srtp)
        srtp_.emplace(trace_);
    context_ = std::make_unique<tls_context>(tls_transport::datagram, role);
    if (server && !(options & dtls_option::no_cookie))
        cookie_secret_ = kernel::get_random();
    writer_.emplace(*context_);
    read_.session = context_->create_session(tls_direction::read);
    buffers_ = std::make_unique<dtls_buffers>();
    if (server)
        state_ = state::server_listening;
    if (!paused_)
        begin();
}

void dtls::unpause() {
    if (!std::exchange(paused_, false))
        return;
    trace_("Unpause");
    begin();
}

void dtls::begin() {
    if (context_->role() == tls_role::client)
        start_client();
    else if (state_ == state::server_listening) // a client may have connected in the meantime
        user_.timer_start(user_context_, client_hello_ticks);
}

void dtls::abort_connect() {
    if (!context_)
        return;
    trace_("Abort connect");
    reset();
}

void dtls::close() {
    close(dtls_error::none);
}

void dtls::close(dtls_error error) {
    if (!context_)
        return;
    trace_("Close error=%i", error);
    const state before = std::exchange(state_, state::idle); // the owner may call close() again
    if (before == state::connected &&
        (error == dtls_error::none || error == dtls_error::fingerprint)) {
        trace_("Write Alert %s", tls_alert_text(tls_alert::close_notify));
        user_.send(user_context_, writer_->write_record(tls_content::alert,
                                                        tls_write_alert(tls_alert::close_notify)));
    }
    if (srtp_) {
        srtp_.reset();
        user_.use_srtp_result(user_context_, nullptr, nullptr);
    }
    reset();
    if (before != state::idle)
        user_.connection_closed(user_context_, error);
}

void dtls::refuse(const char* why) {
    trace_("%s", why);
    close(dtls_error::handshake);
}

void dtls::reset() {
    context_.reset();
    state_ = state::idle;
    options_ = 0;
    paused_ = false;
    cookie_secret_ = 0;
    peer_fingerprint_ = {};
    peer_.reset();
    writer_.reset();
    read_ = {};
    buffers_.reset();
    srtp_.reset();
    user_.timer_stop(user_context_);
}

// ---- Calls from the owner

void dtls::send_application_data(packet data) {
    if (state_ != state::connected)
        return trace_("Write ApplicationData FAILED (wrong state)");
    trace_("Write ApplicationData");
    user_.send(user_context_,
               writer_->write_record(tls_content::application_data, std::move(data)));
}

void dtls::timeout() {
    if (state_ == state::idle)
        return;
    trace_("Timeout");
    uint32_t limit = 4;
    if (state_ == state::connected)
        limit = 2;
    else if (state_ == state::server_listening) // a server that waits has sent nothing to repeat
        limit = 0;
    if (writer_->repeat(limit))
        send_flight();
    else if (state_ != state::connected)
        close(dtls_error::timeout);
}

} // namespace tarv_os
