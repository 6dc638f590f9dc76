// Parameters of the response builders. If a text is empty, or a number is 0, its header is omitted.
#pragma once

#include "common/protocol/sip/message/sip_body.h"

namespace tarv_os {

// The Digest challenge of a 401 or 407.
struct sip_own_challenge {
    text realm, nonce;
    bool stale = false; // the nonce is outdated, but the password may be right
};

struct sip_response {
    text contact;
    std::optional<uint32_t> expires;
    text etag;
    SIP_Body body;
};

struct sip_reject {
    unsigned cause = 0; // Q.850 cause
    sip_own_challenge challenge;
};

struct sip_register_response {
    text contact; // value of the Contact header; if empty, a 200 has no Expires and no aliases
    uint32_t expires = 0; // the header is sent even if this is 0, but then without aliases
    packet aliases;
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
    uint32_t rseq = 0; // sends the response reliably, with this number (RFC 3262)
    text sdp;
};

struct sip_invite_reject {
    unsigned cause = 0; // Q.850 cause
    octets user_user;
    text phrase; // replaces the standard reason phrase
    sip_own_challenge challenge;
};

} // namespace tarv_os
