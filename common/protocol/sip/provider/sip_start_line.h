// The start line of a SIP module:
//
//     NAME 0 IP4-PROVIDER IP6-PROVIDER LOG-PROVIDER DNS-PROVIDER [MEMORY-LIMIT] [TCP] [/OPTION ...]
//
// Its options differ from those in config.h: a switch is on whatever value follows it, a number
// without a value keeps its default, and the configuration form shows only options that were given.
#pragma once

#include "common/lib/command_line.h"
#include "common/protocol/sip/provider/sip_settings.h"

namespace tarv_os {

// An option that was given in the start line. The value of a switch is "true".
struct sip_given_option {
    const char* name; // name of the option, without the slash
    std::string value;
};

// A parsed start line. Missing words have their default values.
struct sip_start_line {
    sip_start_line() = default;
    explicit sip_start_line(arguments words);

    text ip4_provider, ip6_provider, log_provider, dns_provider;
    uint32_t overload_limit = sip_stack::default_overload_limit;
    bool tcp = false;

    sip_settings settings;
    sip_traces traces;
    text q931_maps, sip_maps;            // empty if the start line has no such map
    std::vector<sip_given_option> given; // known options only, each once
};

} // namespace tarv_os
