#include "common/pbx/legs/leg_table.h"

namespace tarv_os {

pbx_connector_api* leg_table::find(uint32_t id) const {
    const auto found = by_id_.find(id);
    return found == by_id_.end() || found->second->ended() ? nullptr : found->second.get();
}

std::vector<pbx_connector_api*> leg_table::find_call(const call_identifier& call_id) const {
    std::vector<pbx_connector_api*> found;
    for (auto at = by_call_id_.lower_bound({call_id, 0});
         at != by_call_id_.end() && at->first == call_id; ++at)
        if (pbx_connector_api* leg = find(at->second))
            found.push_back(leg);
    return found;
}

std::vector<pbx_connector_api*> leg_table::all() const {
    std::vector<pbx_connector_api*> legs;
    for (const auto& [id, leg] : by_id_)
        if (!leg->ended())
            legs.push_back(leg.get());
    return legs;
}

void leg_table::release_all() {
    for (pbx_connector_api* leg : all())
        leg->release();
}

void leg_table::end_all() {
    for (auto legs = all(); !legs.empty(); legs = all())
        for (pbx_connector_api* leg : legs)
            leg->end();
}

uint32_t leg_table::new_id() {
    while (!++last_id_ || by_id_.contains(last_id_)) {
    }
    return last_id_;
}

void leg_table::index(const pbx_connector_api& leg, const call_identifier& next_call_id) {
    by_call_id_.erase({leg.ids().call, leg.id()});
    if (next_call_id != call_identifier{})
        by_call_id_.insert({next_call_id, leg.id()});
}

std::unique_ptr<pbx_connector_api> leg_table::take(const pbx_connector_api& leg) {
    index(leg, {});
    auto entry = by_id_.extract(leg.id());
    return entry ? std::move(entry.mapped()) : nullptr;
}

} // namespace tarv_os
