// The user's calls, as a client shows and controls them, and the map of this folder.
//
//   client_call.h        one call
//   client_makecall.h    a call that the user's phone places for the client
//   client_endpoints.h   owns the displays and lookups of a client
//   client_gui.h         the display that a special object offers
//   client_ep_request.h  a lookup of a number or name, with its presence
#pragma once

#include "common/pbx/client/calls/client_call.h"

#include <map>

namespace tarv_os {

class pbx_client_calls final : private pbx_connector_info {
public:
    explicit pbx_client_calls(pbx_client_session& session);
    ~pbx_client_calls();

    void observe(); // called at login; reports the existing calls, and then each change

    size_t count() const { return calls_.size(); }
    pbx_client_call* find(uint32_t id) const; // null if not found
    pbx_client_call* connected_at(std::string_view device) const;
    void remove(const pbx_client_call& call);

    // Makes the device call a party. An unregistered device may be a mobile phone. Returns the leg
    // to the device, or null if no call could be placed.
    pbx_connector_api* initiate(std::string_view device, std::string_view number,
                                std::string_view name);

private:
    void connector_added(pbx_connector_api& leg, const leg_start& start) override;

    pbx_client_session& session_;
    uint32_t next_call_ = 0;
    std::map<uint32_t, std::unique_ptr<pbx_client_call>> calls_;
};

} // namespace tarv_os
