// Q.931 messages as used by H.225.0, and by QSIG tunnelled in it.
#pragma once

#include "common/protocol/h323/h225/user_user.h"

namespace tarv_os {

enum class q931_type : uint8_t {
    escape = 0x00,
    alerting = 0x01,
    call_proceeding = 0x02,
    progress = 0x03,
    setup = 0x05,
    connect = 0x07,
    setup_acknowledge = 0x0d,
    user_information = 0x20,
    disconnect = 0x45,
    release = 0x4d,
    release_complete = 0x5a,
    facility = 0x62,
    notify = 0x6e,
    status_enquiry = 0x75,
    information = 0x7b,
    status = 0x7d,
};

// An element's identifier, with its codeset in the high octet.
enum class q931_ie : uint16_t {
    bearer_capability = 0x04,
    cause = 0x08,
    h323_call_state = 0x14,
    facility = 0x1c,
    progress = 0x1e,
    notification = 0x27,
    display = 0x28,
    date_time = 0x29,
    keypad = 0x2c,
    signal = 0x34,
    connected_number = 0x4c,
    calling_number = 0x6c,
    calling_subaddress = 0x6d,
    called_number = 0x70,
    called_subaddress = 0x71,
    llc = 0x7c,
    hlc = 0x7d,
    user_user = 0x7e,
    sending_complete = 0xa1,
    own_extension = 0x532, // known only to devices of the same vendor
};

struct q931_reference {
    uint8_t length = 2; // in octets; 0 is the dummy reference, which names no call
    bool flag = false;  // the sender is the side that was called
    uint16_t value = 0;
};
constexpr q931_reference q931_dummy_reference{.length = 0};

// A received message. Elements that are cut off or out of order are left out.
class q931_message {
public:
    // None if the message ends inside its header, or its call reference has more than two octets.
    static std::optional<q931_message> parse(const packet& received);

    bool has(q931_ie id) const;
    byte_view first(q931_ie id) const; // the contents; null data if there is no such element
    packet_list all(q931_ie id) const;
    packet user_user() const; // without its protocol discriminator; empty if there is none
    // The hash in the tokens of the user-user element, if it was made with this key over the whole
    // message; else empty.
    std::string proof(h235_tokens of_user_user, byte_view key) const;

    q931_reference reference;
    q931_type type = q931_type::escape;

private:
    struct element {
        q931_ie id;
        uint32_t begin;
        uint16_t length;
    };
    void read_elements(byte_reader in);
    byte_view contents(const element& of) const { return {&octets_[of.begin], of.length}; }

    std::string octets_;
    std::vector<element> elements_;
};

// Builds a message; its elements are added in the order of their identifiers.
class q931_writer {
public:
    q931_writer(q931_type type, q931_reference reference);

    // Leaves out empty contents, and those that don't fit into an element.
    q931_writer& add(q931_ie id, byte_view contents);
    q931_writer& add_all(q931_ie id, const packet_list& contents);
    q931_writer& add_sending_complete();
    q931_writer& add_user_user(const encoded_user_user& element);

    // Returns the encoded message. Empty if the user-user element can't be written. The key signs
    // the token in that element.
    packet finish(byte_view key = {});

private:
    std::vector<uint8_t> octets_;
    size_t hash_position_ = 0;
    bool failed_ = false;
};

// Wraps a RAS message for a signalling connection (H.460.17).
packet q931_with_ras(packet ras, bool trace);

} // namespace tarv_os
