// The call legs of one user, and how many of them make the user busy.
#pragma once

#include "common/pbx/pbx_observers.h"

#include <map>

namespace tarv_os {

// Owns no leg: each adds itself when it begins, and removes itself when it ends.
class user_calls {
public:
    explicit user_calls(pbx_user& user) : user_(user) {}

    // add_leg() and remove_leg() notify the user's own observers, then those who watch the user. If
    // an observer ends a leg that is being added, the remaining observers aren't notified of the
    // leg.
    void add_leg(pbx_connector_api& leg, const leg_start& start);
    void remove_leg(pbx_connector_api& leg);

    std::vector<pbx_connector_api*> legs() const; // the oldest first
    bool has_leg(const pbx_connector_api& leg) const { return order_.contains(&leg); }
    // Visits the present legs, except those that end before their turn.
    void each_leg(const std::function<void(pbx_connector_api&, const leg_start&)>& visit) const;

    unsigned busy() const { return busy_; }
    unsigned alerting() const { return alerting_; }
    void count_busy(int change);
    void count_alerting(int change);

    void add_connector_info(pbx_connector_info& info); // notified of the present legs at once
    void add_transfering_info(pbx_transfering_info& info) { transfer_observers_.add(info); }
    void transfer_added(pbx_connector_api& leg);
    void transfer_removed(pbx_connector_api& leg);

private:
    struct entry {
        pbx_connector_api* leg;
        bool to_endpoint;
    };

    pbx_user& user_;
    std::map<uint64_t, entry> legs_; // the oldest first
    std::map<const pbx_connector_api*, uint64_t> order_;
    uint64_t last_order_ = 0;
    unsigned busy_ = 0;
    unsigned alerting_ = 0;
    observer_list<pbx_connector_info> observers_;
    observer_list<pbx_transfering_info> transfer_observers_;
};

} // namespace tarv_os
