#include "common/pbx/client/calls/client_makecall.h"

#include "common/os/debug.h"
#include "common/pbx/legs/facility_list.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/registrar/pbx_registration.h"
#include "common/pbx/routing/call_router.h"
#include "common/pbx/users/pbx_user.h"
#include "common/voip/fty_event.h"

namespace tarv_os {

constexpr uint32_t client_makecall_identity = 0x30303030; // "0000", which no real transfer is given

pbx_connector_api* pbx_client_makecall::place(const pbx_registration& phone,
                                              const sig_party& target) {
    const pbx_user& user = phone.user();
    pbx_connector_api* leg =
        user.pbx().router().api_call(phone,
                                     {.cgpn = user.address().number,
                                      .cdpn = user.address().number,
                                      .source_email = user.address().h323,
                                      .dest_email = user.address().h323,
                                      .media = {.channel = -1}},
                                     facility_list(fty_event_tarvelonics_remote_control{}));
    if (leg)
        leg->intercepts().make<pbx_client_makecall>(target);
    return leg;
}

pbx_client_makecall::~pbx_client_makecall() {
    watch("_pbx_client_makecall");
}

bool pbx_client_makecall::intercept_recv(event& e) {
    if (e.is<sig_event_conn>())
        leg()->xmit_fty(
            fty_event_ct_initiate{client_makecall_identity, target_.number, target_.name});
    else if (const auto* message = e.as<sig_event_facility>();
             message && find_facility<fty_event_ct_initiate_result>(
                            fty_packets_to_events(message->facilities)))
        leg()->release();
    else if (const auto* disconnect = e.as<sig_event_disc>()) // nobody else would complete it
        leg()->release(disconnect->cause);
    return true;
}

} // namespace tarv_os
