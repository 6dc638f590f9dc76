// The parts of a relay that its calls use.
#pragma once

#include "common/media/rtpch.h"
#include "common/protocol/inet/dns_event.h"
#include "common/relay/call/call_records.h"
#include "common/relay/call/call_table.h"
#include "common/relay/config/relay_options.h"
#include "common/relay/interface/gk_registrar.h"
#include "common/relay/service/completion.h"

namespace tarv_os {

struct relay_context {
    serial& self; // sends their events, and gets their timers
    serial& gk;
    const relay_options& options;
    gk_interface_table& interfaces;
    gk_route_table& routes;
    const gk_registrar& registrar;
    call_table& calls;
    call_records& records;
    completion_table& completions;
    serial_ptr<dns_provider> dns;
    serial_ptr<rtpch_if> rtpch;
    uint16_t next_transfer_id = 0;
    const trace_switch& trace = self.trace;
};

} // namespace tarv_os
