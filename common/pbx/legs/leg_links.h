// Links between the legs of a call.
#pragma once

#include <vector>

namespace tarv_os {

class pbx_connector_api;

// Links are mutual. A leg that ends leaves all of them. Changing a link sends no event.
class leg_links {
public:
    explicit leg_links(pbx_connector_api& leg) : leg_(leg) {}

    // The leg of the party to which this leg's party talks.
    pbx_connector_api* peer() const { return peer_; }
    void set_peer(pbx_connector_api* other); // both leave their former peers

    // Until a called party answers, the legs placed for a call are linked with the calling leg.
    pbx_connector_api* calling_leg() const { return calling_leg_; }
    std::vector<pbx_connector_api*> called_legs() const { return called_legs_; } // the oldest first
    bool has_called_legs() const { return !called_legs_.empty(); }
    void set_calling_leg(pbx_connector_api* caller);

    // A mobile phone's leg provides the media of an internal leg. Each is the other's pair.
    pbx_connector_api* mobility_pair() const { return mobility_pair_; }
    void set_mobility_pair(pbx_connector_api* other); // both leave their former pairs

    pbx_connector_api* peer_or_caller() const { return peer_ ? peer_ : calling_leg_; }
    // The peer, the calling leg or the first called leg.
    pbx_connector_api* far_leg() const;

    void leave_all();

private:
    pbx_connector_api& leg_;
    pbx_connector_api* peer_ = nullptr;
    pbx_connector_api* calling_leg_ = nullptr;
    pbx_connector_api* mobility_pair_ = nullptr;
    std::vector<pbx_connector_api*> called_legs_;
};

} // namespace tarv_os
