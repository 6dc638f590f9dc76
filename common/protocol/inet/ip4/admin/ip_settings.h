// Applies the options of the IPv4 stack's own line, and the values from DHCP that override them.
#pragma once

#include "common/os/config.h"
#include "common/protocol/inet/core/ip_user.h"
#include "common/protocol/inet/ip4/address_queries.h"
#include "common/protocol/inet/ip4/admin/ip_config.h"
#include "common/protocol/inet/ip4/output.h"
#include "common/protocol/inet/ip4/ppp_factory.h"

namespace tarv_os {

class ip_settings final : public config_context {
public:
    ip_settings(serial& stack, ip_config& config, ip4_output& output, address_queries& queries,
                ip_layers& layers, ppp_factory* ppp)
        : config_context(&stack), stack_(stack), config_(config), output_(output),
          queries_(queries), layers_(layers), ppp_(ppp) {}

    void apply_options(arguments options);

private:
    void dyn_config_changed() override;
    ip4_output::tos_table tos_in_force() const;
    void configure_layers();

    serial& stack_;
    ip_config& config_;
    ip4_output& output_;
    address_queries& queries_;
    ip_layers& layers_;
    ppp_factory* ppp_; // null on a device without PPP

    config_text priority_tos_{this, "priority-tos", "", "config/@priority-tos"};
    config_unsigned rtp_base_{this, "rtp-base", 0, "config/@rtp-base"};
    config_unsigned rtp_range_{this, "rtp-range", 0, "config/@rtp-range"};
    config_unsigned udp_nat_base_{this, "udp-nat-base", 0, "config/@udp-nat-base"};
    config_unsigned udp_nat_range_{this, "udp-nat-range", 0, "config/@udp-nat-range"};
    config_text local_nets_{this, "local-nets", "", "config/@local-nets"};
    config_text private_nets_{this, "private-nets", "", "config/@private-nets"};
};

} // namespace tarv_os
