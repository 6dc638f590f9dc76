// Options for a SIP interface, which the call layer sets in signaling_config::options. The settings
// of relays and DECT masters have names of their own for them.
#pragma once

#include "common/voip/voip_options.h"

#include <concepts>

namespace tarv_os {

enum class sip_option : uint64_t {
    ice_off = voip_option::ice_off,
    dtls_off = voip_option::dtls_off,
    no_video = 0x1ull << 32,
    local_domain_as_filter = 0x2ull << 32,
    secure_call_type = 0x4ull << 32,
    no_early_media = 0x8ull << 32,
    take_refer_to_as_remote_target = 0x10ull << 32,
    no_inband_disc = 0x20ull << 32,
    no_remote_hold = 0x40ull << 32,
    from_number_as_name = 0x80ull << 32,
    from_number_as_user = 0x100ull << 32,
    first_called_in_to = 0x200ull << 32,
    hold_as_sendonly = 0x400ull << 32,
    hold_with_zero_addr = 0x800ull << 32,
    hold_before_transfer = 0x1000ull << 32,
    direct_sig = 0x2000ull << 32, // accept requests from any sender
    registered_identity = 0x4000ull << 32,
    no_inband_error = 0x8000ull << 32,
    sending_complete = 0x10000ull << 32, // has no effect
    needs_100rel = 0x20000ull << 32,     // has no effect
    no_100rel = 0x40000ull << 32,
    // Send further digits only to a peer that subscribes to key presses.
    kpml_dialing = 0x80000ull << 32,
    closed_federation = 0x100000ull << 32,
    open_federation = 0x200000ull << 32,
    remote_cc = 0x400000ull << 32,
    ms_presence_format = 0x800000ull << 32,
};

// Returns the bits of these options, for signaling_config::options.
template <std::same_as<sip_option>... Options>
constexpr uint64_t option_bits(Options... options) {
    return (static_cast<uint64_t>(options) | ...);
}

} // namespace tarv_os
