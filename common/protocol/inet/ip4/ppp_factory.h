// Creates point-to-point links, on devices that support them.
#pragma once

#include "common/lib/command_line.h"
#include "common/protocol/inet/ip4/netif.h"

namespace tarv_os {

struct pppif_config;

class ppp_link : public netif {
public:
    using netif::netif; // the link may have any type but that of a LAN

    virtual void enable() {}
    virtual void disable() {}
    virtual void dial() {}
    virtual void drop() {}
};

class ppp_factory {
public:
    virtual ~ppp_factory() = default;

    // Returns null on failure. `config` is valid for the lifetime of the stack. A new configuration
    // line for the link changes its values.
    virtual std::unique_ptr<ppp_link> create(int index, const char* name, net_prot& stack,
                                             const pppif_config& config) = 0;
    virtual void configure(arguments stack_options) = 0;
};

// Null on a device without PPP. `helper` is the instance that the stack's start line names for PPP.
using ppp_factory_function = std::unique_ptr<ppp_factory> (*)(serial& stack, serial* helper);
inline constinit ppp_factory_function ppp_factory_create = nullptr;

} // namespace tarv_os
