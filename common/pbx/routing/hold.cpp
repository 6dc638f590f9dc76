#include "common/pbx/routing/hold.h"

#include "common/pbx/legs/pbx_connector_api.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/registrar/peer_systems.h"
#include "common/pbx/routing/pbx_transfering.h"
#include "common/pbx/routing/routed_setup.h"
#include "common/pbx/routing/tone.h"
#include "common/pbx/routing/visible_parties.h"
#include "common/pbx/settings/pbx_settings.h"
#include "common/pbx/users/number_plan.h"
#include "common/pbx/users/pbx_user.h"
#include "common/pbx/users/user_registrations.h"
#include "common/pbx/users/user_table.h"
#include "common/voip/fty/fty_hold.h"

namespace tarv_os {

void connect_media(pbx_connector_api& a, pbx_connector_api& b) {
    const bool a_holds = a.marks().holds_by_pbx, b_holds = b.marks().holds_by_pbx;
    for (pbx_connector_api* leg : {&a, &b})
        if (leg->marks().holds_by_pbx && leg->media().partner())
            leg->media().pause();
    if (a_holds != b_holds)
        return play_music_on_hold(a_holds ? b : a);
    if (!a_holds && !a.play_to_peer() && !b.play_to_peer())
        a.media().join_unpause(b);
}

void begin_media(pbx_connector_api& a, pbx_connector_api& b) {
    const bool both_by_pbx = a.marks().holds_by_pbx && b.marks().holds_by_pbx;
    for (auto [leg, other] : {std::pair(&a, &b), std::pair(&b, &a)})
        if (leg->state().has(call_flag::holding) && !both_by_pbx)
            other->xmit_fty(leg->marks().last_request == hold_request::hold
                                ? event(fty_event_remote_hold{})
                                : event(fty_event_hold_notify{}));
    connect_media(a, b);
}

bool hold(pbx_connector_api& leg) {
    pbx_connector_api* peer = leg.links().peer();
    if (!peer || leg.state().has(call_flag::holding))
        return false;
    peer->xmit_fty(fty_event_hold_notify{});
    play_music_on_hold(*peer);
    leg.marks().holds_by_pbx = true;
    leg.state().set_flag(call_flag::holding, true);
    return true;
}

void end_hold(pbx_connector_api& leg) {
    end_hold(leg, leg.links().peer());
}

static void end_former_hold(pbx_connector_api& leg, pbx_connector_api* held) {
    const former_hold left = std::exchange(leg.marks().left_on_hold, former_hold::none);
    if (held && left != former_hold::none)
        held->xmit_fty(left == former_hold::requested ? event(fty_event_remote_retrieve{})
                                                      : event(fty_event_retrieve_notify{}));
}

void end_former_hold(pbx_connector_api& leg) {
    end_former_hold(leg, leg.links().peer());
}

void end_hold(pbx_connector_api& leg, pbx_connector_api* held) {
    end_former_hold(leg, held);
    if (!leg.state().has(call_flag::holding))
        return;
    leg.marks().holds_by_pbx = false;
    const bool was_asked = leg.marks().last_request == hold_request::hold;
    if (was_asked)
        leg.marks().last_request = hold_request::retrieve;
    if (held)
        held->xmit_fty(was_asked ? event(fty_event_remote_retrieve{})
                                 : event(fty_event_retrieve_notify{}));
    leg.state().set_flag(call_flag::holding, false);
}

void forget_hold(pbx_connector_api& leg) {
    const bool was_asked =
        std::exchange(leg.marks().last_request, hold_request::none) == hold_request::hold;
    if (leg.marks().holds_by_pbx)
        return;
    if (was_asked || leg.state().has(call_flag::holding))
        leg.marks().left_on_hold = was_asked ? former_hold::requested : former_hold::notified;
    leg.state().set_flag(call_flag::holding, false);
}

void retrieve(pbx_connector_api& leg) {
    if (!leg.state().has(call_flag::holding))
        return;
    end_hold(leg);
    if (pbx_connector_api* peer = leg.links().peer())
        connect_media(leg, *peer);
}

// True for the result of a hold or retrieval that a former peer requested, or that the PBX
// requested when that peer left. The present peer's stack would take it for the result of its own
// request, and then have the wrong hold state.
static bool is_for_former_peer(const pbx_connector_api& leg, const event& facility) {
    const pbx_connector_api* peer = leg.links().peer();
    if (!peer)
        return false;
    const hold_request asked = peer->marks().last_request;
    return (facility.is<fty_event_remote_hold_result>() && asked == hold_request::none) ||
           (facility.is<fty_event_remote_retrieve_result>() && asked != hold_request::retrieve);
}

// Some phones answer a hold by holding, too. If an application already holds the call, the peer has
// been notified, and a second hold would end its music. So answer the phone here, and let it
// retrieve the call.
bool handle_hold(pbx_connector_api& leg, const event& facility) {
    const bool asks = facility.is<fty_event_remote_hold, fty_event_remote_retrieve>();
    const bool holds = facility.is<fty_event_remote_hold, fty_event_hold_notify>();
    if (!asks && !holds && !facility.is<fty_event_retrieve_notify>())
        return is_for_former_peer(leg, facility);
    leg.marks().left_on_hold = former_hold::none;
    leg.marks().has_held |= holds;
    if (!holds)
        pbx_transfering::party_retrieved(leg);
    if (!leg.marks().holds_by_pbx) {
        if (asks)
            leg.marks().last_request = holds ? hold_request::hold : hold_request::retrieve;
        leg.state().set_flag(call_flag::holding, holds);
        return false;
    }
    if (asks)
        leg.xmit_fty(holds ? event(fty_event_remote_hold_result{})
                           : event(fty_event_remote_retrieve_result{}));
    if (!holds)
        retrieve(leg);
    return true;
}

void pbx_connector_api::hold_request() {
    if (hold(*this))
        media_.pause();
}

void pbx_connector_api::retrieve_request() {
    pbx_transfering::party_retrieved(*this);
    retrieve(*this);
}

// Calls the source of music: the first that exists of an endpoint registered as `_MOH_`, the source
// in the options, and the device's own source.
static route_result call_music(pbx_connector_api& caller) {
    pbx_api& pbx = caller.pbx();
    sig_event_setup setup = routed_setup::of_party_at(caller).setup;
    setup.sending_complete = true;
    pbx_user* music = pbx.users().find(built_in::moh);
    if (const pbx_registration* source = music ? music->registrations().first() : nullptr)
        return pbx.router().call_registration(caller, *source, std::move(setup));
    if (!music || !pbx.settings().moh_h323)
        return pbx.router().call_tone_source(caller, std::move(setup));
    setup.dest_email = pbx.settings().moh_h323;
    return pbx.router().route(*music, caller, std::move(setup));
}

// Returns true if the leg leads to a conference, here or at another PBX. A conference gets no music
// on hold, because all its members would hear it.
static bool is_conference(const pbx_connector_api& leg) {
    const pbx_user* user = leg.user();
    if (leg.marks().is_conference || !user || !leg.pbx().peers().is_pbx(*user))
        return leg.marks().is_conference;
    const endpoint_addr& party = leg.parties().own;
    const pbx_user* object = dialled_by(*user, party.number, party.h323).object;
    return object && object->record().pseudo_type() == "conference";
}

void play_music_on_hold(pbx_connector_api& leg) {
    if (leg.marks().plays_tone || is_conference(leg) || !leg.media().end().is_media_end() ||
        !play_tone(leg, tone_kind::music_on_hold, call_music))
        leg.media().pause();
}

} // namespace tarv_os
