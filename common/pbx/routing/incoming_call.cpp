#include "common/pbx/routing/incoming_call.h"

#include "common/pbx/legs/endpoint_facilities.h"
#include "common/pbx/legs/facility_list.h"
#include "common/pbx/legs/leg_table.h"
#include "common/pbx/legs/pbx_connector.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/registrar/pbx_registration.h"
#include "common/pbx/registrar/peer_systems.h"
#include "common/pbx/routing/call_attempt.h"
#include "common/pbx/routing/feature_requests.h"
#include "common/pbx/routing/joining.h"
#include "common/pbx/routing/pickup.h"
#include "common/pbx/routing/transfer.h"
#include "common/pbx/users/user_table.h"
#include "common/pbx/watch/service_calls.h"
#include "common/voip/fty_event.h"

namespace tarv_os {

// A phone always calls as its registered user, whatever its setup says. Gateways and other PBXs
// call on behalf of others, and name them.
static void name_caller(pbx_connector_api& leg, routed_setup& routed) {
    const pbx_user& user = *leg.user();
    endpoint_addr& own = leg.parties().own;
    if (user.kind() == user_kind::gateway || leg.pbx().peers().is_pbx(user)) {
        if (const auto* name = find_facility<fty_event_name_identification>(routed.facilities);
            name && !name->restricted)
            own.dn = name->name.empty() ? text(name->name_ucs2.utf8()) : name->name;
        return;
    }
    own = user.address();
    if (routed.setup.cgpn.is_restricted())
        own.number.set_restricted(true);
    routed.set_calling(leg);
    if (!routed.setup.display.empty()) {   // some phones display only this
        constexpr size_t max_display = 82; // Q.931, section 4.5.16
        const std::string name = str::copy_utf8(user.display_name(), max_display);
        routed.setup.display = own.number.is_restricted() ? octets() : octets(byte_view(name));
    }
}

// The leg whose call the setup asks to take over, by a transfer or a pickup.
static pbx_connector_api* leg_to_replace(pbx_connector_api& leg, const routed_setup& routed) {
    if (const auto* pick = find_facility<fty_event_cp_pick_direct>(routed.facilities))
        return find_pickup(*leg.user(), {.call_id = pick->call_id});
    const auto* transfer = find_facility<fty_event_ct_setup>(routed.facilities);
    return transfer ? take_identified_leg(leg, transfer->id) : nullptr;
}

static void store_parties(pbx_connector_api& leg, const sig_event_setup& setup) {
    leg_parties& parties = leg.parties();
    parties.own.set_number(setup.cgpn);
    parties.own.h323 = setup.source_email;
    parties.remote.set_number(setup.cdpn);
    parties.remote.h323 = setup.dest_email;
}

static void describe_leg(pbx_connector_api& leg, const pbx_registration& from,
                         routed_setup& routed) {
    sig_event_setup& setup = routed.setup;
    for (std::optional<call_identifier>* id : {&setup.call_id, &setup.conf_id})
        if (!*id)
            *id = kernel::create_guid();
    leg.set_ids({*setup.call_id, *setup.conf_id});

    leg.owner().set(from.user(), from.setup_reference());
    leg.parties().device = from.endpoint().hw;
    leg.marks().accepts_key_presses = from.origin() == registration_origin::line;
    leg.marks().from_outgoing_registration = from.origin() == registration_origin::outgoing;
    if (!leg.marks().from_outgoing_registration && from.user().kind() == user_kind::user)
        store_announcement(leg, routed.facilities);
    leg.marks().is_ordinary = routed.is_ordinary();
    leg.owner().set_counted(routed.is_ordinary());
    name_caller(leg, routed);
    correct_facilities(leg, sig_event_setup::type, routed.facilities);
    store_parties(leg, setup);
    if (const pbx_connector_api* replaced = leg_to_replace(leg, routed))
        leg.parties().replaced_leg = replaced->id();
}

void call_router::incoming(shared_signaling sig, serial& listener, sig_event_setup& setup,
                           pbx_registration* caller) {
    const auto refuse = [&](uint8_t cause) {
        pbx_.own_serial().send(listener, sig_event_accept{.cause = cause_ie::of(cause)});
    };
    if (!caller || caller->user().ending() || !caller->takes_new_calls())
        return refuse(cause_call_rejected);
    pbx_connector* leg = pbx_connector::create(pbx_, std::move(sig), setup, "PBX-IN");
    if (!leg)
        return refuse(cause_resource_unavailable);

    routed_setup routed{.facilities = leg->accept(listener, setup)};
    routed.setup = std::move(setup);
    routed.setup.cdpn = routed.setup.cdpn.with_plus_as_type();
    describe_leg(*leg, *caller, routed);
    leg->setup().facilities = std::move(routed.facilities);
    leg->owner().add_call({.setup = &routed.setup, .facilities = &leg->setup().facilities});

    store_parties(*leg, routed.setup);
    routed.setup.facilities = event_to_packet(clone_facilities(leg->setup().facilities));
    leg->recv(std::move(routed.setup));
    if (!leg->setup().held || leg->released())
        return;
    if (leg->state().is(call_state::idle))
        leg->state().set_call_state(call_message::x_setup);
    leg->xmit(sig_event_setup_ack{});
}

// False if the setup doesn't ask for an existing call.
static bool take_over_call(pbx_connector_api& leg) {
    const pbx_connector_api* replaced = leg.pbx().legs().find(leg.parties().replaced_leg);
    pbx_connector_api* party = replaced ? replaced->links().peer_or_caller() : nullptr;
    if (party && !party->released() && may_join(*party, leg.user()))
        connect_transferred(*party, leg);
    else if (leg.parties().replaced_leg ||
             find_facility<fty_event_cp_pick_direct>(leg.setup().facilities))
        leg.release(cause_ie::of(cause_call_rejected));
    else
        return false;
    return true;
}

// If the PBX has registered a user at another system, others call from there in the user's name,
// and SIP lets anyone subscribe. They may call, but not watch others with the user's rights, nor
// change the user's settings.
static bool claims_rights_of_user(const pbx_connector_api& leg) {
    return leg.marks().from_outgoing_registration && !leg.pbx().peers().is_pbx(*leg.user()) &&
           std::ranges::any_of(leg.setup().facilities, [](const event& facility) {
               return facility.is<fty_event_presence_subscribe, fty_event_dialog_info_subscribe,
                                  fty_event_presence_publish, fty_event_diversion_activate,
                                  fty_event_diversion_deactivate, fty_event_diversion_interrogate,
                                  fty_event_cp_pick_req, fty_event_cp_pick_direct>();
           });
}

void handle_setup(pbx_connector_api& leg, sig_event_setup& setup) {
    if (leg.setup().held)
        return;
    if (!leg.user())
        return leg.release();
    if (claims_rights_of_user(leg))
        return leg.release(cause_ie::of(cause_call_rejected));
    store_parties(leg, setup);
    // A phone that belongs to no user has the catch-all object as its user. It may only dial, and
    // only what the filter "unknown" allows.
    if (leg.user() != leg.pbx().users().find(built_in::unknown) &&
        (take_over_call(leg) || handle_feature_request(leg, leg.setup().facilities) ||
         handle_service_call(leg.pbx(), leg, setup, leg.setup().facilities)))
        return;
    call_attempt::begin(leg, {std::move(setup), clone_facilities(leg.setup().facilities)})
        .collect_digits();
}

void continue_held_setup(pbx_connector_api& leg, const sig_event_info& digits) {
    const std::unique_ptr<sig_event_setup> setup = std::move(leg.setup().held);
    setup->cdpn = leg.parties().remote.number;
    setup->cdpn.append(digits.cdpn.if_digits());
    setup->dest_email = leg.parties().remote.h323;
    setup->sending_complete |= digits.sending_complete;
    handle_setup(leg, *setup);
}

} // namespace tarv_os
