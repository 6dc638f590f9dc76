#include "common/protocol/h323/h245/media_key.h"

#include "common/lib/asn1/per.h"
#include "common/lib/crypto/cipher_suite.h"

namespace tarv_os {

namespace h245 {
namespace {

struct ParamS : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    asn1_int ranInt{optional(), "ranInt"};
    asn1_octet_array iv8{optional(), "iv8", 8};
    asn1_extension_marker more{this};
};

struct V3KeySyncMaterial : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    asn1_word_string generalID{optional(), "generalID", 1, 128, 7};
    asn1_object_identifier algorithmOID{optional(), "algorithmOID"};
    ParamS paramS{this, "paramS"};
    asn1_octet_string encryptedSessionKey{optional(), "encryptedSessionKey"};
    asn1_octet_string encryptedSaltingKey{optional(), "encryptedSaltingKey"};
    asn1_octet_string clearSaltingKey{optional(), "clearSaltingKey"};
    ParamS paramSsalt{optional(), "paramSsalt"};
    asn1_object_identifier keyDerivationOID{optional(), "keyDerivationOID"};
    asn1_extension_marker more{this};
    asn1_octet_string genericKeyMaterial{this, "genericKeyMaterial"};
};

struct H235Key : asn1_choice {
    using asn1_choice::asn1_choice;
    asn1_unknown older_forms{this, 3};
    asn1_extension_marker more{this};
    V3KeySyncMaterial secureSharedSecret{this, "secureSharedSecret"};
};

struct Lifetime : asn1_choice {
    using asn1_choice::asn1_choice;
    asn1_int powerOfTwo{this, "powerOfTwo"};
    asn1_int specific{this, "specific"};
    asn1_extension_marker more{this};
};

struct Mki : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    asn1_int length{this, "length", 7};
    asn1_octet_string value{this, "value"};
    asn1_extension_marker more{this};
};

struct SrtpKeyParameters : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    asn1_octet_string masterKey{this, "masterKey"};
    asn1_octet_string masterSalt{this, "masterSalt"};
    Lifetime lifetime{optional(), "lifetime"};
    Mki mki{optional(), "mki"};
    asn1_extension_marker more{this};
};

const H235Key h235Key{asn1_root, "h235Key"};
const asn1_list<SrtpKeyParameters> srtpKeys{asn1_root, "srtpKeys", "srtpKeyParameters"};

byte_view material_of(const srtp_key& key) {
    return std::span(key.material).first(cipher_key_length(key.suite, key_part::key_and_salt));
}

srtp_key received_key(uint8_t suite, byte_view material) {
    srtp_key key{.tag = 1, .suite = suite};
    if (!cipher_key_length(suite, key_part::salt) || material.size() != material_of(key).size())
        return {};
    std::ranges::copy(material, key.material.begin());
    return key;
}

packet srtp_keys_encode(const srtp_key& key, bool trace) {
    auto context = asn1_context_per::for_message(0, trace);
    const byte_view material = material_of(key);
    const size_t key_length = cipher_key_length(key.suite, key_part::key);
    srtpKeys.put(context, 1);
    srtpKeys.item.put(context);
    srtpKeys.item.masterKey.put(context, material.first(key_length));
    srtpKeys.item.masterSalt.put(context, material.subspan(key_length));
    return context.encode(srtpKeys);
}

srtp_key srtp_keys_decode(const packet& encoded, uint8_t suite, bool trace) {
    auto context = asn1_context_per::for_message(encoded.length(), trace);
    if (context.decode(srtpKeys, encoded) < 0)
        return {};
    std::vector<uint8_t> material;
    byte_writer(material)
        .bytes(srtpKeys.item.masterKey.get(context))
        .bytes(srtpKeys.item.masterSalt.get(context));
    return received_key(suite, material);
}

octets under_secret(byte_view material, byte_view secret) {
    return secret.empty() ? octets(material) : octets(rc4(material, secret));
}

} // namespace
} // namespace h245

octets key_encode(const srtp_key& key, const des_block& protection, bool trace) {
    if (!cipher_key_length(key.suite, key_part::salt))
        return {};
    auto context = asn1_context_per::for_message(0, trace);
    const auto& sync = h245::h235Key.choose(context, h245::h235Key.secureSharedSecret);
    sync.algorithmOID.put(context, oid_make(1, 3, 6, 1, 4, 1, maker_enterprise_number));
    sync.paramS.put(context);
    sync.genericKeyMaterial.put(context, des_ecb_cts_crypt(h245::srtp_keys_encode(key, trace).str(),
                                                           protection, direction::encrypt));
    return octets(context.encode(h245::h235Key).str());
}

srtp_key key_decode(byte_view h235_key, uint8_t suite, const des_block& protection, bool trace) {
    const packet encoded(h235_key);
    auto context = asn1_context_per::for_message(encoded.length(), trace);
    if (context.decode(h245::h235Key, encoded) < 0)
        return {};
    const byte_view enciphered = h245::h235Key.secureSharedSecret.genericKeyMaterial.get(context);
    return h245::srtp_keys_decode(
        packet(des_ecb_cts_crypt(enciphered, protection, direction::decrypt)), suite, trace);
}

h245_sdes_key sdes_key_encode(const srtp_key& key, byte_view secret) {
    return {static_cast<uint8_t>(key.suite), h245::under_secret(h245::material_of(key), secret)};
}

srtp_key sdes_key_decode(const h245_sdes_key& element, byte_view secret) {
    return h245::received_key(element.suite, h245::under_secret(element.material, secret));
}

} // namespace tarv_os
