// A FACILITY or a STATUS ENQUIRY outside calls.
#pragma once

#include "common/protocol/h323/call/h323_call.h"

namespace tarv_os {

// A transaction without media or a call user. The signaling that owns it receives the answer.
class independent_transaction final : public h323_call {
public:
    MEM_CLASS_DESCRIBED(independent_transaction, "h323_call", describe)

    using h323_call::h323_call;

private:
    verdict step(call_input& in) override;
    verdict in_null(call_input& in);
    verdict in_connecting(call_input& in);
    verdict in_connected(call_input& in);
    verdict in_waiting(call_input& in);
    h323_call_state end();
};

} // namespace tarv_os
