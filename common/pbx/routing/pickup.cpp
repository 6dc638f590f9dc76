#include "common/pbx/routing/pickup.h"

#include "common/os/debug.h"
#include "common/pbx/legs/facility_list.h"
#include "common/pbx/legs/leg_table.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/registrar/peer_systems.h"
#include "common/pbx/routing/hold.h"
#include "common/pbx/routing/joining.h"
#include "common/pbx/routing/pbx_transfering.h"
#include "common/pbx/routing/transfer.h"
#include "common/pbx/routing/visible_parties.h"
#include "common/pbx/users/group_peers.h"
#include "common/pbx/users/number_plan.h"
#include "common/pbx/users/user_calls.h"
#include "common/pbx/users/user_registrations.h"
#include "common/pbx/users/user_watchers.h"
#include "common/voip/fty/fty_hold.h"

namespace tarv_os {

// ---- Park

// The leg of a user at whom a call is parked: the peer of the parked party.
class pbx_parked final : public pbx_connector_api {
public:
    MEM_CLASS(pbx_parked, "pbx_parked")

    pbx_parked(pbx_user& at, int32_t position) : pbx_connector_api(at.pbx()) {
        parties().own = at.address();
        marks() = {.has_media = true, .is_ordinary = true, .line_index = position};
        state().set_parked();
    }

private:
    void on_xmit(event& e) override {
        state().update(e, std::nullopt); // keeps the cause for the parked party
        if (e.is<sig_event_disc, sig_event_rel>())
            end();
    }
    bool play_to_peer() override {
        if (pbx_connector_api* party = links().peer())
            play_music_on_hold(*party);
        return true;
    }
};

std::optional<int32_t> find_park_position(const pbx_connector_api& leg, const pbx_user& at,
                                          int32_t wanted) {
    const pbx_connector_api* party = leg.links().peer();
    if (!party || party->released() || leg.released() || !party->state().was_connected() ||
        pbx_transfering::of(*party) || at.ending())
        return std::nullopt;
    if (party->marks().plays_tone) // an announcement would never hang up
        return std::nullopt;
    // Another PBX serves the user, and wouldn't know of the call.
    if (at.registrations().empty() && at.pbx().peers().resolve_object(at))
        return std::nullopt;
    // No user would be left in a call that is parked at both ends.
    if (party->marks().is_parked_elsewhere)
        return std::nullopt;

    std::set<int32_t> taken;
    for (const pbx_connector_api* other : at.calls().legs())
        if (other->state().is_parked())
            taken.insert(other->marks().line_index);
    if (wanted >= 0)
        return taken.contains(wanted) ? std::nullopt : std::optional(wanted);
    int32_t lowest = 0;
    while (taken.contains(lowest))
        ++lowest;
    return lowest;
}

pbx_connector_api* park(pbx_connector_api& leg, pbx_user& at, int32_t position) {
    const std::optional<int32_t> free = find_park_position(leg, at, position);
    if (!free)
        return nullptr;
    pbx_connector_api& party = *leg.links().peer();
    pbx_parked& parked = at.pbx().legs().make<pbx_parked>(at, *free);
    const bool at_own_phone = leg.user() == &at;
    // As with a call, the phone stays at this PBX until the party is retrieved.
    parked.owner().set(at, at_own_phone ? leg.owner().registration() : 0);
    parked.set_ids(party.ids());
    parked.parties().replaced_leg = leg.id();

    // In clients, the call moves from the old leg to the new one. A mobile's leg ends as soon as it
    // is released, so clients must be notified of the new leg first.
    const bool ends_at_once = !leg.is_media_end();
    if (ends_at_once) {
        set_remote_party(parked, party);
        parked.owner().add_call({});
    }
    make_peers(party, parked);
    if (!ends_at_once)
        parked.owner().add_call({});
    if (party.links().peer() == &parked && !party.released()) {
        if (party.user() && at.pbx().peers().is_pbx(*party.user()))
            party.xmit_fty(fty_event_cp_park_notify{.party = user_seen_by(at, party.user())});
        connect_media(party, parked);
    }
    return parked.ended() ? nullptr : &parked;
}

// ---- Pickup

// A parked caller who already rings at this user can still be picked up by others.
static bool waits_for(const pbx_user& user, const pbx_connector_api& leg) {
    const pbx_connector_api* caller = leg.links().peer_or_caller();
    if (!leg.user() || !leg.marks().is_ordinary || leg.released() || !caller || caller->released())
        return false;
    if (!leg.state().is_parked())
        return leg.state().is_ringing() && leg.links().calling_leg();
    return std::ranges::none_of(caller->links().called_legs(), [&](const auto* ringing) {
        return ringing->user() == &user && !ringing->released();
    });
}

static std::vector<pbx_connector_api*> pickup_candidates(pbx_user& user,
                                                         const pickup_selector& selector) {
    if (selector.call_id)
        return user.pbx().legs().find_call(*selector.call_id);
    if (selector.at.number.digit_count() || selector.at.name) {
        const pbx_user* at = dialled_by(user, selector.at.number, selector.at.name).object;
        return at ? at->calls().legs() : std::vector<pbx_connector_api*>();
    }
    std::vector<pbx_connector_api*> legs = user.calls().legs();
    std::erase_if(legs, [](const pbx_connector_api* own) { return !own->state().is_parked(); });
    const auto of_others = static_cast<ptrdiff_t>(legs.size());
    for (const pbx_user* other : user.peers().watched())
        std::ranges::copy(other->calls().legs(), std::back_inserter(legs));
    std::ranges::sort(legs.begin() + of_others, legs.end(), {}, &pbx_connector_api::id);
    return legs;
}

pbx_connector_api* find_pickup(pbx_user& user, const pickup_selector& selector) {
    for (pbx_connector_api* leg : pickup_candidates(user, selector))
        if (waits_for(user, *leg) &&
            (selector.position == any_position || selector.position == leg->marks().line_index) &&
            (user.peers().may_pick_up(*leg->user()) || leg->user()->watchers().may_see_calls(user)))
            return leg;
    return nullptr;
}

struct pbx_event_pickup_result {
    static constexpr event_type type{0x2110, "PBX_PICKUP_RESULT"};
    bool ok = false;
};

bool pick_up(pbx_user& user, const pickup_selector& selector) {
    const pbx_connector_api* waiting = find_pickup(user, selector);
    if (!waiting)
        return false;
    pbx_connector_api& caller = *waiting->links().peer_or_caller();
    std::vector<event> facilities = facility_list(fty_event_cp_pick_exe{
        .call_id = waiting->ids().call,
        .picking_up = user_seen_by(user, caller.user()),
        .party_to_retrieve = party_of(address_seen_by(*waiting, caller.user()))});
    if (!move_to_phones(caller, user, std::move(facilities)))
        return false;
    if (selector.withholds_number)
        for (pbx_connector_api* called : caller.links().called_legs())
            called->parties().own.number.set_restricted(true);
    return true;
}

pbx_pickup_req::pbx_pickup_req(pbx_user& user, pbx_pickup_req_info& info,
                               const pickup_selector& selector)
    : serial(user.pbx().own_serial(), "PBX-PICKUP", 0), info_(info) {
    send(*this, pbx_event_pickup_result{pick_up(user, selector)});
}

pbx_pickup_req::~pbx_pickup_req() {
    watch("_pbx_pickup_req");
}

void pbx_pickup_req::serial_event(serial*, event& e) {
    if (const auto* result = e.as<pbx_event_pickup_result>())
        info_.pickup_result(result->ok);
}

} // namespace tarv_os
