// Links between the legs of a call.
#pragma once

#include <vector>

namespace tarv_os {

class pbx_connector_api;

// Links are mutual. A leg that ends leaves all of them. Changing a link sends no event.
class leg_links {
public:
    explicit leg_links(pbx_connector_api& leg) : leg_(leg) {}

    // The leg that it talks to.
    pbx_connector_api* peer() const { return peer_; }
    void set_peer(pbx_connector_api* other); // both leave their former peers

    // Until one answers, the legs placed for a call are dependents: they serve the calling leg.
    pbx_connector_api* served() const { return served_; }
    std::vector<pbx_connector_api*> dependents() const { return dependents_; } // the oldest first
    bool has_dependents() const { return !dependents_.empty(); }
    void serve(pbx_connector_api* caller);

    // Pairs an internal leg with the leg that provides its media: that of a mobile phone.
    pbx_connector_api* pair() const { return pair_; }
    void set_pair(pbx_connector_api* other); // both leave their former pairs

    pbx_connector_api* partner() const { return peer_ ? peer_ : served_; }
    pbx_connector_api* far_leg() const; // the partner, else the first dependent

    void leave_all();

private:
    pbx_connector_api& leg_;
    pbx_connector_api* peer_ = nullptr;
    pbx_connector_api* served_ = nullptr;
    pbx_connector_api* pair_ = nullptr;
    std::vector<pbx_connector_api*> dependents_;
};

} // namespace tarv_os
