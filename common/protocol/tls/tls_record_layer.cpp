#include "common/protocol/tls/tls_record_layer.h"

#include "common/protocol/tls/tls_socket.h"
#include "common/protocol/tls/tls_socket_provider.h"

namespace tarv_os {

constexpr int max_plaintext = 0x3fff;
constexpr int max_message = 0x3ffff;

static std::unique_ptr<tls_session> create_null_session() {
    return tls::provider().create_session(tls_suite::null, tls_version::tls_1_0);
}

tls_record_layer::tls_record_layer(tls_socket_provider& provider, tls_socket& socket,
                                   tls_context& context)
    : provider_(provider), socket_(socket), context_(context),
      write_session_(create_null_session()), read_session_(create_null_session()) {}

void tls_record_layer::use_certificate(const text& domain) {
    context_.domain = domain;
}

void tls_record_layer::start(tls_role role) {
    context_.start(role);
    awaited_ = awaited::hello;
}

// ---- Sending

void tls_record_layer::write_records(packet data, tls_content type, flush when) {
    do {
        packet record = data.copy_head(max_plaintext);
        const int length = record.length();
        data.drop_head(length);
        tls_record_header{type, context_.version(), static_cast<uint16_t>(length)}.put_head(record);
        write_session_->protect_record(record);
        outgoing_.join(std::move(record));
    } while (!data.empty());
    if (when == flush::now)
        socket_.send_tcp(std::exchange(outgoing_, {}));
}

void tls_record_layer::change_write_cipher() {
    write_records(tls_write_change_cipher_spec(), tls_content::change_cipher_spec, flush::later);
    write_session_ = context_.create_session(tls_direction::write);
}

void tls_record_layer::send_application_data(packet data) {
    write_records(std::move(data), tls_content::application_data, flush::now);
}

void tls_record_layer::close_notify() {
    send_alert(tls_alert::close_notify);
}

void tls_record_layer::send_alert(tls_alert alert) {
    if (alert == tls_alert::no_renegotiation && !count_idle_message())
        alert = tls_alert::unexpected_message;
    const bool fatal = tls_alert_level(alert) == tls_alert_severity::fatal;
    if (alert != tls_alert::close_notify)
        socket_.report_error(tls_socket::way::sent, alert);
    if (fatal)
        outgoing_ = handshake_ = {};
    write_records(tls_write_alert(alert), tls_content::alert, flush::now);
    if (fatal)
        fail(alert == tls_alert::unknown_ca ? tls_close_reason::unknown_ca
                                            : tls_close_reason::alert);
}

// Limits alerts and handshakes of the peer. Each costs us an entry in the log, a decryption, or an
// answer that the peer may not read.
bool tls_record_layer::count_idle_message() {
    constexpr int enough = 100;
    return ++idle_messages_ <= enough;
}

void tls_record_layer::fail(tls_close_reason reason) {
    provider_.forget_session(socket_, context_);
    awaited_ = awaited::nothing;
    socket_.fail(reason);
}

// ---- Receiving

void tls_record_layer::recv_record(packet record) {
    tls_record_header header;
    header.look(record); // the socket only passes on complete records
    if (context_.has_agreed() && header.version != context_.version())
        return send_alert(tls_alert::protocol_version);
    if (!read_session_->unprotect_record(record))
        return send_alert(tls_alert::bad_record_mac);
    record.drop_head(header.size);
    switch (header.type) {
    case tls_content::change_cipher_spec:
        return recv_change_cipher_spec(record);
    case tls_content::alert:
        return recv_alert(record);
    case tls_content::handshake:
        return recv_handshake(std::move(record));
    case tls_content::application_data:
        return recv_application_data(std::move(record));
    }
    send_alert(tls_alert::unexpected_message);
}

void tls_record_layer::recv_change_cipher_spec(const packet& body) {
    if (awaited_ != awaited::change_cipher_spec)
        return send_alert(tls_alert::unexpected_message);
    const bool keys_are_due = is_server() && !context_.is_resumed();
    if (keys_are_due && context_.certificate_requested() && !certificate_verified_)
        return send_alert(tls_alert::handshake_failure);
    if (!tls_read_change_cipher_spec(body))
        return send_alert(tls_alert::decode_error);
    if (keys_are_due)
        context_.derive_keys();
    read_session_ = context_.create_session(tls_direction::read);
    awaited_ = awaited::finished;
}

void tls_record_layer::recv_alert(const packet& body) {
    tls_alert alert;
    tls_alert_severity level;
    if (!tls_read_alert(body, alert, level))
        return send_alert(tls_alert::decode_error);
    if (alert != tls_alert::close_notify && alert != tls_alert::none)
        socket_.report_error(tls_socket::way::received, alert);
    if (level == tls_alert_severity::fatal)
        fail(tls_close_reason::connection);
    else if (alert == tls_alert::close_notify)
        socket_.recv_close_notify();
    else if (!count_idle_message())
        send_alert(tls_alert::unexpected_message);
}

void tls_record_layer::recv_application_data(packet data) {
    if (!application_data_allowed_)
        return send_alert(tls_alert::unexpected_message);
    if (!data.empty())
        idle_messages_ = 0;
    socket_.recv_application_data(std::move(data));
}

// A fatal alert empties the buffer, which ends the loop.
void tls_record_layer::recv_handshake(packet data) {
    handshake_.join(std::move(data));
    for (tls_handshake_header header; header.look(handshake_);) {
        if (header.length > max_message)
            return send_alert(tls_alert::record_overflow);
        const int length = header.size + static_cast<int>(header.length);
        if (handshake_.length() < length)
            return;
        packet message = handshake_.copy_head(length);
        handshake_.drop_head(length);
        recv_message(header.type, std::move(message));
    }
}

// ---- The ClientHello of SSL 2.0 (RFC 2246, appendix E)

// Converts the hello to a TLS record. Returns the alert for a malformed one.
static tls_alert convert_sslv2_hello(byte_view hello, std::vector<uint8_t>& record) {
    constexpr size_t max_hello = 8192, random_length = 32;
    byte_reader in(hello);
    uint8_t type;
    uint16_t length, version, suites_length, id_length, challenge_length;
    byte_view suites, id, challenge;
    if (hello.size() > max_hello || !in.u16(length) || !in.u8(type) || !in.u16(version) ||
        !in.u16(suites_length) || !in.u16(id_length) || !in.u16(challenge_length) ||
        !in.bytes(suites_length, suites) || !in.bytes(id_length, id) ||
        !in.bytes(challenge_length, challenge) || !in.left().empty() || suites.empty() ||
        suites.size() % 3 || (!id.empty() && id.size() != 16))
        return tls_alert::decode_error;
    if (challenge.size() < 16)
        return tls_alert::illegal_parameter;

    const size_t body_length = 38 + id.size() + suites.size() / 3 * 2;
    byte_writer out(record);
    out.u8(static_cast<uint8_t>(tls_content::handshake)).u16(tls_version::tls_1_1);
    out.u16(static_cast<uint16_t>(4 + body_length));
    out.u8(static_cast<uint8_t>(tls_message::client_hello));
    out.u8(0).u16(static_cast<uint16_t>(body_length));
    out.u16(version);
    if (challenge.size() < random_length)
        out.bytes(std::vector<uint8_t>(random_length - challenge.size()));
    out.bytes(challenge.last(std::min(challenge.size(), random_length)));
    out.u8(static_cast<uint8_t>(id.size())).bytes(id);
    out.u16(static_cast<uint16_t>(suites.size() / 3 * 2));
    for (size_t i = 0; i < suites.size(); i += 3)
        out.bytes(suites.subspan(i + 1, 2));
    out.u8(0); // no compression methods
    return tls_alert::none;
}

void tls_record_layer::recv_sslv2_hello(const packet& record) {
    std::vector<uint8_t> converted;
    const tls_alert alert = convert_sslv2_hello(record.str(), converted);
    if (alert != tls_alert::none)
        return send_alert(alert);
    sslv2_hello_ = record;
    sslv2_hello_.drop_head(2); // the length isn't part of the message
    recv_record(packet(converted));
    sslv2_hello_ = {};
}

} // namespace tarv_os
