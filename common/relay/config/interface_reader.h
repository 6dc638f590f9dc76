// Reads the lines that configure interfaces. Unknown words are ignored, so there are no errors.
//
//     gateway ID FLAGS /OPTION ...
//     interface ID - REG-ID FLAGS /OPTION ... /reg PROTOCOL /reg.OPTION ...
//     sip ID - REG-ID /OPTION ... /reg PROTOCOL /reg.OPTION ...
#pragma once

#include "common/lib/command_line.h"
#include "common/relay/config/interface_settings.h"

namespace tarv_os {

struct interface_line {
    interface_settings own;
    std::optional<interface_settings> registration;
};

// `words` are all words of the line, at least two.
interface_line read_gateway_line(arguments words);
interface_line read_port_line(arguments words);
interface_line read_sip_line(arguments words);

} // namespace tarv_os
