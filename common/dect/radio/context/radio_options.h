// The options on the command line of a DECT radio.
#pragma once

#include "common/os/config.h"

namespace tarv_os {

// Trace categories; each is a letter of the option "trace-mask".
namespace radio_trace {
enum : uint32_t {
    handover = 0x0004,
    subscription = 0x0008,
    request = 0x0010,
    radio_info = 0x0020,
    stack = 0x0040, // traces of the protocol stacks' calls
    events = 0x0080,
    registration = 0x0100,
    logging = 0x0200,
    directory = 0x0400,
    air_leg = 0x0800,
    master_leg = 0x1000,
    transfer = 0x2000,
    broadcast = 0x4000,
    default_ones = 0x1ac3,
};
}

struct radio_options {
    explicit radio_options(config_context* of) : context_(of) {}

private:
    config_context* context_;

public:
    config_bool disable{context_, "disable"};
    config_text master_name{context_, "master-name"};
    config_ip master{context_, "master"}; // none: masters are discovered
    config_ip alt_master{context_, "alt-master"};
    config_unsigned radio_id{context_, "radio-id"};
    // Ids of the radios to which this radio synchronises.
    config_unsigned sync_master{context_, "sync-master"};
    config_unsigned alt_sync_master{context_, "alt-sync-master"};
    config_unsigned max_rtp_streams{context_, "max-rtp-streams"}; // 0: only limited by the device
    config_bool log{context_, "log"};
    config_bool trace{context_, "trace"};
    config_text trace_mask{context_, "trace-mask", "d"};
    config_bool test{context_, "test"};
    config_unsigned test_reg{context_, "test-reg"}; // number of registrations for load tests
    config_unsigned test_reg_offset{context_, "test-reg-offset"};
    config_bool no_dtmf_detection{context_, "no-dtmf-detection"};
    config_bool no_tls{context_, "no-tls"};
    config_choice<uint32_t> output_power{
        context_, "output-power", {{"normal", "Normal"}, {"reduced", "Reduced"}}};
    config_text record{context_, "record", nullptr};

    // True if this radio synchronises to other radios. Otherwise, other radios synchronise to this
    // one.
    bool follows_radios() const { return sync_master.given() || alt_sync_master.given(); }
};

} // namespace tarv_os
