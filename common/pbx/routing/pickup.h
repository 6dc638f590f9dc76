// Calls that wait at one user, and that another takes (H.450.5).
#pragma once

#include "common/pbx/pbx_observers.h"
#include "common/voip/sig_event.h"

#include <memory>

namespace tarv_os {

constexpr int32_t any_position = -1;

// Hangs the leg's peer at a new leg of that user, which is returned, and releases the leg. Null
// when it has no peer or only an announcement, or the position is taken. Any position is the lowest
// free one.
pbx_connector_api* park(pbx_connector_api& leg, pbx_user& at, int32_t position = any_position);
std::optional<int32_t> find_park_position(const pbx_connector_api& leg, const pbx_user& at,
                                          int32_t wanted); // the one that it would get

// Which call is wanted. What isn't given leaves the choice to the PBX, which takes the oldest.
struct pickup_wish {
    sig_party at; // whose it is; nobody: the picking user's own, else one in his groups
    int32_t position = any_position;
    std::optional<call_identifier> call_id;
};

// The ringing or parked leg that fits, if it is the user's own or one that he is shown. Its partner
// is the caller.
pbx_connector_api* find_pickup(pbx_user& user, const pickup_wish& wish);

// Has the caller ring at the user's phones instead. False when no call fits.
bool pick_up(pbx_user& user, const pickup_wish& wish);

// The same, for an application. The result comes by way of the event queue,
// unless the request is deleted before.
class pbx_pickup_req final : private serial {
public:
    MEM_CLASS(pbx_pickup_req, "pbx_pickup_req")
    pbx_pickup_req(pbx_user& user, pbx_pickup_req_info& info, const pickup_wish& wish);
    ~pbx_pickup_req() override;

private:
    void serial_event(serial* sender, event& e) override;

    pbx_pickup_req_info& info_;
};

} // namespace tarv_os
