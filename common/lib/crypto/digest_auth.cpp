#include "common/lib/crypto/digest_auth.h"

#include "common/lib/crypto/digest.h"
#include "common/lib/crypto/md5.h"
#include "common/lib/format.h"

namespace tarv_os {

static std::string md5_text(std::initializer_list<std::string_view> parts) {
    md5 digest;
    std::string_view separator;
    for (std::string_view part : parts) {
        digest.update(separator);
        digest.update(part);
        separator = ":";
    }
    return lib_string("%H", std::span<const uint8_t>(digest.finish()));
}

std::string digest_response(const digest_credentials& c) {
    std::string account = md5_text({c.user, c.realm, c.password});
    if (c.session)
        account = md5_text({account, c.nonce, c.cnonce});
    const std::string request = md5_text({c.method, c.uri});
    if (c.qop.empty())
        return md5_text({account, c.nonce, request});
    return md5_text({account, c.nonce, c.nc, c.cnonce, c.qop, request});
}

} // namespace tarv_os
