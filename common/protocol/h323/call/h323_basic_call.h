// Common part of incoming and outgoing calls: everything after the answer, and the release.
#pragma once

#include "common/protocol/h323/call/h323_call.h"

namespace tarv_os {

class h323_basic_call : public h323_call {
public:
    using h323_call::h323_call;

protected:
    verdict step(call_input& in) override;

    // ---- Shared by several states

    bool decode(call_input& in);
    h323_call_state deliver(event e, h323_call_state next);
    verdict facilities(call_input& in);
    verdict status(call_input& in);
    // Handles facilities, status, user information, and the release by either side.
    verdict during_call(call_input& in);
    h323_call_state on_facility(call_input& in);
    bool start_channel_for(const call_input& in);
    h323_call_state send_media(call_input& in);
    bool repeat_request(); // repeats a request to the gatekeeper; false: limit reached

    // ---- Release: h323_call_end.cpp

    verdict peer_clears(call_input& in);
    h323_call_state on_peer_release(call_input& in);
    void store_release(call_input& in);
    h323_call_state release(call_input& in);
    h323_call_state release_by_itself();
    h323_call_state end_media();
    h323_call_state disengage();

private:
    verdict in_active(call_input& in);
    verdict information(call_input& in);
    verdict user_information(call_input& in);

    h323_call_state disconnect(call_input& in);
    verdict in_disconnect_request(call_input& in);
    verdict in_disconnect_indication(call_input& in);
    verdict in_release_wait(call_input& in);
    verdict in_disengage(call_input& in);
};

} // namespace tarv_os
