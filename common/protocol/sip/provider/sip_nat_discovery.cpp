#include "common/protocol/sip/provider/sip_nat_discovery.h"

#include "common/protocol/sip/provider/sip_provider.h"

namespace tarv_os {

sip_nat_discovery::sip_nat_discovery(sip_provider& provider)
    : provider_(provider),
      client_(std::make_unique<stun_client>(
          &provider, "STUN_CLIENT", provider.trace,
          provider.ip4_provider ? &provider.ip4_provider->get_ip_provider() : nullptr)) {}

void sip_nat_discovery::start(const sip_socket_addr& stun_server, const sip_socket_addr& reserve) {
    if (type_ > stun_nat_type::blocked)
        return;
    if (asked_) {
        // A silent server is asked again and again. This one may be its correction.
        if (stun_server != *asked_)
            reserve_ = stun_server;
        return;
    }
    provider_.trace("SIP: Starting NAT discovery with STUN server %#a:%u ...", stun_server.addr,
                    stun_server.port);
    asked_ = stun_server;
    reserve_ = reserve;
    provider_.send(*client_,
                   stun_event_discovery{.addr = stun_server.addr, .port = stun_server.port});
}

void sip_nat_discovery::on_result(const stun_event_discovery_result& found) {
    constexpr uint32_t discovery_failed = 0x70001;
    asked_.reset();
    type_ = found.nat_type;
    debug::printf("SIP: NAT type discovered: %s", stun_nat_type_name(type_));
    if (type_ != stun_nat_type::blocked) {
        if (std::exchange(alarm_, false))
            provider_.clear_alarm(provider_, discovery_failed);
        return;
    }

    if (!std::exchange(alarm_, true))
        provider_.raise_alarm(provider_, discovery_failed, "NAT discovery failed",
                              lib_string("<stun addr='%a' port='%u'/>", found.addr, found.port));
    const sip_socket_addr tried{found.addr, found.port}, reserve = reserve_;
    if (ip_addr_is_any(reserve.addr))
        start(tried);
    else
        start(reserve, tried);
}

} // namespace tarv_os
