#include "common/pbx/routing/feature_requests.h"

#include "common/pbx/legs/facility_list.h"
#include "common/pbx/legs/pbx_connector_api.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/routing/endpoint_requests.h"
#include "common/pbx/routing/forwarding.h"
#include "common/pbx/routing/pickup.h"
#include "common/pbx/routing/visible_parties.h"
#include "common/pbx/users/number_plan.h"
#include "common/pbx/users/pbx_user.h"
#include "common/voip/fty_event.h"
#include "common/voip/signaling.h"

namespace tarv_os {

namespace {

// The index is the "procedure" of H.450.3.
constexpr diversion_kind procedures[] = {diversion_kind::cfu, diversion_kind::cfb,
                                         diversion_kind::cfnr};

constexpr uint16_t no_error = 0;

// ---- Groups: a served party with only a name is a group, which a dynamic member enters or leaves

const membership_record* place_in(const pbx_user& user, const fty_party& group) {
    const std::vector<membership_record>& groups = user.record().groups;
    const auto found = std::ranges::find(groups, group.name.utf8(), &membership_record::name);
    return group.number.digit_count() || found == groups.end() ? nullptr : &*found;
}

// Returns the error for the answer.
uint16_t set_place(pbx_user& user, const membership_record& place, membership_record::dynamic to) {
    if (place.dyn == membership_record::dynamic::none)
        return error_not_available;
    user.rewrite([name = place.name, to](user_record& record) {
        for (membership_record& each : record.groups) // the user may be leaving the group
            if (each.name == name)
                each.dyn = to;
        return true;
    });
    return no_error;
}

// ---- Diversion, only of the user's own calls

bool may_divert(const pbx_user& user, uint16_t procedure, const fty_party& served) {
    const bool is_named = served.number.digit_count() || served.name;
    return procedure < std::size(procedures) &&
           (!is_named || dialled_by(user, served.number, served.name).object == &user);
}

event answer(pbx_user& user, const fty_event_diversion_activate& request) {
    const auto answered = [&](uint16_t error) {
        return fty_event_diversion_activate_result{request.procedure, error};
    };
    if (const membership_record* place = place_in(user, request.served))
        return answered(set_place(user, *place, membership_record::dynamic::in));
    const sig_party target{request.diverted_to.number, request.diverted_to.name};
    if (!may_divert(user, request.procedure, request.served) ||
        !(target.number.digit_count() || target.name))
        return answered(error_not_available);
    set_forward(user, procedures[request.procedure], target);
    return answered(no_error);
}

event answer(pbx_user& user, const fty_event_diversion_deactivate& request) {
    const auto answered = [&](uint16_t error) {
        return fty_event_diversion_deactivate_result{request.procedure, error};
    };
    if (const membership_record* place = place_in(user, request.served))
        return answered(set_place(user, *place, membership_record::dynamic::out));
    if (!may_divert(user, request.procedure, request.served))
        return answered(error_not_available);
    clear_forward(user, procedures[request.procedure]);
    return answered(no_error);
}

event answer(pbx_user& user, const fty_event_diversion_interrogate& request) {
    fty_event_diversion_interrogate_result result{.procedure = request.procedure};
    const auto add = [&](const sig_party& diverted_to) {
        result.add_entry({.procedure = request.procedure,
                          .served = request.served,
                          .diverted_to = {diverted_to.number, diverted_to.name}});
    };
    if (const membership_record* place = place_in(user, request.served)) {
        if (place->dyn != membership_record::dynamic::out)
            add(party_of(user.address()));
    } else if (!may_divert(user, request.procedure, request.served)) {
        result.error = error_not_available;
    } else if (const auto target = get_forward(user, procedures[request.procedure])) {
        add(*target);
    }
    return result;
}

event answer_to(pbx_user& user, const event& request) {
    if (const auto* on = request.as<fty_event_diversion_activate>())
        return answer(user, *on);
    if (const auto* off = request.as<fty_event_diversion_deactivate>())
        return answer(user, *off);
    if (const auto* question = request.as<fty_event_diversion_interrogate>())
        return answer(user, *question);
    return {};
}

// ---- Pickup. The phone hangs up when the call that it has asked for rings.

void serve_pickup(pbx_connector_api& leg, const fty_event_cp_pick_req& request) {
    constexpr std::u16string_view any_group_member = u"*";
    pickup_selector selector{.position = static_cast<int32_t>(request.park_position),
                             .withholds_number = leg.parties().own.number.is_restricted()};
    if (request.call_id != call_identifier())
        selector.call_id = request.call_id;
    else if (request.retrieve_address.name.view() != any_group_member)
        selector.at = request.retrieve_address;
    if (!pick_up(*leg.user(), selector))
        return leg.release(cause_ie::of(cause_call_rejected));
    leg.xmit(sig_event_conn{.facilities = event_to_packet(facility_list(
                                fty_event_cp_pick_req_result{.call_id = request.call_id}))});
}

} // namespace

bool handle_feature_request(pbx_connector_api& leg, const std::vector<event>& facilities) {
    if (leg.marks().has_media || leg.user()->kind() != user_kind::user)
        return false;
    if (const auto* pickup = find_facility<fty_event_cp_pick_req>(facilities)) {
        serve_pickup(leg, *pickup);
        return true;
    }
    std::vector<event> results;
    for (const event& facility : facilities)
        if (event result = answer_to(*leg.user(), facility))
            results.push_back(std::move(result));
    if (results.empty())
        return false;
    leg.xmit(sig_event_conn{.facilities = event_to_packet(std::move(results))});
    return true;
}

} // namespace tarv_os
