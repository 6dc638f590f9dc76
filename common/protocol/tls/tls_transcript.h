// The running digests of all handshake messages.
#pragma once

#include "common/lib/crypto/md5.h"
#include "common/lib/crypto/sha.h"
#include "common/protocol/tls/tls_secrets.h"

namespace tarv_os {

class tls_transcript {
public:
    void restart();
    void add(const packet& message);
    tls_handshake_hash hash() const; // digests of all messages so far

private:
    md5 md5_;
    sha1 sha1_;
};

} // namespace tarv_os
