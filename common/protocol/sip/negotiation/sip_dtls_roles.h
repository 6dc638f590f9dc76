// Which side starts the DTLS handshake.
#pragma once

#include "common/protocol/sip/description/channels_descriptor.h"
#include "common/protocol/sip/transport/sip_protocol.h"

#include <array>

namespace tarv_os {

// The peer may leave its DTLS role open (RFC 5763). Then it keeps the role that it had, as long as
// both media addresses stay the same. After a change of address our side is the client, because
// H.323 phones are clients when they answer.
class sip_dtls_roles {
public:
    void agree(channels_descriptor& peer, const channels_descriptor& own);
    void keep(sdp::text_variants& of_peer);

private:
    std::array<sip_socket_addr, 2> places_;
    tls_role peer_role_ = tls_role::server;
};

} // namespace tarv_os
