#include "common/media/stun.h"

#include "common/lib/bytes.h"
#include "common/lib/codec/crc32.h"
#include "common/lib/crypto/hmac.h"
#include "common/lib/format.h"
#include "common/os/kernel.h"

namespace tarv_os {

namespace {

constexpr uint16_t binding_request = 0x0001;
constexpr uint16_t binding_response = 0x0101;
constexpr uint16_t binding_error = 0x0111;

constexpr uint16_t attr_mapped_address = 0x0001;
constexpr uint16_t attr_username = 0x0006;
constexpr uint16_t attr_message_integrity = 0x0008;
constexpr uint16_t attr_error_code = 0x0009;
constexpr uint16_t attr_xor_mapped_address = 0x0020;
constexpr uint16_t attr_priority = 0x0024;
constexpr uint16_t attr_use_candidate = 0x0025;
constexpr uint16_t attr_fingerprint = 0x8028;
constexpr uint16_t attr_ice_controlled = 0x8029;
constexpr uint16_t attr_ice_controlling = 0x802a;
constexpr uint16_t attr_candidate_identifier = 0x8054;
constexpr uint16_t attr_implementation_version = 0x8070;

constexpr size_t header_size = 20;
constexpr size_t integrity_size = 4 + sha1::size; // attribute header and signature
constexpr size_t fingerprint_size = 4 + 4;

size_t padded(size_t length) {
    return rounded_up(length, 4);
}

// ---- Signatures and checksums

// A signature or checksum covers the message before its own attribute. For the calculation, the
// length in the header counts that attribute, too, but nothing after it.

std::vector<uint8_t> with_length(byte_view front, size_t attribute_size) {
    std::vector<uint8_t> message(front.begin(), front.end());
    const auto length = static_cast<uint16_t>(message.size() + attribute_size - header_size);
    std::ranges::copy(network_order(length), message.begin() + 2);
    return message;
}

uint32_t fingerprint_of(byte_view front) {
    return crc32(0, with_length(front, fingerprint_size)) ^ 0x5354554e;
}

std::array<uint8_t, 20> integrity_of(byte_view front, const text& password) {
    return hmac_sha1(with_length(front, integrity_size), password);
}

// The `microsoft` flavour pads the message to whole digest blocks, and the length in the header
// includes the fingerprint attribute.
std::array<uint8_t, 20> microsoft_integrity_of(byte_view front, const text& password) {
    std::vector<uint8_t> message = with_length(front, integrity_size + fingerprint_size);
    message.resize(rounded_up(message.size(), sha1::block_size));
    return hmac_sha1(message, password);
}

constexpr size_t longest_microsoft_front = 256; // peers of this flavour don't sign longer messages

// Encodes or decodes an address by XOR with the transaction id. Otherwise some NATs would translate
// the address inside the message.
void apply_cookie(std::span<uint8_t> address_value, const stun_transaction& transaction) {
    for (size_t i = 0; i < 2; ++i)
        address_value[2 + i] ^= transaction[i];
    for (size_t i = 4; i < address_value.size(); ++i)
        address_value[i] ^= transaction[i - 4];
}

// ---- Building

class stun_builder {
public:
    stun_builder(uint16_t type, const stun_transaction& transaction) {
        out().u16(type).u16(0).bytes(transaction);
    }

    void add(uint16_t type, byte_view value) {
        out().u16(type).u16(static_cast<uint16_t>(value.size())).bytes(value);
        message_.resize(padded(message_.size()));
    }
    void add_u32(uint16_t type, uint32_t value) { out().u16(type).u16(4).u32(value); }
    void add_u64(uint16_t type, uint64_t value) { out().u16(type).u16(8).u64(value); }

    void add_username(const text& first, const text& second, stun_flavour flavour) {
        std::string name = lib_string("%s:%s", first, second);
        if (flavour == stun_flavour::microsoft) // this flavour includes the padding in the length
            name.resize(padded(name.size()));
        add(attr_username, name);
    }

    void add_integrity(const text& password, stun_flavour flavour) {
        add(attr_message_integrity, flavour == stun_flavour::microsoft
                                        ? microsoft_integrity_of(message_, password)
                                        : integrity_of(message_, password));
    }

    packet finish_with_fingerprint() {
        add_u32(attr_fingerprint, fingerprint_of(message_));
        return finish();
    }
    packet finish() const { return packet(with_length(message_, 0)); }

private:
    byte_writer out() { return byte_writer(message_); }

    std::vector<uint8_t> message_;
};

} // namespace

stun_transaction stun_transaction_init() {
    stun_transaction made = kernel::create_guid();
    std::ranges::copy(stun_magic_cookie, made.begin());
    return made;
}

packet stun_binding_request(const stun_transaction& transaction) {
    return stun_builder(binding_request, transaction).finish_with_fingerprint();
}

packet stun_check_request(const stun_transaction& transaction, const stun_credentials& credentials,
                          const stun_check& check, stun_flavour flavour) {
    stun_builder message(binding_request, transaction);
    message.add_username(credentials.remote_fragment, credentials.local_fragment, flavour);
    message.add_u32(attr_priority, check.priority);
    if (check.use_candidate)
        message.add(attr_use_candidate, {});
    else
        message.add_u64(check.controlling ? attr_ice_controlling : attr_ice_controlled,
                        check.tie_breaker);
    if (check.candidate_identifier) {
        std::string identifier(check.candidate_identifier.view().substr(0, 3));
        identifier.resize(4);
        message.add(attr_candidate_identifier, identifier);
    }
    if (check.implementation_version)
        message.add_u32(attr_implementation_version, check.implementation_version);
    message.add_integrity(credentials.password, flavour);
    return message.finish_with_fingerprint();
}

packet stun_success_response(const stun_transaction& transaction, const stun_mapping& mapping,
                             const stun_credentials& credentials, stun_flavour flavour) {
    std::vector<uint8_t> address;
    byte_writer out(address);
    if (ip_addr_is_v4_mapped(mapping.address))
        out.u16(1).u16(mapping.port).bytes({mapping.address.v4_bytes(), 4});
    else
        out.u16(2).u16(mapping.port).bytes(mapping.address.bytes);
    apply_cookie(address, transaction);

    stun_builder message(binding_response, transaction);
    message.add(attr_xor_mapped_address, address);
    if (credentials.local_fragment && credentials.remote_fragment)
        message.add_username(credentials.local_fragment, credentials.remote_fragment, flavour);
    if (mapping.implementation_version)
        message.add_u32(attr_implementation_version, mapping.implementation_version);
    if (credentials.password)
        message.add_integrity(credentials.password, flavour);
    return message.finish_with_fingerprint();
}

const char* stun_error_name(uint16_t error) {
    switch (error) {
    case stun_bad_request:
        return "Bad Request";
    case stun_unauthorized:
        return "Unauthorized";
    case stun_role_conflict:
        return "Role Conflict";
    }
    return "";
}

packet stun_error_response(const stun_transaction& transaction, uint16_t error) {
    std::vector<uint8_t> value;
    byte_writer(value).u16(0).u16(error).bytes(stun_error_name(error));
    stun_builder message(binding_error, transaction);
    message.add(attr_error_code, value);
    return message.finish();
}

// ---- Reading

namespace {

// The first four octets of a message or an attribute. All zero if the message is truncated.
struct type_and_length {
    uint16_t type = 0;
    uint16_t length = 0; // length without the header

    explicit type_and_length(byte_view bytes) {
        byte_reader in(bytes);
        in.u16(type);
        in.u16(length);
    }
};

type_and_length head_of(const packet& message) {
    std::array<uint8_t, 4> bytes{};
    message.look_head(bytes.data(), bytes.size());
    return type_and_length(bytes);
}

// Iterates over the attributes of a message. Attributes after the signature are skipped, because
// they aren't authenticated; only the fingerprint is read there.
class stun_reader {
public:
    explicit stun_reader(const packet& message) : bytes_(message.str()), left_(bytes_) {
        uint16_t length = 0;
        complete_ = left_.u16(type_) && left_.u16(length) && left_.copy(transaction_) &&
                    left_.left().size() == length;
    }

    // Returns true if the message has that type and isn't truncated so far.
    bool is(uint16_t type) const { return complete_ && type_ == type; }
    const stun_transaction& transaction() const { return transaction_; }

    bool next() {
        while (read_attribute()) {
            if (is_signed_ && attribute_ != attr_fingerprint)
                continue;
            is_signed_ = is_signed_ || attribute_ == attr_message_integrity;
            return true;
        }
        return false;
    }
    bool is_signed() const { return is_signed_; }

    uint16_t attribute() const { return attribute_; }
    byte_view value() const { return value_; }
    bool number(uint32_t& out) const { return value_.size() == 4 && byte_reader(value_).u32(out); }
    bool number(uint64_t& out) const { return value_.size() == 8 && byte_reader(value_).u64(out); }

    // These functions check the value of the current attribute, which must be a signature or a
    // fingerprint.
    bool integrity_holds(const text& password, stun_flavour flavour) const {
        return same_secret(value_, integrity_of(front_, password)) ||
               (flavour == stun_flavour::microsoft && front_.size() <= longest_microsoft_front &&
                same_secret(value_, microsoft_integrity_of(front_, password)));
    }
    bool fingerprint_holds() const {
        uint32_t sum = 0;
        return number(sum) && sum == fingerprint_of(front_);
    }

private:
    bool read_attribute() {
        front_ = {bytes_.data(), bytes_.size() - left_.left().size()};
        if (left_.left().empty())
            return false;
        uint16_t length = 0;
        complete_ = left_.u16(attribute_) && left_.u16(length) && left_.bytes(length, value_) &&
                    left_.skip(padded(length) - length);
        return complete_;
    }

    const std::string bytes_;
    byte_reader left_;
    bool complete_ = false;
    uint16_t type_ = 0;
    stun_transaction transaction_{};

    byte_view front_; // the message before the current attribute
    uint16_t attribute_ = 0;
    byte_view value_;
    bool is_signed_ = false;
};

bool names_user(std::string_view name, const stun_credentials& user, stun_flavour flavour) {
    const std::string expected = lib_string("%s:%s", user.local_fragment, user.remote_fragment);
    return name == expected || (flavour == stun_flavour::microsoft && up_to_zero(name) == expected);
}

// Reads and checks a request. Returns the error code for the response, or 0.
uint16_t read_check(stun_reader& message, const stun_credentials& credentials, stun_flavour flavour,
                    stun_check& check) {
    bool user_known = false;
    while (message.next()) {
        switch (message.attribute()) {
        case attr_username:
            if (!names_user(message.value().characters(), credentials, flavour))
                return stun_unauthorized;
            user_known = true;
            break;
        case attr_priority:
            message.number(check.priority);
            break;
        case attr_use_candidate:
            check.use_candidate = true;
            break;
        case attr_ice_controlling:
        case attr_ice_controlled:
            if (message.number(check.tie_breaker))
                check.controlling = message.attribute() == attr_ice_controlling;
            break;
        case attr_candidate_identifier:
            check.candidate_identifier = up_to_zero(message.value().characters());
            break;
        case attr_implementation_version:
            message.number(check.implementation_version);
            break;
        case attr_message_integrity:
            if (!message.integrity_holds(credentials.password, flavour))
                return stun_unauthorized;
            break;
        case attr_fingerprint:
            if (!message.fingerprint_holds())
                return stun_bad_request;
            return user_known && message.is_signed() ? 0 : stun_bad_request;
        }
    }
    return user_known && message.is_signed() && message.is(binding_request) ? 0 : stun_bad_request;
}

void read_address(byte_view hidden, const stun_transaction& cookie, stun_mapping& mapping) {
    std::vector<uint8_t> value(hidden.begin(), hidden.end());
    const bool v4 = value.size() == 8 && value[1] == 1;
    if (!v4 && !(value.size() == 20 && value[1] == 2))
        return;
    apply_cookie(value, cookie);
    byte_reader in(value);
    in.skip(2);
    in.u16(mapping.port);
    if (v4)
        mapping.address = ip_addr::v4(in.left().data());
    else
        in.copy(mapping.address.bytes);
}

std::optional<stun_mapping> if_complete(const stun_mapping& mapping) {
    if (ip_addr_is_unspecified(mapping.address) || !mapping.port)
        return {};
    return mapping;
}

} // namespace

bool stun_is_message(const packet& datagram) {
    const type_and_length head = head_of(datagram);
    if (head.type != binding_request && head.type != binding_response && head.type != binding_error)
        return false;
    const int length = static_cast<int>(header_size) + head.length;
    if (datagram.length() != length)
        return false;
    if (length < static_cast<int>(header_size + fingerprint_size))
        return true;
    // If the last attribute is a FINGERPRINT, it must have the length of a CRC-32.
    std::array<uint8_t, fingerprint_size> last{};
    datagram.look_tail(last.data(), last.size());
    const type_and_length attribute(last);
    return attribute.type != attr_fingerprint || attribute.length == 4;
}

bool stun_is_request(const packet& message) {
    return head_of(message).type == binding_request;
}

const char* stun_message_kind_name(const packet& message) {
    switch (head_of(message).type) {
    case binding_request:
        return "Request";
    case binding_response:
        return "Response";
    case binding_error:
        return "Error";
    }
    return "Unknown";
}

stun_request stun_parse_request(const packet& message, const stun_credentials& credentials,
                                stun_flavour flavour) {
    stun_reader in(message);
    if (!in.is(binding_request))
        return {.error = stun_bad_request};
    stun_request read{.transaction = in.transaction()};
    read.error = read_check(in, credentials, flavour, read.check);
    if (read.error)
        read.check = {};
    return read;
}

std::optional<stun_mapping> stun_parse_success(const packet& message,
                                               const stun_transaction& transaction,
                                               const text& password, stun_flavour flavour) {
    stun_reader in(message);
    if (!in.is(binding_response) || in.transaction() != transaction)
        return {};
    stun_mapping mapping;
    while (in.next()) {
        switch (in.attribute()) {
        case attr_mapped_address:
            read_address(in.value(), {}, mapping);
            break;
        case attr_xor_mapped_address:
            read_address(in.value(), transaction, mapping);
            break;
        case attr_implementation_version:
            in.number(mapping.implementation_version);
            break;
        case attr_message_integrity:
            if (password && !in.integrity_holds(password, flavour))
                return {};
            break;
        case attr_fingerprint:
            return in.fingerprint_holds() ? if_complete(mapping) : std::nullopt;
        }
    }
    if (password || !in.is(binding_response)) // only plain STUN responses may lack a fingerprint
        return {};
    return if_complete(mapping);
}

std::optional<uint16_t> stun_parse_error(const packet& message,
                                         const stun_transaction& transaction) {
    stun_reader in(message);
    if (!in.is(binding_error) || in.transaction() != transaction)
        return {};
    while (in.next()) {
        byte_reader value(in.value());
        uint16_t error = 0;
        if (in.attribute() == attr_error_code && value.skip(2) && value.u16(error))
            return error;
    }
    return {};
}

} // namespace tarv_os
