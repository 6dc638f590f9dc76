#include "common/protocol/h323/ras/vendor_channel.h"

#include "common/lib/crypto/cipher.h"
#include "common/os/kernel.h"

namespace tarv_os {

constexpr uint8_t first_fragment = 0x01, last_fragment = 0x02, acknowledgement = 0x80;
constexpr int fragment_size = 512;

packet vendor_channel::with_identifier(std::u16string_view endpoint_id, packet data) {
    std::vector<uint8_t> head;
    byte_writer out(head);
    out.number(2, endpoint_id.size());
    for (const char16_t c : endpoint_id)
        out.u16(c);
    data.put_head(head);
    return data;
}

std::optional<std::u16string> vendor_channel::read_identifier(byte_reader& in) {
    uint16_t count = 0, c = 0;
    std::u16string id;
    if (!in.u16(count))
        return {};
    while (id.size() < count && in.u16(c))
        id += c;
    return id.size() == count ? std::optional(id) : std::nullopt;
}

std::vector<uint8_t> vendor_channel::crypt(byte_view payload, uint16_t number, uint32_t random) {
    std::vector<uint8_t> start;
    byte_writer out(start);
    out.u16(0).u16(number).u32(random);
    for (const char16_t c : carrier_.endpoint_id().substr(0, 8))
        out.number(1, c);
    aes_block counter{};
    std::ranges::copy(start, counter.begin());
    return aes_ctr_crypt(payload, carrier_.cipher_key().first(16), counter);
}

// ---- Sending

void vendor_channel::send(uint8_t command, packet block) {
    for (uint8_t flags = first_fragment; !block.empty(); flags = 0) {
        std::vector<uint8_t> payload(std::min(block.length(), fragment_size)), data;
        block.get_head(payload.data(), fragment_size);
        const uint16_t number = carrier_.next_fragment_number();
        byte_writer out(data);
        out.u8(flags | (block.empty() ? last_fragment : 0)).u8(command);
        if (enciphers()) {
            const uint32_t random = kernel::get_random();
            out.u32(random);
            payload = crypt(payload, number, random);
        }
        out.bytes(payload);
        unsent_.push_back(
            {number, carrier_.encode_vendor_message(number, packet(byte_view(data)))});
    }
    send_head();
}

void vendor_channel::send_head() {
    if (unsent_.empty() || timer_.running())
        return;
    carrier_.transmit(unsent_.front().message);
    timer_.start(ticks_per_second);
}

void vendor_channel::drop_unsent() {
    unsent_.clear();
}

// ---- Receiving

bool vendor_channel::is_acknowledgement(byte_view data) {
    return !data.empty() && data[0] & acknowledgement;
}

void vendor_channel::receive(uint16_t number, byte_view data) {
    if (data.size() < 2)
        return;
    if (is_acknowledgement(data)) {
        if (unsent_.empty() || unsent_.front().number != number)
            return;
        unsent_.pop_front();
        timer_.stop();
        return send_head();
    }
    const bool repeated = std::exchange(last_received_, number) == number;
    if (!repeated && !add_fragment(number, data))
        return;
    static constexpr uint8_t answer[] = {acknowledgement, 0};
    carrier_.transmit(carrier_.encode_vendor_message(number, packet(byte_view(answer))));
}

bool vendor_channel::add_fragment(uint16_t number, byte_view data) {
    const uint8_t flags = data[0], command = data[1];
    if (static_cast<bool>(flags & first_fragment) == static_cast<bool>(reassembly_))
        return false;
    if (!reassembly_)
        reassembly_ = packet::empty_packet();
    byte_reader in(data.subspan(2));
    if (uint32_t random = 0; enciphers() && in.left().size() > sizeof random && in.u32(random))
        reassembly_.put_tail(crypt(in.left(), number, random));
    else
        reassembly_.put_tail(in.left());
    // A phone's configuration has a few kilobytes. A block that exceeds the limit is dropped.
    constexpr int longest_block = 0x40000;
    if (reassembly_.length() > longest_block) {
        reassembly_ = {};
        return false;
    }
    if (flags & last_fragment)
        carrier_.block_received(command, std::exchange(reassembly_, {}));
    return true;
}

void vendor_channel::forget_received() {
    last_received_.reset();
    reassembly_ = {};
}

} // namespace tarv_os
