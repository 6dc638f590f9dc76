#include "common/protocol/h323/h225/security_types.h"

#include "common/os/kernel.h"

namespace tarv_os::h225 {

static oid h235_oid(int last_arc) {
    return oid_make(0, 0, 8, 235, 0, 2, last_arc);
}

oid hmac_sha1_96() {
    return h235_oid(6);
}

void Identifier::put(asn1_context& context, std::u16string_view id) const {
    if (!id.empty())
        asn1_word_string::put(context, id.substr(0, upper));
}

void CryptoTokens::put_token(asn1_context& context, const h235_credentials& credentials) const {
    if (credentials.key.empty())
        return;
    put(context, 1);
    const CryptoToken& nested = item.choose(context, item.nestedCryptoToken);
    const CryptoHashedToken& hashed = nested.choose(context, nested.cryptoHashedToken);
    hashed.tokenOID.put(context, h235_oid(1));

    const ClearToken& clear = hashed.hashedVals;
    clear.put(context);
    clear.tokenOID.put(context, h235_oid(5));
    clear.timestamp.put_int(context, static_cast<int32_t>(kernel::get_date()));
    // Some peers read larger numbers as -1, and take them for replays.
    constexpr uint32_t positive = 0x7fffffff;
    clear.random.put_int(context, static_cast<int32_t>(kernel::get_random() & positive));
    clear.generalID.put(context, credentials.receiver);
    clear.sendersID.put(context, credentials.sender);

    hashed.token.put(context);
    hashed.token.algorithmOID.put(context, hmac_sha1_96());
    hashed.token.paramS.put(context);
    hashed.token.hash.put(context, h235_hash{}.data(), 8 * sizeof(h235_hash));
}

int CryptoTokens::hash_position(const asn1_context& context) const {
    return item.nestedCryptoToken.cryptoHashedToken.token.hash.get_position(context);
}

h235_tokens CryptoTokens::get_tokens(asn1_context& context) const {
    h235_tokens tokens{.count = get_count(context)};
    get_all(context, [&](const CryptoH323Token& token) {
        const CryptoHashedToken& hashed = token.nestedCryptoToken.cryptoHashedToken;
        if (hashed.token.hash.get_count(context) != 8 * sizeof(h235_hash))
            return;
        if (tokens.hash_positions.empty()) {
            tokens.sender = hashed.hashedVals.sendersID.get(context);
            tokens.time = hashed.hashedVals.timestamp.get_int(context);
        }
        tokens.hash_positions.push_back(hashed.token.hash.get_position(context));
    });
    return tokens;
}

} // namespace tarv_os::h225
