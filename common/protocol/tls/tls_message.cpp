#include "common/protocol/tls/tls_message.h"

#include "common/lib/format.h"

#include <array>

namespace tarv_os {

// ---- Headers

bool tls_record_header::look(const packet& record) {
    std::array<uint8_t, size> bytes{};
    byte_reader in(byte_view(bytes).first(record.look_head(bytes.data(), size)));
    uint8_t type_number = 0;
    if (!in.u8(type_number))
        return false;
    type = tls_content{type_number};
    return in.u16(version) && in.u16(length);
}

void tls_record_header::put_head(packet& body) const {
    std::vector<uint8_t> bytes;
    byte_writer(bytes).u8(static_cast<uint8_t>(type)).u16(version).u16(length);
    body.put_head(bytes);
}

bool tls_handshake_header::look(const packet& message) {
    std::array<uint8_t, size> bytes{};
    byte_reader in(byte_view(bytes).first(message.look_head(bytes.data(), size)));
    uint8_t type_number = 0;
    if (!in.u8(type_number))
        return false;
    type = tls_message{type_number};
    return in.u24(length);
}

void tls_handshake_header::put_head(packet& body) const {
    std::vector<uint8_t> bytes;
    byte_writer(bytes).u8(static_cast<uint8_t>(type)).u24(length);
    body.put_head(bytes);
}

// ---- Alerts

static constexpr struct {
    tls_alert alert;
    const char* text;
} alert_texts[] = {
    {tls_alert::close_notify, "Close notify"},
    {tls_alert::unexpected_message, "Unexpected message"},
    {tls_alert::bad_record_mac, "Bad MAC"},
    {tls_alert::decryption_failed, "Decryption failed"},
    {tls_alert::record_overflow, "Record overflow"},
    {tls_alert::decompression_failure, "Decompression failure"},
    {tls_alert::handshake_failure, "Handshake failure"},
    {tls_alert::bad_certificate, "Bad certificate"},
    {tls_alert::illegal_parameter, "Illegal parameter"},
    {tls_alert::unknown_ca, "Unknown CA"},
    {tls_alert::access_denied, "Access denied"},
    {tls_alert::decode_error, "Decode error"},
    {tls_alert::export_restriction, "Export restriction"},
    {tls_alert::protocol_version, "Protocol version"},
    {tls_alert::insufficient_security, "Insufficient security"},
    {tls_alert::internal_error, "Internal error"},
    {tls_alert::user_cancelled, "User cancelled"},
};

std::string tls_alert_text(tls_alert alert) {
    for (const auto& row : alert_texts)
        if (row.alert == alert)
            return row.text;
    return lib_string("TLS alert %u", alert);
}

tls_alert_severity tls_alert_level(tls_alert alert) {
    const bool harmless = alert == tls_alert::close_notify ||
                          alert == tls_alert::no_renegotiation || alert == tls_alert::none;
    return harmless ? tls_alert_severity::warning : tls_alert_severity::fatal;
}

packet tls_write_alert(tls_alert alert) {
    const uint8_t body[] = {static_cast<uint8_t>(tls_alert_level(alert)),
                            static_cast<uint8_t>(alert)};
    return {body, sizeof body};
}

bool tls_read_alert(const packet& body, tls_alert& alert, tls_alert_severity& level) {
    std::array<uint8_t, 2> bytes{};
    if (body.look_head(bytes.data(), 2) != 2)
        return false;
    level = static_cast<tls_alert_severity>(bytes[0]);
    alert = static_cast<tls_alert>(bytes[1]);
    return true;
}

// ---- Fixed bodies

packet tls_write_change_cipher_spec() {
    return packet("\x01");
}

bool tls_read_change_cipher_spec(const packet& body) {
    return body.str() == "\x01";
}

packet tls_write_server_hello_done() {
    return packet::empty_packet();
}

bool tls_read_server_hello_done(const packet& body) {
    return body.empty();
}

// ---- Values after their length

packet tls_write_hello_verify_request(uint16_t version, packet cookie) {
    std::vector<uint8_t> front;
    byte_writer(front).u16(version).u8(static_cast<uint8_t>(cookie.length()));
    cookie.put_head(front);
    return cookie;
}

packet tls_write_value(packet value) {
    value.put_head(network_order(static_cast<uint16_t>(value.length())));
    return value;
}

bool tls_read_value(packet& body) {
    std::array<uint8_t, 2> bytes{};
    byte_reader in(byte_view(bytes).first(body.get_head(bytes.data(), bytes.size())));
    uint16_t length = 0;
    return in.u16(length) && length == body.length();
}

} // namespace tarv_os
