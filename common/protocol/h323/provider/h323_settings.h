// Configuration of one H.323 signaling by the call layer.
#pragma once

#include "common/lib/crypto/cipher.h"
#include "common/protocol/h323/h225/user_user.h"
#include "common/protocol/h323/h225/vendor_block.h"
#include "common/voip/signaling.h"
#include "common/voip/voip_options.h"

namespace tarv_os {

struct h323_settings {
    explicit h323_settings(const signaling_config& config);
    bool same_interface(const h323_settings& other) const;
    void tune(const signaling_tuning& how);

    bool has(uint64_t option) const { return options & option; }
    bool registers() const {
        return type == voip_type::reg_endpoint || type == voip_type::reg_gateway;
    }
    bool uses_shared_port() const {
        return type == voip_type::gateway || type == voip_type::registrar;
    }
    bool keeps_connections() const { return policy != connection_policy::close; }
    bool uses_tls() const { return features & ras_feature::tls; }
    generic_layout layout() const {
        return fix ? generic_layout::published : generic_layout::older;
    }
    std::optional<des_block> h235_key() const;
    endpoint_description describe_endpoint() const; // asks the kernel and the variables

    uint32_t type;
    uint64_t options;
    ip_addr address; // address of the peer, of the peers' network, or of the gatekeeper
    ip_addr mask;
    ip_addr alt_address;
    uint16_t local_port;
    uint16_t peer_port = 0; // port for call signalling, or for RAS with the gatekeeper; 0: default
    std::optional<ip_addr> public_address;
    text peer_name; // name required in the peer's certificate

    ucs2_text gatekeeper_id;
    packet aliases; // a number after '!' is a prefix that this gateway serves
    bounded_octets<32> key;
    uint32_t features = ras_feature::keep_connection;
    uint16_t registration_delay = 0; // number of request periods before the first request
    text product;                    // product name; none: the name of this device

    // The following three values are also learned from the gatekeeper.
    bool same_vendor; // the peer is a device of the same vendor
    connection_policy policy;
    uint32_t fix = 1;

    uint8_t terminal_type;
    bool round_trip_delay = false;
    text stun_server;
    des_block media_key{};
};

} // namespace tarv_os
