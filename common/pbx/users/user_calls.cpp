#include "common/pbx/users/user_calls.h"

#include "common/pbx/users/group_peers.h"
#include "common/pbx/users/pbx_user.h"

namespace tarv_os {

void user_calls::add_leg(pbx_connector_api& leg, const leg_start& start) {
    if (!order_.emplace(&leg, ++last_order_).second)
        return;
    legs_.emplace(last_order_, entry{&leg, start.to_endpoint});
    observers_.notify([&](pbx_connector_info& info) {
        if (has_leg(leg))
            info.connector_added(leg, start);
    });
    user_.peers().notify_leg_added(leg, start);
}

void user_calls::remove_leg(pbx_connector_api& leg) {
    const auto known = order_.extract(&leg);
    if (!known)
        return;
    legs_.erase(known.mapped());
    observers_.notify(&pbx_connector_info::connector_deleted, leg);
    user_.peers().notify_leg_deleted(leg);
}

std::vector<pbx_connector_api*> user_calls::legs() const {
    std::vector<pbx_connector_api*> all;
    for (const auto& [order, known] : legs_)
        all.push_back(known.leg);
    return all;
}

void user_calls::each_leg(
    const std::function<void(pbx_connector_api&, const leg_start&)>& visit) const {
    const uint64_t last = last_order_;
    for (auto at = legs_.begin(); at != legs_.end() && at->first <= last;) {
        const auto [order, known] = *at;
        visit(*known.leg, {.to_endpoint = known.to_endpoint});
        at = legs_.upper_bound(order);
    }
}

void user_calls::count_busy(int change) {
    busy_ += change;
    user_.state_changed();
}

void user_calls::count_alerting(int change) {
    alerting_ += change;
    user_.state_changed();
}

void user_calls::add_connector_info(pbx_connector_info& info) {
    observers_.add(info);
    each_leg([&](pbx_connector_api& leg, const leg_start& start) {
        if (observers_.holds(&info))
            info.connector_added(leg, start);
    });
}

void user_calls::transfer_added(pbx_connector_api& leg) {
    transfer_observers_.notify(&pbx_transfering_info::transfer_added, leg);
}

void user_calls::transfer_removed(pbx_connector_api& leg) {
    transfer_observers_.notify(&pbx_transfering_info::transfer_removed, leg);
}

} // namespace tarv_os
