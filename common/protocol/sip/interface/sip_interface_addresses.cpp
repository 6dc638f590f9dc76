#include "common/protocol/sip/interface/sip_interface_addresses.h"

#include "common/protocol/sip/interface/sip_reg.h"
#include "common/protocol/sip/interface/sip_signaling.h"
#include "common/protocol/sip/provider/sip_provider.h"

namespace tarv_os {

const ip_addr& sip_interface_addresses::find_local(const ip_addr& towards) {
    if (ip_addr_is_any(local_))
        local_ = sig_app_.provider.get_local_addr(towards).addr;
    return local_;
}

uint16_t sip_interface_addresses::local_port() const {
    const sip_reg* active = sig_app_.registrations.active();
    if (active && active->identity.local.port)
        return active->identity.local.port;
    const uint16_t configured = sig_app_.config.listen_port;
    return configured || !sig_app_.port() ? configured : sig_app_.port()->local_port();
}

std::string sip_interface_addresses::contact() {
    const sip_provider& provider = sig_app_.provider;
    if (!sig_app_.config.registers())
        return lib_string("sip:%#a:%u;transport=%s", local(), sig_app_.config.listen_port,
                          provider.transport_name());
    const sip_reg* active = sig_app_.registrations.active();
    if (!active)
        return {};
    const bool by_gruu = provider.settings.microsoft_stuff && !active->identity.gruu.empty();
    return (by_gruu ? active->identity.gruu : active->identity.contact).c_str();
}

} // namespace tarv_os
