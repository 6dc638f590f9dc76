#include "common/pbx/routing/hold.h"

#include "common/pbx/legs/pbx_connector_api.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/routing/call_offer.h"
#include "common/pbx/routing/tone.h"
#include "common/pbx/settings/pbx_settings.h"
#include "common/pbx/users/pbx_user.h"
#include "common/pbx/users/user_registrations.h"
#include "common/pbx/users/user_table.h"
#include "common/voip/fty/fty_hold.h"

namespace tarv_os {

// Not by its phone, which sees to its media itself.
static bool is_away(const pbx_connector_api& leg) {
    return leg.marks().held_here && leg.state().has(call_flag::holding);
}

bool hold(pbx_connector_api& leg) {
    pbx_connector_api* peer = leg.links().peer();
    if (!peer || leg.state().has(call_flag::holding))
        return false;
    peer->xmit_fty(fty_event_hold_notify{});
    play_music_on_hold(*peer);
    leg.marks().held_here = true;
    leg.state().set_flag(call_flag::holding, true);
    return true;
}

void end_hold(pbx_connector_api& leg) {
    if (!leg.state().has(call_flag::holding))
        return;
    leg.marks().held_here = false;
    const bool was_asked = std::exchange(leg.marks().asked_to_hold, false);
    if (pbx_connector_api* peer = leg.links().peer())
        peer->xmit_fty(was_asked ? event(fty_event_remote_retrieve{})
                                 : event(fty_event_retrieve_notify{}));
    leg.state().set_flag(call_flag::holding, false);
}

void retrieve(pbx_connector_api& leg) {
    if (!leg.state().has(call_flag::holding))
        return;
    end_hold(leg);
    pbx_connector_api* peer = leg.links().peer();
    if (peer && is_away(*peer)) {
        peer->media().pause();
        play_music_on_hold(leg);
    } else if (peer && peer->state().is_parked()) {
        play_music_on_hold(leg);
    } else if (peer) {
        leg.media().join_unpause(*peer);
    }
}

void pbx_connector_api::hold_request() {
    if (hold(*this))
        media_.pause();
}

void pbx_connector_api::retrieve_request() {
    retrieve(*this);
}

// From a source that has registered for it, from the one that the options name, or from the device.
static route_result call_music(pbx_connector_api& caller) {
    pbx_api& pbx = caller.pbx();
    sig_event_setup setup = call_offer::of_party_at(caller).setup;
    setup.sending_complete = true;
    pbx_user* music = pbx.users().find(built_in::moh);
    if (const pbx_registration* source = music ? music->registrations().first() : nullptr)
        return pbx.router().call_registration(caller, *source, std::move(setup));
    if (!music || !pbx.settings().moh_h323)
        return pbx.router().call_tone_source(caller, std::move(setup));
    setup.dest_email = pbx.settings().moh_h323;
    return pbx.router().route(*music, caller, std::move(setup));
}

void play_music_on_hold(pbx_connector_api& leg) {
    if (leg.marks().plays_tone || leg.marks().is_conference || !leg.media().end().is_media_end() ||
        !play_tone(leg, tone_kind::music_on_hold, call_music))
        leg.media().pause();
}

void begin_media(pbx_connector_api& a, pbx_connector_api& b) {
    for (auto [leg, other] : {std::pair(&a, &b), std::pair(&b, &a)})
        if (is_away(*leg)) {
            other->xmit_fty(fty_event_hold_notify{});
            return play_music_on_hold(*other);
        }
    a.media().join_unpause(b);
}

} // namespace tarv_os
