#include "common/protocol/sip/negotiation/sip_dtls_roles.h"

#include <utility>

namespace tarv_os {

void sip_dtls_roles::agree(channels_descriptor& peer, const channels_descriptor& own) {
    const auto place = [](const channels_descriptor& side) {
        const coder_entry first = side.empty() ? coder_entry{} : side.record.coders.front();
        return sip_socket_addr{first.addr, first.port};
    };
    const std::array places{place(peer), place(own)};
    const bool on_hold = ip_addr_is_any(places[0].addr) || ip_addr_is_any(places[1].addr);
    if (!on_hold && std::exchange(places_, places) != places)
        peer_role_ = tls_role::server;
    keep(peer.variants);
}

void sip_dtls_roles::keep(sdp::text_variants& of_peer) {
    if (of_peer.peer_role == tls_role::none)
        of_peer.peer_role = peer_role_;
    peer_role_ = of_peer.peer_role;
}

} // namespace tarv_os
