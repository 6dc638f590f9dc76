// Handles the records from the peer (RFC 4347).
#include "common/protocol/tls/dtls.h"
#include "common/protocol/tls/dtls/dtls_header.h"

#include <algorithm>

namespace tarv_os {

constexpr uint32_t max_reassembled = 4095;
constexpr int max_waiting_records = 512; // records of the next epoch that wait for its keys

static bool is_alert(const packet& record) {
    uint8_t type = 0;
    return record.look_head(&type, 1) && type == static_cast<uint8_t>(tls_content::alert);
}

bool dtls::recv(const packet& datagram, const ip_addr& peer_addr, uint16_t peer_port, source is) {
    const sender from{peer_addr, peer_port};
    if (!context_ || (peer_ && *peer_ != from))
        return false;
    packet left = datagram.bytes_only();
    bool taken = false;
    while (context_ && (peer_ || is == source::expected || !is_alert(left)) &&
           read_record(left, from)) // a record may end the association
        taken = true;
    return taken;
}

// False if the rest of the datagram must be ignored.
bool dtls::read_record(packet& datagram, const sender& from) {
    dtls_record_header header;
    if (!header.look(datagram) ||
        header.type < static_cast<uint8_t>(tls_content::change_cipher_spec) ||
        header.type > static_cast<uint8_t>(tls_content::application_data))
        return false;
    const auto type = static_cast<tls_content>(header.type);
    const bool of_next_epoch = header.epoch == read_.epoch + 1 && type == tls_content::handshake &&
                               read_.next_epoch.length() < max_waiting_records;
    if (header.version != context_->version()) {
        trace_("Ignore record (unexpected protocol version %x)", header.version);
        return false;
    }
    if (header.epoch != read_.epoch && !of_next_epoch) {
        trace_("Ignore record (unexpected epoch %i)", header.epoch);
        return false;
    }
    if (!of_next_epoch && header.sequence > UINT32_MAX) {
        trace_("Ignore record (bad record length or seq)");
        return false;
    }
    packet record = datagram.copy_head(dtls_record_header::size + header.length);
    datagram.drop_head(record.length());
    if (of_next_epoch) {
        trace_("Buffer handshake message of next epoch %i", header.epoch);
        read_.next_epoch.join(std::move(record));
        process_change_cipher_spec();
        return true;
    }
    if (!read_.session->unprotect_record(record)) {
        trace_("Decypting record failed");
        return true;
    }
    record.drop_head(dtls_record_header::size);
    switch (type) {
    case tls_content::change_cipher_spec:
        recv_change_cipher_spec(record);
        break;
    case tls_content::alert:
        recv_alert(record);
        break;
    case tls_content::handshake:
        recv_fragment(std::move(record), from);
        break;
    case tls_content::application_data:
        recv_application_data(std::move(record));
        break;
    }
    return true;
}

void dtls::recv_change_cipher_spec(const packet& body) {
    uint8_t first = 0;
    body.look_head(&first, 1);
    if (first != 1)
        return trace_("Read ChangeCipherSpec FAILED");
    trace_("Buffer ChangeCipherSpec");
    read_.change_cipher_spec = true;
    process_change_cipher_spec();
}

void dtls::recv_alert(const packet& body) {
    tls_alert alert;
    tls_alert_severity level;
    if (!tls_read_alert(body, alert, level))
        return trace_("Read Alert FAILED");
    const bool fatal = level == tls_alert_severity::fatal;
    trace_("Read Alert type=%s level=%s", tls_alert_text(alert), fatal ? "FATAL" : "WARNING");
    if (alert == tls_alert::close_notify)
        close(dtls_error::none);
    else if (fatal)
        close(dtls_error::alert);
}

void dtls::recv_application_data(packet data) {
    if (state_ != state::connected) // the peer isn't verified yet
        return trace_("Read ApplicationData FAILED (wrong state)");
    trace_("Read ApplicationData");
    user_.recv_application_data(user_context_, std::move(data));
}

void dtls::recv_fragment(packet fragment, const sender& from) {
    // Ignore a message that only our side may send: it would block the place of the peer's message.
    const tls_message own = context_->role() == tls_role::client
                                ? tls_message::client_hello
                                : tls_message::hello_verify_request;
    dtls_fragment_header header;
    if (!header.get_head(fragment) || header.type == tls_message::hello_request ||
        header.type == own || std::max(header.message_length, header.offset) > max_reassembled ||
        header.length > static_cast<uint32_t>(fragment.length()))
        return;
    const uint32_t slot = header.sequence - buffers_->next();
    if (slot >= dtls_buffers::count)
        return;
    fragment.drop_tail(fragment.length() - static_cast<int>(header.length));
    (*buffers_)[slot].put_fragment(static_cast<uint8_t>(header.type), header.message_length,
                                   header.offset, std::move(fragment));
    continue_handshake(from);
}

} // namespace tarv_os
