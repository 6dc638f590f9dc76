// Encoding of SRTP keys for the peer. A key that can't be read is returned as all zeros: no key.
#pragma once

#include "common/lib/crypto/cipher.h"
#include "common/protocol/h323/h245/h245_message.h"
#include "common/voip/media/srtp_key.h"

namespace tarv_os {

// With H.235 media security: the h235Key of a channel (H.235.8). Empty if there is no key.
octets key_encode(const srtp_key& key, const des_block& protection, bool trace = false);
srtp_key key_decode(byte_view h235_key, uint8_t suite, const des_block& protection,
                    bool trace = false);

// Without H.235 media security: an element of fast start, encrypted if the call has a secret.
h245_sdes_key sdes_key_encode(const srtp_key& key, byte_view secret);
srtp_key sdes_key_decode(const h245_sdes_key& element, byte_view secret);

} // namespace tarv_os
