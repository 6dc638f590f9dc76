#include "common/pbx/legs/leg_links.h"

#include "common/pbx/legs/pbx_connector_api.h"

namespace tarv_os {

// A link to a leg that has ended would dangle.
static pbx_connector_api* if_both_live(const pbx_connector_api& leg, pbx_connector_api* other) {
    return other && other != &leg && !other->ended() && !leg.ended() ? other : nullptr;
}

void leg_links::set_peer(pbx_connector_api* other) {
    other = if_both_live(leg_, other);
    if (peer_ == other)
        return;
    for (pbx_connector_api* former : {peer_, other ? other->links().peer_ : nullptr})
        if (former)
            former->links().peer_ = nullptr;
    peer_ = other;
    if (other)
        other->links().peer_ = &leg_;
}

void leg_links::set_calling_leg(pbx_connector_api* caller) {
    if (calling_leg_)
        std::erase(calling_leg_->links().called_legs_, &leg_);
    calling_leg_ = if_both_live(leg_, caller);
    if (calling_leg_)
        calling_leg_->links().called_legs_.push_back(&leg_);
}

void leg_links::set_mobility_pair(pbx_connector_api* other) {
    if (mobility_pair_)
        mobility_pair_->links().mobility_pair_ = nullptr;
    mobility_pair_ = nullptr;
    if (!if_both_live(leg_, other))
        return;
    other->links().set_mobility_pair(nullptr);
    other->links().mobility_pair_ = &leg_;
    mobility_pair_ = other;
}

pbx_connector_api* leg_links::far_leg() const {
    return peer_or_caller() || called_legs_.empty() ? peer_or_caller() : called_legs_.front();
}

void leg_links::leave_all() {
    while (!called_legs_.empty())
        called_legs_.back()->links().set_calling_leg(nullptr);
    set_calling_leg(nullptr);
    set_mobility_pair(nullptr);
    set_peer(nullptr);
}

} // namespace tarv_os
