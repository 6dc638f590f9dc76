// Parameters of the response builders. Empty texts, and numbers of 0, omit their header.
#pragma once

#include "common/protocol/sip/message/sip_body.h"

namespace tarv_os {

// The Digest challenge of a 401 or 407.
struct sip_own_challenge {
    text realm, nonce;
    bool stale = false; // the password may be right, but the nonce is not
};

struct sip_response {
    text contact;
    std::optional<uint32_t> expires;
    text etag;
    SIP_Body body;
};

struct sip_reject {
    unsigned cause = 0; // Q.850
    sip_own_challenge challenge;
};

struct sip_register_response {
    text contact;         // the whole header value; without it, a 200 omits the next two as well
    uint32_t expires = 0; // 0 is sent too, but then no aliases
    packet aliases;       // an alias list
    sip_own_challenge challenge;
    text warning;
};

enum class sip_moved : uint8_t { temporarily, permanently };

struct sip_update_response {
    text contact;
    uint32_t session_expires = 0;
    text call_type;
    text sdp;
};

struct sip_provisional_response {
    text contact;
    text identity;
    text alert_info;
    sip_sig_option sig_option = sip_sig_option::overlap_dialing;
    uint32_t rseq = 0; // makes it a reliable one (RFC 3262)
    text sdp;
};

struct sip_invite_reject {
    unsigned cause = 0; // Q.850
    octets user_user;
    text phrase; // in place of the code's own
    sip_own_challenge challenge;
};

} // namespace tarv_os
