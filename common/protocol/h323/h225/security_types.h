// The tokens of H.235 as H.225.0 carries them.
#pragma once

#include "common/protocol/h323/h225/common_types.h"
#include "common/protocol/h323/h225/h235_token.h"

namespace tarv_os::h225 {

// Identifier of a gatekeeper or an endpoint.
struct Identifier : asn1_word_string {
    Identifier(asn1_place place, const char* name) : asn1_word_string(place, name, 1, 128, 7) {}

    void put(asn1_context& context, std::u16string_view id) const; // cut to fit; skipped if empty
};

struct H235_Params : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    asn1_int ranInt{optional(), "ranInt"};
    asn1_octet_array iv8{optional(), "iv8", 8};
    asn1_extension_marker more{this};
};

struct HASHED : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    asn1_object_identifier algorithmOID{this, "algorithmOID"};
    H235_Params paramS{this, "paramS"};
    asn1_bitstring hash{this, "hash"};
};

struct CryptoEPPwdHash : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    AliasAddress alias{this, "alias"};
    asn1_int timestamp{this, "timestamp", 32};
    HASHED token{this, "token"};
};

struct H235NonStandardParameter : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    asn1_object_identifier nonStandardIdentifier{this, "nonStandardIdentifier"};
    asn1_octet_string data{this, "data"};
};

struct ClearToken : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    asn1_object_identifier tokenOID{this, "tokenOID"};
    asn1_int timestamp{optional(), "timestamp", 32};
    Identifier password{optional(), "password"};
    asn1_null dhkey{optional(), "dhkey"};
    asn1_octet_string challenge{optional(), "challenge", 8, 128, 7};
    asn1_int random{optional(), "random"};
    asn1_null certificate{optional(), "certificate"};
    Identifier generalID{optional(), "generalID"};
    H235NonStandardParameter nonStandard{optional(), "nonStandard"};
    asn1_extension_marker more{this};
    asn1_unknown eckasdhkey{this};
    Identifier sendersID{this, "sendersID"};
};

struct CryptoHashedToken : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    asn1_object_identifier tokenOID{this, "tokenOID"};
    ClearToken hashedVals{this, "hashedVals"};
    HASHED token{this, "token"};
};

struct CryptoToken : asn1_choice {
    using asn1_choice::asn1_choice;
    asn1_unknown encrypted_and_signed{this, 2};
    CryptoHashedToken cryptoHashedToken{this, "cryptoHashedToken"};
    asn1_unknown cryptoPwdEncr{this};
    asn1_extension_marker more{this};
};

struct CryptoH323Token : asn1_choice {
    using asn1_choice::asn1_choice;
    CryptoEPPwdHash cryptoEPPwdHash{this, "cryptoEPPwdHash"};
    asn1_unknown other_kinds{this, 6};
    CryptoToken nestedCryptoToken{this, "nestedCryptoToken"};
    asn1_extension_marker more{this};
};

struct CryptoTokens : asn1_list<CryptoH323Token> {
    explicit CryptoTokens(asn1_place place) : asn1_list(place, "cryptoTokens", "cryptoTokens") {}

    // Writes one hashed token, whose hash is zero until the message is signed. Writes nothing
    // without a key.
    void put_token(asn1_context& context, const h235_credentials& credentials) const;
    int hash_position(const asn1_context& context) const; // position in the message; -1 if absent
    h235_tokens get_tokens(asn1_context& context) const;
};

oid hmac_sha1_96(); // the hash algorithm of H.235 tokens

} // namespace tarv_os::h225
