// The sending half of a DTLS association.
#pragma once

#include "common/protocol/tls/tls_context.h"

namespace tarv_os {

// Creates and numbers records. Those of the handshake form a flight, which is sent again until the
// peer answers (RFC 4347, section 4.2.4).
class dtls_writer {
public:
    explicit dtls_writer(tls_context& handshake); // `handshake` must outlive it

    packet write_record(tls_content type, packet body);
    packet write_hello_verify_request(packet cookie); // not part of any flight or handshake

    // Adds a handshake message of either side to the digests, as if it had been sent in one
    // fragment (RFC 4347, section 4.2.6).
    void hash_message(tls_message type, uint32_t sequence, const packet& message);
    void number_messages_from(uint16_t sequence) { message_sequence_ = sequence; }

    // ---- The flight

    void write_handshake_message(tls_message type, const packet& message);
    void write_change_cipher_spec();              // what follows is protected with the new keys
    queue& flight() { return flight_; }           // datagrams of the flight
    uint32_t timeout() const { return timeout_; } // ticks until retransmission
    bool repeat(uint32_t times);                  // counts a retransmission; false after `times`
    void clear_flight();                          // call this when the peer has answered

private:
    packet write_fragment(tls_message type, const packet& message, int offset);
    void add_to_flight(packet record);

    tls_context& handshake_;
    std::unique_ptr<tls_session> session_;
    uint16_t epoch_ = 0;
    uint32_t sequence_ = 0; // sequence number of the next record
    uint16_t message_sequence_ = 0;

    queue flight_;
    uint32_t repetitions_ = 0;
    uint32_t timeout_;
};

} // namespace tarv_os
