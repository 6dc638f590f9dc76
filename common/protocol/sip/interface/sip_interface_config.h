// The configuration that the call layer gives to an interface.
#pragma once

#include "common/lib/str.h"
#include "common/protocol/sip/interface/sip_auth.h"
#include "common/protocol/sip/provider/sip_settings.h"
#include "common/voip/signaling.h"

namespace tarv_os {

// Federation is only possible for a gateway over TLS.
bool sip_asks_for_federation(const sip_provider& provider, const signaling_config& config);

struct sip_interface_config {
    sip_interface_config(const sip_provider& provider, const signaling_config& given);
    // Sets the names for a registration. A name that isn't configured is derived from the device.
    void find_names(const sip_settings& settings);

    bool has(sip_option option) const { return options & option_bits(option); }
    bool registers() const {
        return voip_type == sip_voip_type::reg_endpoint || voip_type == sip_voip_type::reg_gateway;
    }

    sip_voip_type voip_type;
    uint64_t options;
    bool federation;
    uint16_t listen_port;
    text domain;
    text local_domain = "";
    packet aliases;
    std::string user;        // user part of the address of record
    std::string endpoint_id; // empty if there is none
    text authorization_name; // user name for credentials, as configured
    sip_account account;
    text user_agent; // null: the product id of the module's options
    uint32_t reg_ttl = sip_default_reg_ttl;
    text server_certificate;

    ip_addr addr, mask; // address of the server, or address and mask for the peers of a gateway
    ip_addr alt_addr;   // used when a call to the first address isn't answered
};

// True if an existing interface has the wanted configuration. The options may differ.
bool sip_interface_fits(const sip_signaling& existing, const signaling_config& wanted);

} // namespace tarv_os
