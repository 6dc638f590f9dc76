// To which other legs a leg is tied.
#pragma once

#include <vector>

namespace tarv_os {

class pbx_connector_api;

// Every link holds both ways, and a leg that ends leaves them all. Changing one sends nothing.
class leg_links {
public:
    explicit leg_links(pbx_connector_api& leg) : leg_(leg) {}

    // With whom it talks.
    pbx_connector_api* peer() const { return peer_; }
    void set_peer(pbx_connector_api* other); // both leave their former peers

    // Until the answer, the legs that were placed for a call depend on the leg that they serve.
    pbx_connector_api* served() const { return served_; }
    std::vector<pbx_connector_api*> dependents() const { return dependents_; } // the oldest first
    bool has_dependents() const { return !dependents_.empty(); }
    void serve(pbx_connector_api* caller);

    // An internal leg, and the leg whose media stand in for its own: those of a mobile phone.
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
