#include "common/protocol/tls/dtls/dtls_writer.h"

#include "common/os/kernel.h"
#include "common/protocol/tls/dtls/dtls_header.h"

namespace tarv_os {

constexpr int max_datagram = 1240; // size limit in bytes for the datagrams of a flight
constexpr int max_fragment = 1180;

dtls_writer::dtls_writer(tls_context& handshake)
    : handshake_(handshake), session_(handshake.create_session(tls_direction::write)),
      timeout_(ticks_per_second) {}

packet dtls_writer::write_record(tls_content type, packet body) {
    const dtls_record_header header{.type = static_cast<uint8_t>(type),
                                    .version = handshake_.version(),
                                    .epoch = epoch_,
                                    .sequence = sequence_++,
                                    .length = static_cast<uint16_t>(body.length())};
    header.put_head(body);
    session_->protect_record(body);
    return body;
}

// The part of a message from `offset` on that fits into one record.
packet dtls_writer::write_fragment(tls_message type, const packet& message, int offset) {
    packet_cursor at;
    message.read(at, nullptr, offset);
    packet fragment = message.copy_part(at, max_fragment);
    const dtls_fragment_header header{.type = type,
                                      .message_length = static_cast<uint32_t>(message.length()),
                                      .sequence = message_sequence_,
                                      .offset = static_cast<uint32_t>(offset),
                                      .length = static_cast<uint32_t>(fragment.length())};
    header.put_head(fragment);
    return write_record(tls_content::handshake, std::move(fragment));
}

packet dtls_writer::write_hello_verify_request(packet cookie) {
    message_sequence_ = 0;
    return write_fragment(tls_message::hello_verify_request,
                          tls_write_hello_verify_request(tls_version::dtls_1_0, std::move(cookie)),
                          0);
}

void dtls_writer::hash_message(tls_message type, uint32_t sequence, const packet& message) {
    const auto length = static_cast<uint32_t>(message.length());
    packet header;
    dtls_fragment_header{type, length, static_cast<uint16_t>(sequence), 0, length}.put_head(header);
    handshake_.transcript.add(header);
    handshake_.transcript.add(message);
}

// ---- The flight

void dtls_writer::write_handshake_message(tls_message type, const packet& message) {
    hash_message(type, message_sequence_, message);
    int offset = 0;
    do { // an empty message is sent, too
        add_to_flight(write_fragment(type, message, offset));
        offset += max_fragment;
    } while (offset < message.length());
    ++message_sequence_;
}

void dtls_writer::write_change_cipher_spec() {
    add_to_flight(write_record(tls_content::change_cipher_spec, tls_write_change_cipher_spec()));
    session_ = handshake_.create_session(tls_direction::write);
    ++epoch_;
    sequence_ = 0;
}

void dtls_writer::add_to_flight(packet record) {
    if (flight_.empty() || std::prev(flight_.end())->length() + record.length() > max_datagram)
        flight_.put_tail(std::move(record));
    else
        std::prev(flight_.end())->join(std::move(record));
}

bool dtls_writer::repeat(uint32_t times) {
    if (repetitions_ >= times)
        return false;
    ++repetitions_;
    timeout_ *= 2;
    return true;
}

void dtls_writer::clear_flight() {
    flight_ = {};
    repetitions_ = 0;
    timeout_ = ticks_per_second;
}

} // namespace tarv_os
