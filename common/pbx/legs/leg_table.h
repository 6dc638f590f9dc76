// All legs of a PBX.
#pragma once

#include "common/pbx/legs/pbx_connector_api.h"

#include <map>
#include <set>

namespace tarv_os {

// Owns each leg until its end.
class leg_table {
public:
    explicit leg_table(pbx_api&) {}
    ~leg_table() { end_all(); }

    // Leg is a class derived from pbx_connector_api.
    template <class Leg, class... Values>
    Leg& make(Values&&... values) {
        auto made = std::make_unique<Leg>(std::forward<Values>(values)...);
        Leg& leg = *made;
        by_id_.emplace(leg.id(), std::move(made));
        return leg;
    }

    pbx_connector_api* find(uint32_t id) const; // null when the leg has ended
    std::vector<pbx_connector_api*> find_call(const call_identifier& call_id) const;
    std::vector<pbx_connector_api*> all() const; // sorted by the ids of the legs
    size_t count() const { return by_id_.size(); }

    void release_all();
    void end_all(); // ends all legs without waiting for the protocol stacks

    // Called by the legs.
    uint32_t new_id();
    void index(const pbx_connector_api& leg, const call_identifier& next_call_id);
    std::unique_ptr<pbx_connector_api> take(const pbx_connector_api& leg);

private:
    std::map<uint32_t, std::unique_ptr<pbx_connector_api>> by_id_;
    std::set<std::pair<call_identifier, uint32_t>> by_call_id_;
    uint32_t last_id_ = 0;
};

} // namespace tarv_os
