// The records of DTLS, and the handshake messages that are cut to fit into them (RFC 4347).
#include "common/protocol/tls/dtls.h"

#include <algorithm>

namespace tarv_os {

constexpr int max_datagram = 1240; // of a flight
constexpr int max_fragment = 1180;
constexpr uint32_t max_reassembled = 4095;
constexpr int max_waiting_records = 512; // of the next epoch

// ---- Headers

namespace {

struct dtls_record_header {
    static constexpr int size = 13;

    uint8_t type = 0;
    uint16_t version = 0;
    uint16_t epoch = 0;
    uint64_t sequence = 0; // 48 bits
    uint16_t length = 0;   // of what follows

    bool look(const packet& datagram) {
        std::array<uint8_t, size> bytes;
        byte_reader in(byte_view(bytes).first(datagram.look_head(bytes.data(), size)));
        return in.u8(type) && in.u16(version) && in.u16(epoch) && in.u48(sequence) &&
               in.u16(length) && length <= datagram.length() - size;
    }
    void put_head(packet& body) const {
        std::vector<uint8_t> bytes;
        byte_writer(bytes).u8(type).u16(version).u16(epoch).u48(sequence).u16(length);
        body.put_head(bytes.data(), size);
    }
};

struct dtls_fragment_header {
    static constexpr int size = 12;

    tls_message type{};
    uint32_t message_length = 0; // 24 bits, as the other lengths
    uint16_t sequence = 0;
    uint32_t offset = 0;
    uint32_t length = 0; // of the fragment

    bool get_head(packet& record) {
        std::array<uint8_t, size> bytes;
        byte_reader in(byte_view(bytes).first(record.get_head(bytes.data(), size)));
        uint8_t type_number = 0;
        if (!in.u8(type_number))
            return false;
        type = tls_message{type_number};
        return in.u24(message_length) && in.u16(sequence) && in.u24(offset) && in.u24(length);
    }
    void put_head(packet& fragment) const {
        std::vector<uint8_t> bytes;
        byte_writer(bytes)
            .u8(static_cast<uint8_t>(type))
            .u24(message_length)
            .u16(sequence)
            .u24(offset)
            .u24(length);
        fragment.put_head(bytes.data(), size);
    }
};

} // namespace

// ---- Receiving

bool dtls::recv(const packet& datagram, const ip_addr& peer_addr, uint16_t peer_port) {
    const sender from{peer_addr, peer_port};
    if (!context_ || (peer_ && *peer_ != from))
        return false;
    packet left = datagram.bytes_only();
    bool taken = false;
    while (context_ && take_record(left, from)) // what a record brings may end the association
        taken = true;
    return taken;
}

// False when the rest of the datagram is of no use.
bool dtls::take_record(packet& datagram, const sender& from) {
    dtls_record_header header;
    if (!header.look(datagram) ||
        header.type < static_cast<uint8_t>(tls_content::change_cipher_spec) ||
        header.type > static_cast<uint8_t>(tls_content::application_data))
        return false;
    const auto type = static_cast<tls_content>(header.type);
    const bool of_next_epoch = header.epoch == read_.epoch + 1 && type == tls_content::handshake &&
                               read_.next_epoch.length() < max_waiting_records;
    if (header.version != context_->version()) {
        trace("Ignore record (unexpected protocol version %x)", header.version);
        return false;
    }
    if (header.epoch != read_.epoch && !of_next_epoch) {
        trace("Ignore record (unexpected epoch %i)", header.epoch);
        return false;
    }
    if (!of_next_epoch && header.sequence > UINT32_MAX) {
        trace("Ignore record (bad record length or seq)");
        return false;
    }
    packet record = datagram.copy_head(dtls_record_header::size + header.length);
    datagram.drop_head(record.length());
    if (of_next_epoch) {
        trace("Buffer handshake message of next epoch %i", header.epoch);
        read_.next_epoch.join(std::move(record));
        process_change_cipher_spec();
        return true;
    }
    if (!read_.session->unprotect_record(record)) {
        trace("Decypting record failed");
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
        return trace("Read ChangeCipherSpec FAILED");
    trace("Buffer ChangeCipherSpec");
    read_.change_cipher_spec = true;
    process_change_cipher_spec();
}

void dtls::recv_alert(const packet& body) {
    tls_alert alert;
    tls_alert_severity level;
    if (!tls_read_alert(body, alert, level))
        return trace("Read Alert FAILED");
    const bool fatal = level == tls_alert_severity::fatal;
    trace("Read Alert type=%s level=%s", tls_alert_text(alert), fatal ? "FATAL" : "WARNING");
    if (alert == tls_alert::close_notify)
        close(dtls_error::none);
    else if (fatal)
        close(dtls_error::alert);
}

void dtls::recv_application_data(packet data) {
    if (state_ != state::connected) // nobody knows yet whose it is
        return trace("Read ApplicationData FAILED (wrong state)");
    trace("Read ApplicationData");
    user_.recv_application_data(user_context_, std::move(data));
}

void dtls::recv_fragment(packet fragment, const sender& from) {
    dtls_fragment_header header;
    if (!header.get_head(fragment) || header.type == tls_message::hello_request ||
        std::max(header.message_length, header.offset) > max_reassembled ||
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

// ---- Sending

packet dtls::write_record(tls_content type, packet body) {
    const dtls_record_header header{.type = static_cast<uint8_t>(type),
                                    .version = context_->version(),
                                    .epoch = write_.epoch,
                                    .sequence = write_.sequence++,
                                    .length = static_cast<uint16_t>(body.length())};
    header.put_head(body);
    write_.session->protect_record(body);
    return body;
}

// The part of a message from there on that fits into one record.
packet dtls::write_fragment(tls_message type, const packet& message, int offset) {
    packet_cursor at;
    message.read(at, nullptr, offset);
    packet fragment = message.copy_part(at, max_fragment);
    const dtls_fragment_header header{.type = type,
                                      .message_length = static_cast<uint32_t>(message.length()),
                                      .sequence = write_.message_sequence,
                                      .offset = static_cast<uint32_t>(offset),
                                      .length = static_cast<uint32_t>(fragment.length())};
    header.put_head(fragment);
    return write_record(tls_content::handshake, std::move(fragment));
}

void dtls::write_message(tls_message type, const packet& message) {
    hash_message(type, write_.message_sequence, message);
    int offset = 0;
    do { // an empty message is sent, too
        add_to_flight(write_fragment(type, message, offset));
        offset += max_fragment;
    } while (offset < message.length());
    ++write_.message_sequence;
}

// The digests cover each message as if it had been sent in one fragment (RFC 4347, 4.2.6).
void dtls::hash_message(tls_message type, uint32_t sequence, const packet& message) {
    const auto length = static_cast<uint32_t>(message.length());
    packet header;
    dtls_fragment_header{type, length, static_cast<uint16_t>(sequence), 0, length}.put_head(header);
    context_->transcript.add(header);
    context_->transcript.add(message);
}

void dtls::write_change_cipher_spec() {
    trace("Write ChangeCipherSpec");
    add_to_flight(write_record(tls_content::change_cipher_spec, tls_write_change_cipher_spec()));
    write_.session = context_->create_session(tls_direction::write);
    ++write_.epoch;
    write_.sequence = 0;
}

void dtls::add_to_flight(packet record) {
    queue& datagrams = flight_.datagrams;
    if (datagrams.empty() || std::prev(datagrams.end())->length() + record.length() > max_datagram)
        datagrams.put_tail(std::move(record));
    else
        std::prev(datagrams.end())->join(std::move(record));
}

void dtls::send_flight() {
    for (const packet& datagram : flight_.datagrams)
        user_.send(user_context_, datagram);
    user_.timer_start(user_context_, flight_.timeout);
}

} // namespace tarv_os
