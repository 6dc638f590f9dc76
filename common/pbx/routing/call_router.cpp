#include "common/pbx/routing/call_router.h"

#include "common/pbx/legs/facility_list.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/routing/call_attempt.h"
#include "common/pbx/routing/tone.h"
#include "common/pbx/routing/transfer.h"
#include "common/pbx/routing/visible_parties.h"
#include "common/pbx/settings/pbx_links.h"
#include "common/pbx/users/number_plan.h"
#include "common/pbx/users/user_table.h"
#include "common/voip/fty/fty_hold.h"

namespace tarv_os {

static route_result result_of(const pbx_connector_api* placed) {
    return placed ? route_result::placed() : route_result::refused(cause_resource_unavailable);
}

route_result call_router::route(pbx_user& by, pbx_connector_api& leg, sig_event_setup setup,
                                std::vector<event> facilities) {
    return call_attempt::begin(leg, {std::move(setup), std::move(facilities)}).dial(by);
}

route_result call_router::route_call(pbx_user& by, pbx_connector_api& leg, sig_event_setup setup,
                                     std::vector<event> facilities, pbx_user* object) {
    if (find_facility<fty_event_cp_pick_exe>(facilities)) {
        if (!object)
            object = dialled_by(by, setup.cdpn, setup.dest_email).object;
        if (!object)
            return route_result::refused(cause_unallocated_number);
        return move_to_phones(leg, *object, std::move(facilities))
                   ? route_result::placed()
                   : route_result::refused(cause_subscriber_absent);
    }
    return call_for_media(leg, [&](pbx_connector_api& caller) {
        call_attempt& attempt =
            call_attempt::begin(caller, {std::move(setup), std::move(facilities)});
        return object ? attempt.call(*object) : attempt.dial(by);
    });
}

route_result call_router::call_tone_source(pbx_connector_api& leg, sig_event_setup setup,
                                           const pbx_user* object) {
    signaling* source = pbx_.links().tones;
    if (!source)
        return route_result::refused(cause_resource_unavailable);
    return call_for_media(leg, [&](pbx_connector_api& caller) {
        pbx_user* const built_in_source = pbx_.users().find(built_in::moh);
        pbx_connector_api* placed =
            place_leg(pbx_, &caller, {.sig = *source, .user = built_in_source}, {std::move(setup)});
        if (placed)
            placed->marks().plays_tone = true;
        if (placed && object) {
            placed->parties().own = object->address();
            placed->parties().own.number = user_seen_by(*object, built_in_source).number;
        }
        return result_of(placed);
    });
}

route_result call_router::call_registration(pbx_connector_api& leg, const pbx_registration& to,
                                            sig_event_setup setup, std::vector<event> facilities) {
    return result_of(
        place_leg(pbx_, &leg, leg_target::of(to), {std::move(setup), std::move(facilities)}));
}

pbx_connector_api* call_router::api_call(const pbx_registration& to, sig_event_setup setup,
                                         std::vector<event> facilities) {
    for (event& own : fty_packets_to_events(setup.facilities))
        facilities.push_back(std::move(own));
    return place_leg(pbx_, nullptr, leg_target::of(to), {std::move(setup), std::move(facilities)});
}

} // namespace tarv_os
