// The command line of a SIP module:
//
//     NAME 0 IP4-PROVIDER IP6-PROVIDER LOG-PROVIDER DNS-PROVIDER [MEMORY-LIMIT] [TCP] [/OPTION ...]
//
// These options don't follow the rules of config.h: a switch is on whatever follows it, a number
// without a value keeps its default, and the form shows only the options that were given.
#pragma once

#include "common/lib/command_line.h"
#include "common/protocol/sip/provider/sip_settings.h"

namespace tarv_os {

// An option as it was given; a switch has the value "true".
struct sip_given_option {
    const char* name; // without its slash
    std::string value;
};

// Items missing in the line have their defaults.
struct sip_start_line {
    sip_start_line() = default;
    explicit sip_start_line(arguments words);

    text ip4_provider, ip6_provider, log_provider, dns_provider;
    uint32_t overload_limit = sip_stack::default_overload_limit;
    bool tcp = false;

    sip_settings settings;
    sip_traces traces;
    text q931_maps, sip_maps;            // none when they aren't given
    std::vector<sip_given_option> given; // the recognised ones, each once
};

} // namespace tarv_os
