// Options and types by which the call layer tells a stack what signaling, call or channel it needs.
#pragma once

#include <cstdint>

namespace tarv_os {

// Values of signaling_config::voip_type.
namespace voip_type {
enum : uint32_t {
    gateway,      // without registration
    registrar,    // the interface of endpoints that register here
    reg_endpoint, // registers at a server, as an endpoint
    reg_gateway,  // registers at a server, as a gateway
    enum_gateway, // calls the address given in each SETUP
    discovery,    // only looks for a gatekeeper
};
}

// The part of signaling_config::options that all stacks share.
namespace voip_option {
enum : uint64_t {
    send_facilities = 0x1,
    send_hlc = 0x2,
    dtmf_no_transit = 0x4,
    send_subaddress = 0x8,
    redirect_without_gk_id = 0x10,
    // Media keys are sent as in H.235, encrypted with a key made from the password.
    h235_srtp = 0x20,
    ras_over_h225 = 0x40,
    h225_tls = 0x80,
    ice_off = 0x100,
    dtls_off = 0x200,
};
}

// Values for the parameter `options` of signaling::create_call.
namespace call_option {
enum : uint32_t {
    h245_tunneling = 0x2,
    faststart = 0x4,
    call_independent = 0x8, // listens for signalling outside calls
    annex_m1 = 0x20,
    h245_after_conn = 0x80,
    no_rtp_dtmf = 0x100,
    no_efc = 0x400,            // no extended fast connect
    keep_master_slave = 0x800, // keeps the master when capabilities are exchanged again
    h245_apart = 0x1000,       // tunnelled messages are never added to other messages
};
}

// Values for the parameter `kind` of call::create_channel.
namespace channel_kind {
enum : int { audio = 1, audio_fax = 19 };
}

} // namespace tarv_os
