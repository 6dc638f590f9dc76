// The options on the start line of a relay.
#pragma once

#include "common/os/config.h"

namespace tarv_os {

enum class cdr_mode : uint32_t { all, billing, no };

struct relay_options {
    explicit relay_options(config_context* of) : context_(of) {}

private:
    config_context* context_;

public:
    config_text gk{context_, "gk"};
    config_bool auto_cgpn{context_, "auto-cgpn"}; // kept for stored configurations; has no effect
    config_bool log{context_, "log"};
    config_bool log_route{context_, "log-route"};
    config_choice<cdr_mode> records{
        context_, "cdr-mode", {{"all", "All"}, {"billing", "Only Billing"}, {"no", "No"}}};
    config_bool billing_cdr{context_, "billing-cdr"}; // older way to write "/cdr-mode billing"
    config_bool silent_xfer{context_, "silent-xfer"};
    config_bool ext_xfer{context_, "ext-xfer"};
    config_bool no_blind_xfer{context_, "no-blind-xfer"};
    config_bool trace{context_, "trace"};
    config_text log_interface{context_, "logflt-gw"};
    config_text log_number{context_, "logflt-nr"};
};

} // namespace tarv_os
