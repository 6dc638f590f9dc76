// Call park and call pickup (H.450.5).
#pragma once

#include "common/pbx/pbx_observers.h"
#include "common/voip/sig_event.h"

#include <memory>

namespace tarv_os {

constexpr int32_t any_position = -1;

// Parks the leg's peer at that user: connects it with a new leg, which is returned, and releases
// the old one. Null if the leg has no peer or only an announcement, or if the position is taken.
// any_position selects the lowest free position.
pbx_connector_api* park(pbx_connector_api& leg, pbx_user& at, int32_t position = any_position);
// The position that park() would use. None if the peer can't be parked there.
std::optional<int32_t> find_park_position(const pbx_connector_api& leg, const pbx_user& at,
                                          int32_t wanted);

// Selects the call to pick up. Members that aren't set match every call; the oldest match is taken.
struct pickup_selector {
    // The called user. Empty: the picking user's own parked calls, then those in the user's groups.
    sig_party at;
    int32_t position = any_position;
    std::optional<call_identifier> call_id;
    bool withholds_number = false; // the caller doesn't learn who has picked up the call
};

// The matching ringing or parked leg, if the user may see or pick it up. Its partner is the caller.
pbx_connector_api* find_pickup(pbx_user& user, const pickup_selector& selector);

// Moves the caller to the user's phones. False if no call matches.
bool pick_up(pbx_user& user, const pickup_selector& selector);

// A pickup for an application. The result arrives through the event queue, unless the request is
// deleted before.
class pbx_pickup_req final : private serial {
public:
    MEM_CLASS(pbx_pickup_req, "pbx_pickup_req")
    pbx_pickup_req(pbx_user& user, pbx_pickup_req_info& info, const pickup_selector& selector);
    ~pbx_pickup_req() override;

private:
    void serial_event(serial* sender, event& e) override;

    pbx_pickup_req_info& info_;
};

} // namespace tarv_os
