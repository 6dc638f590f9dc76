#include "common/protocol/tls/tls_message.h"

#include "common/lib/format.h"

#include <array>

namespace tarv_os {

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
    std::array<uint8_t, 2> bytes;
    if (body.look_head(bytes.data(), 2) != 2)
        return false;
    level = static_cast<tls_alert_severity>(bytes[0]);
    alert = static_cast<tls_alert>(bytes[1]);
    return true;
}

// ---- Bodies without contents of their own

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

// ---- Values behind their length

packet tls_write_hello_verify_request(uint16_t version, packet cookie) {
    const uint8_t front[] = {static_cast<uint8_t>(version >> 8), static_cast<uint8_t>(version),
                             static_cast<uint8_t>(cookie.length())};
    cookie.put_head(front, sizeof front);
    return cookie;
}

packet tls_write_value(packet value) {
    value.put_head(network_order(static_cast<uint16_t>(value.length())));
    return value;
}

bool tls_read_value(packet& body) {
    std::array<uint8_t, 2> length{};
    return body.get_head(length.data(), 2) == 2 && length[0] * 256 + length[1] == body.length();
}

} // namespace tarv_os
