#include "common/pbx/mobility/mobility_cc.h"

#include "common/pbx/legs/facility_list.h"
#include "common/pbx/legs/leg_table.h"
#include "common/pbx/legs/pbx_connector_intern.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/routing/call_router.h"
#include "common/pbx/routing/routed_setup.h"
#include "common/pbx/users/pbx_user.h"
#include "common/pbx/users/user_forks.h"
#include "common/voip/fty_event.h"

namespace tarv_os {

bool pbx_mobility_cc::send_request(const pbx_fork& fork, bool no_reply) {
    pbx_user& user = fork.user();
    pbx_api& pbx = user.pbx();
    const sig_party mobile = fork.record().target.party();
    pbx_connector_intern& line =
        pbx.legs().make<pbx_connector_intern>(pbx, [this](const event& e) { on_event(e); });
    line_ = &line;
    line.owner().set(user);
    line.parties().own = user.address();
    line.state().set_call_state(call_message::x_setup);

    routed_setup routed{.facilities =
                            facility_list(fty_event_cc_request{.no_reply = no_reply,
                                                               .party_a = party_of(user.address()),
                                                               .party_b = mobile,
                                                               .retain_signalling = true},
                                          fty_event_forked{})};
    routed.set_calling(line);
    routed.set_called(mobile);
    return static_cast<bool>(
        pbx.router().route(user, line, std::move(routed.setup), std::move(routed.facilities)));
}

void pbx_mobility_cc::on_event(const event& e) {
    const auto* carrier = e.as<sig_event_facility>();
    if (e.is<sig_event_rel>()) {
        line_ = nullptr;
        report(requester_, answer::none);
    } else if (e.is<sig_event_conn>()) {
        report(requester_, answer::accepted);
    } else if (carrier && find_facility<fty_event_cc_exec_possible>(
                              fty_packets_to_events(carrier->facilities))) {
        report(requester_, answer::possible);
    }
}

void pbx_mobility_cc::withdraw() {
    stop_observing();
    if (pbx_connector_intern* line = std::exchange(line_, nullptr)) {
        line->detach();
        line->recv(sig_event_rel{});
    }
}

void pbx_mobility_cc::object_ends() {
    withdraw();
    report(requester_, answer::none);
}

} // namespace tarv_os
