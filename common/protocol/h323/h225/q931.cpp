#include "common/protocol/h323/h225/q931.h"

#include "common/protocol/h323/tpkt.h"

namespace tarv_os {

constexpr uint8_t q931_discriminator = 8;
constexpr uint8_t asn1_discriminator = 5; // protocol discriminator of the user-user element
constexpr uint8_t single_octet = 0x80, shift = 0x90, non_locking = 0x08;

// ---- Reading

std::optional<q931_message> q931_message::parse(const packet& received) {
    q931_message message;
    message.octets_ = received.str();
    q931_reference& reference = message.reference;
    byte_reader in(message.octets_);
    uint8_t type = 0;
    if (!in.skip(1) || !in.u8(reference.length) || reference.length > 2 ||
        !in.number(reference.length, reference.value) || !in.u8(type))
        return {};
    const unsigned flag = reference.length ? 1 << (8 * reference.length - 1) : 0;
    reference.flag = reference.value & flag;
    reference.value &= static_cast<uint16_t>(~flag);
    message.type = q931_type{type};
    message.read_elements(in);
    return message;
}

void q931_message::read_elements(byte_reader in) {
    std::array<uint8_t, 8> last_id{}; // last identifier in each codeset
    int locked = 0, next = 0;
    for (uint8_t id = 0; in.u8(id);) {
        const int codeset = std::exchange(next, locked);
        if ((id & 0xf0) == shift) {
            next = id & 7;
            locked = id & non_locking ? locked : next;
            continue;
        }
        const auto name = static_cast<q931_ie>(codeset << 8 | id);
        uint16_t length = 0;
        if (!(id & single_octet) && !in.number(name == q931_ie::user_user ? 2 : 1, length))
            return;
        const auto begin = static_cast<uint32_t>(octets_.size() - in.left().size());
        if (!in.skip(length))
            return;
        if (id & single_octet || id >= std::exchange(last_id[codeset], id))
            elements_.push_back({name, begin, length});
    }
}

bool q931_message::has(q931_ie id) const {
    return first(id).data();
}

byte_view q931_message::first(q931_ie id) const {
    const auto found = std::ranges::find(elements_, id, &element::id);
    return found == elements_.end() ? byte_view() : contents(*found);
}

packet_list q931_message::all(q931_ie id) const {
    packet_list found;
    for (const element& each : elements_)
        if (each.id == id && each.length)
            found.add(packet(contents(each)));
    return found;
}

packet q931_message::user_user() const {
    const byte_view all = first(q931_ie::user_user);
    return all.empty() ? packet() : packet(byte_view(all.subspan(1)));
}

std::string q931_message::proof(h235_tokens of_user_user, byte_view key) const {
    const auto element = std::ranges::find(elements_, q931_ie::user_user, &element::id);
    if (element == elements_.end() || key.empty())
        return {};
    for (int& position : of_user_user.hash_positions)
        position += static_cast<int>(element->begin) + 1; // after the protocol discriminator
    return of_user_user.proof(packet(octets_), key);
}

// ---- Writing

q931_writer::q931_writer(q931_type type, q931_reference reference) {
    const unsigned flag = reference.length ? 1 << (8 * reference.length - 1) : 0;
    byte_writer(octets_)
        .u8(q931_discriminator)
        .u8(reference.length)
        .number(reference.length, (reference.value & (flag - 1)) | (reference.flag ? flag : 0))
        .u8(static_cast<uint8_t>(type));
}

q931_writer& q931_writer::add(q931_ie id, byte_view contents) {
    if (contents.empty() || contents.size() > 255)
        return *this;
    byte_writer out(octets_);
    if (const auto codeset = static_cast<uint8_t>(static_cast<int>(id) >> 8))
        out.u8(shift | non_locking | codeset);
    out.u8(static_cast<uint8_t>(id)).number(1, contents.size()).bytes(contents);
    return *this;
}

q931_writer& q931_writer::add_all(q931_ie id, const packet_list& contents) {
    for (const packet& each : contents)
        add(id, each.str());
    return *this;
}

q931_writer& q931_writer::add_sending_complete() {
    octets_.push_back(static_cast<uint8_t>(q931_ie::sending_complete));
    return *this;
}

q931_writer& q931_writer::add_user_user(const encoded_user_user& element) {
    failed_ |= !element.octets;
    byte_writer out(octets_);
    out.u8(static_cast<uint8_t>(q931_ie::user_user))
        .number(2, element.octets.length() + 1)
        .u8(asn1_discriminator);
    if (element.hash_position >= 0)
        hash_position_ = octets_.size() + element.hash_position;
    out.bytes(element.octets.str());
    return *this;
}

packet q931_writer::finish(byte_view key) {
    if (failed_ || octets_.size() > tpkt_max_body)
        return {};
    if (hash_position_)
        h235_sign(octets_, hash_position_, key);
    return packet(byte_view(octets_));
}

packet q931_with_ras(packet ras, bool trace) {
    return q931_writer(q931_type::facility, q931_dummy_reference)
        .add_user_user(
            user_user_encode({.ras = std::move(ras)}, generic_layout::published, {}, trace))
        .finish();
}

} // namespace tarv_os
