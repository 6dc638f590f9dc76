// The settings of a mobility object: the element <mobility> in its `pseudo`.
#pragma once

#include "common/lib/command_line.h"
#include "common/lib/document/record_io.h"

namespace tarv_os {

struct mobility_config {
    static constexpr char element_name[] = "mobility";
    static constexpr const char* default_r_key = "**";
    static constexpr uint16_t default_alive_timeout = 1000;

    std::string tone;                  // the object that plays tones; empty: the PBX's own source
    std::string r_key = default_r_key; // keys that hold or retrieve a call; empty if there are none
    bool no_alert = false;             // the mobile's network sends progress instead of alerting
    uint16_t alive_timeout = default_alive_timeout; // ticks

    bool layout(record_io& io);
    // Writes the options that the administration's editor has sent.
    static void write_options(arguments options, xml_body_node pseudo);
};

} // namespace tarv_os
