// The special object "mobility", which makes mobile phones devices of their users, and the map of
// this folder.
//
//   mobility_config.h   its settings
//   mobility_call.h     the calls of one mobile; mobility_ringing.cpp has them until it answers
//   mobile_phone.h      the leg that reaches it, and the tones that it hears
//   mobility_control.h  how its user dials, holds, toggles and transfers
//   mobility_legs.h     the legs between the mobile and the other parties
//   mobility_lines.h    which of them is active, held or waiting
//   mobility_digits.h   the meaning of the mobile's keys
//   mobility_cc.h       asks whether a mobile is free, for callers who wait for its user
//   call_record.h       the call detail record
#pragma once

#include "common/pbx/mobility/mobility_call.h"
#include "common/pbx/mobility/mobility_cc.h"
#include "common/pbx/pbx_pseudo.h"

namespace tarv_os {

class pbx_mobility;

// Owns one pbx_mobility_call for each fork in use. When the object ends, mobiles keep the party
// that they talk to.
class pbx_mobility_user final : public pbx_pseudo_user,
                                private pbx_mobility_api,
                                private pbx_user_config_info {
public:
    MEM_CLASS(pbx_mobility_user, "pbx_mobility_user")
    pbx_mobility_user(pbx_user& entry, mobility_config config);
    ~pbx_mobility_user() override;

    pbx_user& entry() const { return entry_; }
    const mobility_config& config() const { return config_; }

    // Null if the fork already has a call, or if the object or the owner is ending.
    pbx_mobility_call* make_call(pbx_user& owner, mobile_identity mobile);
    void retire_call(const pbx_mobility_call& call);

private:
    void config_xml(xml_io& xml, xml_io::index pseudo) const override;
    void release() override;
    bool is_gateway() const override { return true; }
    std::optional<bool> setup(pbx_user& caller, pbx_connector_api& leg, sig_event_setup& setup,
                              std::vector<event>& facilities, cause_ie& cause) override;

    route_result fork_call(pbx_connector_api& calling, pbx_fork& fork, const sig_event_setup& setup,
                           const ringing& how) override;
    pbx_connector_api* device_call(pbx_fork& fork, sig_event_setup setup) override;
    void device_cmd(pbx_fork& fork, arguments args) override;
    cc_request_handle cc_request(const pbx_fork& fork, pbx_cc_info& requester,
                                 bool no_reply) override;

    void config_changed() override; // the object may have a new name, by which forks find it
    void leave_record();
    pbx_mobility_call* find_call(const pbx_fork& fork) const;
    bool hand_over_to(const pbx_user& owner, pbx_connector_api& leg);
    void close_calls();

    pbx_user& entry_;
    const mobility_config config_;
    named_ref<pbx_mobility> record_;
    // The keys are the ids of the forks.
    std::map<uint64_t, std::unique_ptr<pbx_mobility_call>> calls_;
    std::set<std::pair<const pbx_user*, uint64_t>> forks_by_owner_;
    observer_list<pbx_mobility_cc> cc_list_;
    bool ending_ = false;
};

} // namespace tarv_os
