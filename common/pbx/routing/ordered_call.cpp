#include "common/pbx/routing/ordered_call.h"

#include "common/pbx/legs/facility_list.h"
#include "common/pbx/legs/pbx_connector_api.h"
#include "common/voip/fty_event.h"
#include "common/voip/signaling.h"

namespace tarv_os {

bool ordered_call::intercept_recv(event& e) {
    if (e.is<sig_event_conn>())
        leg()->xmit_fty(
            fty_event_ct_initiate{static_cast<uint32_t>(orderer_), target_.number, target_.name});
    else if (const auto* message = e.as<sig_event_facility>();
             message && find_facility<fty_event_ct_initiate_result>(
                            fty_packets_to_events(message->facilities)))
        leg()->release();
    else if (const auto* disconnect = e.as<sig_event_disc>()) // nobody else would complete it
        leg()->release(disconnect->cause);
    return true;
}

} // namespace tarv_os
