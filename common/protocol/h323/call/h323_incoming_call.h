// An incoming call until it is answered.
#pragma once

#include "common/protocol/h323/call/h323_basic_call.h"

namespace tarv_os {

class h323_incoming_call final : public h323_basic_call {
public:
    MEM_CLASS_DESCRIBED(h323_incoming_call, "h323_call", describe)

    using h323_basic_call::h323_basic_call;

private:
    verdict step(call_input& in) override;
    verdict in_null(call_input& in);
    verdict in_call_present(call_input& in);
    verdict in_overlap_receiving(call_input& in);
    verdict in_incoming_proceeding(call_input& in);
    verdict in_call_received(call_input& in);
    verdict in_incoming_admission(call_input& in);

    h323_call_state on_setup(received_message& setup);
    void identify_caller(const received_message& setup);
    void offer_setup(received_message& setup);
    h323_call_state answer(call_input& in);

    bool must_be_admitted_ = false; // the gatekeeper must admit the call before it is answered
};

} // namespace tarv_os
