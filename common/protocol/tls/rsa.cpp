#include "common/protocol/tls/rsa.h"

#include "common/lib/asn1/ber.h"
#include "common/lib/crypto/hmac.h"
#include "common/lib/crypto/random.h"

#include <algorithm>
#include <mbedtls/bignum.h>
#include <optional>

namespace tarv_os {

// ---- Numbers

namespace {

// A number whose memory is wiped when it is destroyed.
class big_number {
public:
    big_number() { mbedtls_mpi_init(&value_); }
    big_number(const big_number&) = delete;
    ~big_number() { mbedtls_mpi_free(&value_); }

    bool read(byte_view bytes) {
        return mbedtls_mpi_read_binary(&value_, bytes.data(), bytes.size()) == 0;
    }
    bool write(std::span<uint8_t> to) const { // false if it doesn't fit
        return mbedtls_mpi_write_binary(&value_, to.data(), to.size()) == 0;
    }
    int bits() const { return static_cast<int>(mbedtls_mpi_bitlen(&value_)); }
    // Returns the contents of a positive INTEGER.
    std::vector<uint8_t> octets() const {
        std::vector<uint8_t> made(bits() / 8 + 1);
        write(made);
        return made;
    }

    mbedtls_mpi* operator&() { return &value_; }
    const mbedtls_mpi* operator&() const { return &value_; }

private:
    mbedtls_mpi value_;
};

bool power(big_number& result, const big_number& base, const big_number& exponent,
           const big_number& modulus) { // fails for a modulus that is even or zero
    return mbedtls_mpi_exp_mod(&result, &base, &exponent, &modulus, nullptr) == 0;
}

// ---- DER (RFC 8017, appendix A.1)

constexpr uint16_t integer_tag = 2;

struct rsa_public_key_asn1 : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    asn1_raw modulus{tagged(integer_tag), "modulus"};
    asn1_raw public_exponent{tagged(integer_tag), "publicExponent"};
};
const rsa_public_key_asn1 public_key_asn1{asn1_root, "RSAPublicKey"};

struct rsa_private_key_asn1 : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    asn1_int version{this, "version"};
    asn1_raw modulus{tagged(integer_tag), "modulus"};
    asn1_raw public_exponent{tagged(integer_tag), "publicExponent"};
    asn1_raw private_exponent{tagged(integer_tag), "privateExponent"};
    asn1_raw prime1{tagged(integer_tag), "prime1"};
    asn1_raw prime2{tagged(integer_tag), "prime2"};
    asn1_raw exponent1{tagged(integer_tag), "exponent1"};
    asn1_raw exponent2{tagged(integer_tag), "exponent2"};
    asn1_raw coefficient{tagged(integer_tag), "coefficient"};
};
const rsa_private_key_asn1 private_key_asn1{asn1_root, "RSAPrivateKey"};

constexpr size_t max_der = 8192;
constexpr int max_values = 16;
constexpr int max_octets = max_der + 16 * max_values;

bool decode(byte_view der, const asn1& type, asn1_context_ber& into) {
    if (der.size() > max_der)
        return false;
    const packet encoded(der);
    packet_asn1_in in(encoded);
    into.read(type, in);
    return !in.failed();
}

} // namespace

// ---- Keys

struct rsa_public_key::numbers {
    MEM_CLASS(numbers, "rsa_public_key")

    packet der;
    big_number modulus;
    big_number exponent;

    size_t length() const { return (modulus.bits() + 7) / 8; }
    bool raise(std::span<uint8_t> block) const; // raises the block to the exponent, in place
};

struct rsa_private_key::numbers {
    MEM_CLASS(numbers, "rsa_private_key")

    packet der;
    big_number modulus;
    big_number public_exponent;
    big_number prime1;
    big_number prime2;
    big_number exponent1;
    big_number exponent2;
    big_number coefficient;

    size_t length() const { return (modulus.bits() + 7) / 8; }
    // Raises the block to the private exponent, in place.
    bool raise(std::span<uint8_t> block) const;
};

rsa_public_key rsa_public_key::decode(byte_view der) {
    const rsa_public_key_asn1& type = public_key_asn1;
    asn1_context_ber values(max_values, max_octets);
    auto made = std::make_unique<numbers>();
    rsa_public_key key;
    if (tarv_os::decode(der, type, values) && made->modulus.read(type.modulus.get(values)) &&
        made->exponent.read(type.public_exponent.get(values))) {
        made->der = packet(der);
        key.numbers_ = std::move(made);
    }
    return key;
}

rsa_private_key rsa_private_key::decode(byte_view der) {
    const rsa_private_key_asn1& type = private_key_asn1;
    asn1_context_ber values(max_values, max_octets);
    auto made = std::make_unique<numbers>();
    rsa_private_key key;
    if (tarv_os::decode(der, type, values) && type.version.get_int(values) == 0 &&
        made->modulus.read(type.modulus.get(values)) &&
        made->public_exponent.read(type.public_exponent.get(values)) &&
        made->prime1.read(type.prime1.get(values)) && made->prime2.read(type.prime2.get(values)) &&
        made->exponent1.read(type.exponent1.get(values)) &&
        made->exponent2.read(type.exponent2.get(values)) &&
        made->coefficient.read(type.coefficient.get(values))) {
        made->der = packet(der);
        key.numbers_ = std::move(made);
    }
    return key;
}

rsa_public_key rsa_private_key::public_key() const {
    rsa_public_key key;
    if (!numbers_)
        return key;
    const std::vector<uint8_t> modulus = numbers_->modulus.octets();
    const std::vector<uint8_t> exponent = numbers_->public_exponent.octets();
    asn1_context_ber values(max_values, max_octets);
    public_key_asn1.put(values);
    public_key_asn1.modulus.put(values, modulus);
    public_key_asn1.public_exponent.put(values, exponent);
    packet der;
    packet_asn1_out out(der);
    values.write(public_key_asn1, out);
    return rsa_public_key::decode(der.str());
}

const packet& rsa_public_key::der() const {
    return numbers_->der;
}

int rsa_public_key::modulus_length() const {
    return static_cast<int>(numbers_->length());
}

const packet& rsa_private_key::der() const {
    return numbers_->der;
}

// ---- Arithmetic

bool rsa_public_key::numbers::raise(std::span<uint8_t> block) const {
    // The longest exponent of FIPS 186-4. With a longer one, a peer's key could keep the processor
    // busy.
    constexpr int max_exponent_bits = 256;
    big_number base, result;
    return exponent.bits() <= max_exponent_bits && base.read(block) &&
           power(result, base, exponent, modulus) && result.write(block);
}

// Uses the Chinese remainder theorem (RFC 8017, section 5.1.2).
bool rsa_private_key::numbers::raise(std::span<uint8_t> block) const {
    big_number base, m1, m2, h;
    return base.read(block) && power(m1, base, exponent1, prime1) &&
           power(m2, base, exponent2, prime2) && mbedtls_mpi_sub_mpi(&h, &m1, &m2) == 0 &&
           mbedtls_mpi_mul_mpi(&h, &h, &coefficient) == 0 &&
           mbedtls_mpi_mod_mpi(&h, &h, &prime1) == 0 && mbedtls_mpi_mul_mpi(&h, &h, &prime2) == 0 &&
           mbedtls_mpi_add_mpi(&h, &h, &m2) == 0 && h.write(block);
}

// ---- Blocks: 0, their type, the padding, 0 and the data (RFC 2313, section 8.1)

namespace {

enum block_type : uint8_t { zero_block = 0, signed_block = 1, encrypted_block = 2 };

constexpr size_t least_padding = 8;
constexpr size_t around_data = least_padding + 3;

// Splits the message into padded blocks, and raises each with the key. Null if that is impossible.
template <class Numbers>
packet raise_message(const packet& message, const Numbers* key, block_type type) {
    if (!key || key->length() <= around_data)
        return {};
    std::vector<uint8_t> block(key->length());
    packet out;
    packet_cursor at;
    for (int left = message.length(); left > 0;) {
        const int size = std::min(left, static_cast<int>(block.size() - around_data));
        const std::span padding = std::span(block).subspan(2, block.size() - size - 3);
        block[0] = 0;
        block[1] = type;
        if (type == encrypted_block)
            random_bytes(padding, zero_bytes::excluded);
        else
            std::ranges::fill(padding, 0xff);
        block[2 + padding.size()] = 0;
        left -= message.read(at, &block[3 + padding.size()], size);
        if (!key->raise(block))
            return {};
        out.put_tail(block);
    }
    return out;
}

// The data of a block. None if the block is malformed.
std::optional<std::span<const uint8_t>> pkcs1_unpad(std::span<const uint8_t> block) {
    if (block.size() <= around_data || block[0])
        return {};
    const std::span padded = block.subspan(2);
    auto separator = padded.end();
    if (block[1] == signed_block)
        separator = std::ranges::find_if(padded, [](uint8_t byte) { return byte != 0xff; });
    else if (block[1] == encrypted_block)
        separator = std::ranges::find(padded, 0);
    else if (block[1] == zero_block && !padded[0]) // the last zero ends the padding
        separator = std::ranges::find_if(padded, [](uint8_t byte) { return byte; }) - 1;
    const size_t padding = separator - padded.begin();
    if (padding < least_padding || separator == padded.end() || *separator)
        return {};
    return padded.subspan(padding + 1);
}

} // namespace

// ---- Operations

packet rsa_encrypt_packet(const packet& message, const rsa_public_key& key) {
    return raise_message(message, key.numbers_.get(), encrypted_block);
}

packet rsa_sign(const packet& message, const rsa_private_key& key) {
    return raise_message(message, key.numbers_.get(), signed_block);
}

int rsa_raised_length(int message_length, const rsa_public_key& key) {
    const int size = key ? key.modulus_length() : 0;
    const int room = size - static_cast<int>(around_data);
    return room > 0 ? (message_length + room - 1) / room * size : 0;
}

packet rsa_decrypt_packet(const packet& ciphertext, const rsa_private_key& key) {
    if (!key || key.numbers_->length() <= around_data)
        return {};
    std::vector<uint8_t> block(key.numbers_->length());
    const int size = static_cast<int>(block.size());
    packet out;
    packet_cursor at;
    for (int left = ciphertext.length(); left >= size; left -= size) {
        ciphertext.read(at, block.data(), size);
        const bool raised = key.numbers_->raise(block);
        const auto data = raised ? pkcs1_unpad(block) : std::nullopt;
        out.put_tail(data && block[1] == encrypted_block ? *data : std::span<const uint8_t>(block));
    }
    return out.empty() ? packet() : out;
}

bool rsa_verify(const packet& message, const packet& signature, const rsa_public_key& key) {
    if (!key)
        return false;
    // A longer signature would only keep the processor busy, for up to half a minute if the peer
    // has chosen its key for that.
    if (signature.empty() || signature.length() != rsa_raised_length(message.length(), key))
        return false;
    const int size = key.modulus_length();
    std::vector<uint8_t> block(size);
    std::string signed_message;
    packet_cursor at;
    while (signature.read(at, block.data(), size)) {
        const bool raised = key.numbers_->raise(block);
        // Accepts only the padding of signatures. With other padding, an attacker could forge a
        // block that is the cube of a number.
        const auto data = raised && block[1] == signed_block ? pkcs1_unpad(block) : std::nullopt;
        if (!data)
            return false;
        signed_message.append(data->begin(), data->end());
    }
    return same_secret(signed_message, message.str());
}

} // namespace tarv_os
