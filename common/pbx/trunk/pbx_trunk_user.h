// The object "trunk": a line to another network, whose gateways register as its devices. The PBX
// doesn't know how many calls the line can take: if a gateway is full, it refuses the call, and the
// PBX tries the next gateway. Also the map of this folder.
//
//   trunk_config.h      its settings; trunk_numbering.h for the line's numbers
//   pbx_trunk_call.h    its intercept on each leg of a gateway
//   device_rotation.h   which gateway takes a call
//   line_indexes.h      the number of each call
//   name_dialling.h     digits that stand for a name
#pragma once

#include "common/pbx/pbx_observers.h"
#include "common/pbx/pbx_pseudo.h"
#include "common/pbx/routing/call_router.h"
#include "common/pbx/routing/routed_setup.h"
#include "common/pbx/trunk/device_rotation.h"
#include "common/pbx/trunk/line_indexes.h"
#include "common/pbx/trunk/trunk_config.h"

namespace tarv_os {

class pbx_trunk_call;

// A call on its way to the line, still with the PBX's numbers, and the gateways that it has tried.
struct trunk_setup {
    routed_setup routed;
    device_rotation::position position;
};

// A change of the trunk's settings replaces this object. Calls on the line continue without it.
class pbx_trunk_user final : public pbx_pseudo_user, private pbx_connector_info {
public:
    MEM_CLASS(pbx_trunk_user, "pbx_trunk_user")
    pbx_trunk_user(pbx_user& user, trunk_config config);
    ~pbx_trunk_user() override;

    void config_xml(xml_io& xml, xml_io::index pseudo) const override;
    void release() override;
    bool is_gateway() const override { return true; }
    std::optional<bool> setup(pbx_user& caller, pbx_connector_api& leg, sig_event_setup& setup,
                              std::vector<event>& facilities, cause_ie& cause) override;
    void adapt_connected_number(party_number& number) const override;
    bool reroutes(party_number& called, party_number& diverting) const override;
    bool refuses_subscriptions() const override { return config_.no_subscribe; }

    // ---- Called by pbx_trunk_call

    pbx_user& user() const { return user_; }
    const trunk_config& config() const { return config_; }
    std::string_view access_code() const; // the trunk's own number, which extensions dial first
    // True if a call from the line to that party would leave by the line again.
    bool loops_back(const sig_party& called) const;
    // The number that the line gets for a caller with this name. Empty: the caller's own number.
    party_number number_for_caller(const ucs2_text& name) const;
    route_result call_next_device(pbx_connector_api& caller, trunk_setup call,
                                  int32_t line = line_indexes::any);
    void call_ended(int32_t line);

private:
    struct hand_over {
        trunk_setup call;
        int32_t line;
    };

    void connector_added(pbx_connector_api& leg, const leg_start& start) override;

    bool comes_from_line(const pbx_connector_api& leg, const routed_setup& routed) const;
    route_result loop_back(pbx_connector_api& leg, routed_setup routed);
    route_result call_out(pbx_connector_api& leg, routed_setup routed);
    void choose_calling_number(endpoint_addr& caller, sig_event_setup& setup) const;

    pbx_user& user_;
    const trunk_config config_;
    device_rotation devices_;
    line_indexes lines_;
    std::map<int32_t, pbx_trunk_call*> calls_; // calls by line index; owned by their legs
    // Set while the router calls a gateway. connector_added() gives it to the new leg's intercept.
    std::optional<hand_over> pending_;
    bool looping_back_ = false;
};

} // namespace tarv_os
