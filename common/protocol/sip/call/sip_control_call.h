// Control calls carry services such as presence, in place of a conversation.
#pragma once

#include "common/protocol/sip/call/sip_call.h"

namespace tarv_os {

// A SIG_SETUP that begins with one of these facilities asks for a service.
template <class... Facilities>
struct sip_service_list {
    static bool has(const event& facility) { return facility.is<Facilities...>(); }
};
using sip_control_services =
    sip_service_list<fty_event_diversion_activate, fty_event_diversion_deactivate,
                     fty_event_diversion_interrogate, fty_event_mwi_activate,
                     fty_event_mwi_deactivate, fty_event_mwi_interrogate,
                     fty_event_presence_publish, fty_event_presence_subscribe,
                     fty_event_dialog_info_subscribe, fty_event_subscribe, fty_event_im_setup,
                     fty_event_tarvelonics_message, fty_event_cisco_remotecc_request,
                     fty_event_cp_group_indication_on, fty_event_cp_group_indication_off,
                     fty_event_cp_pick_req, fty_event_cc_request, fty_event_cc_exec_possible>;

constexpr size_t sip_control_number_size = 32; // maximum length of a party's number, in bytes

struct sip_control_offer {
    sip_route_kind route = sip_route_kind::registered_client;
    sig_party calling, called;
    bool sending_complete = true;
    bool anonymous = false;        // the sender has asked for privacy
    std::vector<event> facilities; // the first facility names the service
    uint32_t fty_type = 0;         // names the service if it has no facility

    sip_subscription* subscription = nullptr; // will be linked with the call
    sip_tas* pending = nullptr;               // request that is answered when the call ends
};

// Makes a control call, binds it to the endpoint and sends its SIG_SETUP. The answer comes later,
// as an event.
sip_call& offer_control_call(sip_client& client, sip_signaling& sig_app, sip_control_offer offer);
// Makes a control call for a request of the server at which the interface registers. The call gets
// an endpoint of its own, which ends with the call.
void offer_control_call(sip_signaling& sig_app, sip_control_offer offer);

// If the call still waits for SIG_CONN, sends it with the given facility.
void connect_control_call(sip_call& call, event facility = {});

} // namespace tarv_os
