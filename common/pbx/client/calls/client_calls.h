// What a client shows of its user's calls and does with them, and the map of this folder.
//
//   client_call.h        one of his calls
//   client_makecall.h    a call that his phone is made to place
//   client_endpoints.h   what else he wants to see of others:
//   client_gui.h         the display of a special object
//   client_ep_request.h  a question who a number or a name is, and how to reach him
#pragma once

#include "common/pbx/client/calls/client_call.h"

#include <map>

namespace tarv_os {

class pbx_client_calls final : private pbx_connector_info {
public:
    explicit pbx_client_calls(pbx_client_session& session);
    ~pbx_client_calls();

    void observe(); // from the login on; the present ones are shown at once

    size_t count() const { return calls_.size(); }
    pbx_client_call* find(uint32_t id) const; // null for none
    pbx_client_call* connected_at(std::string_view device) const;
    void remove(const pbx_client_call& call);

    // Has the device call somebody. One that isn't registered may be a mobile phone. Gives the leg
    // to the device, or null when nothing could be placed.
    pbx_connector_api* initiate(std::string_view device, std::string_view number,
                                std::string_view name);

private:
    void connector_added(pbx_connector_api& leg, const leg_start& start) override;

    pbx_client_session& session_;
    uint32_t next_call_ = 0;
    std::map<uint32_t, std::unique_ptr<pbx_client_call>> calls_;
};

} // namespace tarv_os
