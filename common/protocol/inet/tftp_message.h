// The messages of TFTP (RFC 1350, section 5), for its client and its server.
#pragma once

#include "common/lib/packet.h"

#include <optional>

namespace tarv_os {

constexpr uint16_t tftp_port = 69;
constexpr int tftp_block_size = 512; // a shorter block is the last

enum class tftp_opcode : uint16_t { read = 1, write = 2, data = 3, ack = 4, error = 5 };

// A message after the request: a block, its acknowledgement, or an error.
struct tftp_message {
    tftp_opcode opcode{};
    uint16_t number = 0; // number of the block or the error
    packet data;

    static std::optional<tftp_message> read(packet datagram) {
        uint8_t header[4];
        if (datagram.get_head(header, sizeof header) < 4)
            return {};
        byte_reader in(header);
        uint16_t opcode = 0, number = 0;
        in.u16(opcode);
        in.u16(number);
        return tftp_message{static_cast<tftp_opcode>(opcode), number, std::move(datagram)};
    }
    packet write() const {
        packet datagram(network_order(static_cast<uint16_t>(opcode)));
        datagram.put_tail(network_order(number));
        datagram.join(data);
        return datagram;
    }
};

// The request that starts a transfer. It is sent with the mode "octet", and any received mode is
// taken for that.
struct tftp_file_request {
    tftp_opcode opcode{};
    std::string name;

    static tftp_file_request read(const packet& datagram) {
        const std::string bytes = datagram.str();
        byte_reader in(bytes);
        uint16_t opcode = 0;
        in.u16(opcode);
        return {static_cast<tftp_opcode>(opcode), std::string(up_to_zero(in.left().characters()))};
    }
    packet write() const {
        packet datagram(network_order(static_cast<uint16_t>(opcode)));
        datagram.put_tail(name + '\0' + "octet" + '\0');
        return datagram;
    }
};

} // namespace tarv_os
