// An outgoing call until it is answered.
#pragma once

#include "common/protocol/h323/call/h323_basic_call.h"

namespace tarv_os {

class h323_outgoing_call final : public h323_basic_call {
public:
    MEM_CLASS_DESCRIBED(h323_outgoing_call, "h323_call", describe)

    using h323_basic_call::h323_basic_call;

private:
    verdict step(call_input& in) override;
    verdict in_null(call_input& in);
    verdict in_outgoing_admission(call_input& in);
    verdict in_admission_incomplete(call_input& in);
    verdict in_connecting(call_input& in);
    verdict in_call_initiated(call_input& in);
    verdict in_overlap_sending(call_input& in);
    verdict in_outgoing_proceeding(call_input& in);
    verdict in_call_delivered(call_input& in);

    h323_call_state connect();
    h323_call_state give_up();
    void refresh_registration();
    h323_call_state on_answer(call_input& in);
};

} // namespace tarv_os
