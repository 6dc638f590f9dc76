// The protection of media packets (SRTP and SRTCP, RFC 3711).
#pragma once

#include "common/lib/packet.h"
#include "common/voip/media/srtp_key.h"

#include <memory>

namespace tarv_os {

// Protects one direction of a media channel. The functions change the packet in place. If the
// packet is forged or truncated, they empty it and return false.
class srtp_session {
public:
    virtual ~srtp_session() = default;

    virtual bool protect_rtp(packet& p) = 0;
    virtual bool unprotect_rtp(packet& p) = 0;
    virtual bool protect_rtcp(packet& p) = 0;
    virtual bool unprotect_rtcp(packet& p) = 0;

    // After a new negotiation, the peer may continue its packet numbers or restart them.
    virtual void expect_new_sequence() {}
};

// Without a suite for RTCP, the session leaves all packets unchanged.
std::unique_ptr<srtp_session> srtp_session_create(const srtp_key& rtp, const srtp_key& rtcp);

// Creates all sessions on a platform with SRTP hardware; null on others.
using srtp_engine = std::unique_ptr<srtp_session>(const srtp_key& rtp, const srtp_key& rtcp);
extern srtp_engine* srtp_hardware;

} // namespace tarv_os
