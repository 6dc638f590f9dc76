// Internal events that drive a call. They never leave the H.323 stack.
#pragma once

#include "common/os/serial_ptr.h"
#include "common/protocol/h323/h225/q931.h"
#include "common/protocol/h323/h323_forward.h"

namespace tarv_os {

struct sig_event_receive {
    static constexpr event_type type{0x2100};
    q931_message message;
};

struct sig_event_timeout {
    static constexpr event_type type{0x2101};
};

// ---- From the gatekeeper

struct sig_event_acf {
    static constexpr event_type type{0x2102};
    transport_address destination;
};

struct sig_event_arj {
    static constexpr event_type type{0x2103};
};

struct sig_event_arj_incomplete { // the gatekeeper needs more digits
    static constexpr event_type type{0x2104};
};

struct sig_event_arj_not_registered {
    static constexpr event_type type{0x2105};
};

struct sig_event_dcf {
    static constexpr event_type type{0x2106};
};

struct sig_event_unreg { // the registration has ended
    static constexpr event_type type{0x210d};
};

// ---- From the connection

struct sig_event_ll_conn {
    static constexpr event_type type{0x2107};
};

struct sig_event_ll_disc {
    static constexpr event_type type{0x2108};
};

// ---- From the channel

struct sig_event_end_session {
    static constexpr event_type type{0x210a};
};

struct sig_event_channel_initialized {
    static constexpr event_type type{0x210b};
    bool failed = false;
};

// ---- To the module

struct sig_event_delete {
    static constexpr event_type type{0x210c};
    serial_ptr<h323_call> call;
};

} // namespace tarv_os
