// Where the peers of one domain register.
#pragma once

#include "common/lib/containers.h"
#include "common/lib/str.h"
#include "common/os/event.h"
#include "common/protocol/sip/provider/sip_debug.h"
#include "common/protocol/sip/sip_forward.h"

namespace tarv_os {

// Passes RAS events between registering endpoints and its user, who decides about them. Its
// provider owns it until it has been stopped; the list element is its place at its port.
class sip_registrar final : public serial, public list_element, public sip_debug {
public:
    MEM_CLASS(sip_registrar, "sip_registrar")

    sip_registrar(sip& provider, const text& local_domain);
    ~sip_registrar() override;

    void serial_event(serial* sender, event& e) override;
    void update(); // the provider's trace switches have changed
    bool accepts_domain(str::view domain) const;

    sip& provider;
    text local_domain;
    const uint16_t local_port;
};

} // namespace tarv_os
