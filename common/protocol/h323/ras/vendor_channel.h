// Data blocks between an endpoint and a gatekeeper of the same vendor. They are sent in fragments,
// each in a non-standard RAS message that is repeated until it is acknowledged:
//
//     flags  command  [random, 4 octets]  payload       encrypted if there is a random value
//     0x80   0                                          acknowledges the message of that number
//
// Messages of an endpoint start with its identifier.
#pragma once

#include "common/lib/packet.h"
#include "common/os/timer.h"
#include "common/voip/element.h"

#include <deque>
#include <optional>

namespace tarv_os {

class vendor_channel {
public:
    // The registration that the channel belongs to.
    class carrier {
    public:
        virtual uint16_t next_fragment_number() = 0;
        virtual packet encode_vendor_message(uint16_t number, packet data) = 0;
        virtual void transmit(packet message) = 0;
        virtual void block_received(uint8_t command, packet block) = 0;
        virtual byte_view cipher_key() = 0; // fewer than 16 octets: no encryption
        virtual std::u16string_view endpoint_id() = 0;

    protected:
        ~carrier() = default;
    };

    vendor_channel(carrier& owner, p_timer& timer) : carrier_(owner), timer_(timer) {}

    void send(uint8_t command, packet block);
    void send_head(); // sends the first unacknowledged fragment, also repeatedly
    void receive(uint16_t number, byte_view data);
    static bool is_acknowledgement(byte_view data);

    void drop_unsent();
    void forget_received();

    static packet with_identifier(std::u16string_view endpoint_id, packet data);
    static std::optional<std::u16string> read_identifier(byte_reader& in);

private:
    struct fragment {
        uint16_t number;
        packet message;
    };
    bool add_fragment(uint16_t number, byte_view data);
    bool enciphers() { return carrier_.cipher_key().size() >= 16; }
    std::vector<uint8_t> crypt(byte_view payload, uint16_t number, uint32_t random);

    carrier& carrier_;
    p_timer& timer_;
    std::deque<fragment> unsent_; // the first one has been sent, but not acknowledged
    std::optional<uint16_t> last_received_;
    packet reassembly_; // empty between blocks
};

} // namespace tarv_os
