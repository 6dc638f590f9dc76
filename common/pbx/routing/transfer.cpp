#include "common/pbx/routing/transfer.h"

#include "common/pbx/legs/leg_table.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/registrar/peer_systems.h"
#include "common/pbx/registrar/registrar.h"
#include "common/pbx/routing/call_attempt.h"
#include "common/pbx/routing/call_flow.h"
#include "common/pbx/routing/hold.h"
#include "common/pbx/routing/joining.h"
#include "common/pbx/routing/pbx_transfering.h"
#include "common/pbx/routing/visible_parties.h"
#include "common/pbx/users/user_calls.h"

namespace tarv_os {

namespace {

// Nobody answers for a parked party. If the call moved on, it could end up parked at both ends.
bool is_parked(const pbx_connector_api& party) {
    return party.state().is_parked() || party.marks().is_parked_elsewhere;
}

// The peer of a leg, if its call can be transferred.
pbx_connector_api* party_to_transfer(const pbx_connector_api& leg) {
    pbx_connector_api* party = leg.links().peer();
    const bool settled = party && !leg.released() && !party->released() && !is_parked(*party) &&
                         !pbx_transfering::of(leg) && !pbx_transfering::of(*party);
    return settled ? party : nullptr;
}

// Both legs belong to one call, which has come back to the user here or through another PBX.
bool are_one_call(const pbx_connector_api& leg, const pbx_connector_api& other) {
    const pbx_connector_api& party = *leg.links().peer();
    const call_identifier& call = leg.ids().call;
    return &party == &other || (party.user() && leg.pbx().peers().is_pbx(*party.user()) &&
                                call != call_identifier{} && call == other.ids().call);
}

bool can_transfer(const pbx_connector_api& leg, const pbx_connector_api& other) {
    const pbx_connector_api* party = party_to_transfer(leg);
    if (!party || &other == &leg || are_one_call(leg, other) || other.released())
        return false;
    const pbx_connector_api* far = other.links().far_leg();
    if (far && never_hangs_up(*party) && never_hangs_up(*far))
        return false;
    // A call for signalling only, such as a subscription, would hear music for ever.
    const auto only_signals = [](const pbx_connector_api& end) {
        return !end.marks().has_media && !end.marks().is_ordinary;
    };
    if (far && only_signals(*far) != only_signals(*party))
        return false;
    if (const pbx_connector_api* target = party_to_transfer(other))
        return may_join(*party, target->user());
    // A party that has disconnected, but still sends an announcement, won't answer.
    const auto rings = [](const pbx_connector_api* called_leg) {
        return !called_leg->released() && !called_leg->state().is(call_state::disconnect_received);
    };
    return !other.links().peer() && call_attempt::of(other) &&
           std::ranges::any_of(other.links().called_legs(), rings) &&
           may_join(*party, other.links().far_leg()->user());
}

// If nobody answers a transferred call between people, the transferring user is called back.
void follow_call(pbx_connector_api& transferring) {
    const pbx_connector_api* party = transferring.links().peer();
    if (party && transferring.user() && transferring.marks().is_ordinary && still_rings(*party))
        pbx_transfering::follow(transferring);
}

void leave_call(pbx_connector_api& transferring) {
    end_hold(transferring);
    // Otherwise the party's next offer would go to this leg, which no longer answers. But an
    // announcement must end with this leg, because it never gives up calling.
    if (pbx_connector_api* party = transferring.links().peer();
        party && !party->marks().plays_tone &&
        party->media().partner() == &transferring.media().end())
        transferring.media().unjoin();
    transferring.links().set_peer(nullptr);
    transferring.xmit(sig_event_rel{.transfer = true});
}

// The party takes over the caller's ringing call.
void transfer_ringing(pbx_connector_api& party, pbx_connector_api& caller) {
    if (call_attempt* own = call_attempt::of(party))
        own->end();
    if (call_attempt* attempt = call_attempt::of(caller))
        attempt->hand_to(party);
    for (pbx_connector_api* ringing : party.links().called_legs()) {
        set_remote_party(*ringing, party);
        send_ct_complete(*ringing, transfer_end::secondary);
        ringing->state().report_new_party();
    }
}

// Sends the leg's call to a new destination. If that works, the leg leaves its old peer.
template <class Way>
bool move_call(pbx_connector_api& leg, Way go) {
    if (leg.released() || is_parked(leg)) // no party is left to move
        return false;
    pbx_connector_api* const former = pbx_transfering::of(leg) ? nullptr : leg.links().peer();
    const endpoint_addr remote = leg.parties().remote;
    call_attempt* const under_way = call_attempt::of(leg);
    call_attempt& attempt =
        under_way ? *under_way : call_attempt::begin(leg, routed_setup::of_party_at(leg));
    if (!go(attempt)) {
        leg.parties().remote = remote;
        if (!under_way)
            attempt.end();
        return false;
    }
    // A parked caller waits there until somebody answers. A conference has already answered, and
    // has taken the caller from there.
    const bool waits_there = former && former->state().is_parked() && former->links().peer();
    if (former && !waits_there) {
        follow_call(*former);
        leave_call(*former);
        release_if_alone(leg);
    }
    return true;
}

// Gives a leg a transfer identity, which is valid for ten seconds and for one use.
class transfer_identity final : public pbx_intercept {
public:
    explicit transfer_identity(pbx_connector_api& leg)
        : book_(leg.pbx().router().transfers()), timer_(leg.pbx(), [this] { end(); }) {
        for (unsigned tries = 0; tries < last_number && !identity_; ++tries) {
            book_.last_identity = book_.last_identity % last_number + 1;
            if (const uint32_t next = from_number(book_.last_identity);
                book_.identified.emplace(next, leg.id()).second)
                identity_ = next;
        }
        extend();
    }

    uint32_t identity() const { return identity_; } // 0 if all identities are in use
    void extend() { timer_.start(10 * ticks_per_second); }
    void end() {
        book_.identified.erase(identity_);
        timer_.stop_receiving();
        remove();
    }

private:
    // Applications use "0000" and "9999" for a transfer that names no call.
    static constexpr unsigned last_number = 9998;

    // Four digits, the first in the lowest byte.
    static uint32_t from_number(unsigned number) {
        uint32_t identity = 0;
        for (int place = 0; place < 4; ++place, number /= 10)
            identity = identity << 8 | ('0' + number % 10);
        return identity;
    }

    void leg_ended(pbx_connector_api&) override { end(); }

    call_router::transfer_book& book_;
    uint32_t identity_ = 0;
    pbx_timer timer_;
};

pbx_connector_api* identified_leg(pbx_api& pbx, uint32_t identity) {
    const auto& identified = pbx.router().transfers().identified;
    const auto found = identified.find(identity);
    return found == identified.end() ? nullptr : pbx.legs().find(found->second);
}

// A phone may have lines for several users, all registered from the same address. Any other phone
// could have guessed the identity of a call.
bool belong_to_one_phone(pbx_connector_api& leg, pbx_connector_api& other) {
    const registrar& phones = leg.pbx().registrations();
    const pbx_registration *const line = phones.find(leg.owner().registration()),
                                  *const other_line = phones.find(other.owner().registration());
    return line && other_line && line->endpoint().addr == other_line->endpoint().addr;
}

} // namespace

bool transfer(pbx_connector_api& leg, pbx_connector_api& other) {
    if (!can_transfer(leg, other))
        return false;
    pbx_connector_api &party = *leg.links().peer(), *target = other.links().peer();
    if (!target) {
        transfer_ringing(party, other);
        follow_call(leg);
    }
    for (pbx_connector_api* joined : {&party, target})
        if (joined)
            joined->intercepts().notify(&pbx_intercept::add_party, "ct",
                                        address_seen_by(leg, joined->user()));
    leave_call(leg);
    leave_call(other);
    if (target)
        connect_transferred(party, *target);
    release_if_alone(party);
    return true;
}

bool redirect(pbx_connector_api& leg, pbx_user& by, const sig_party& target,
              std::vector<event> facilities) {
    // Clients and applications move the user's party, a wake-up call moves the user's own phone.
    const pbx_connector_api* const far = leg.links().far_leg();
    const pbx_connector_api& ordering = far && leg.user() != &by ? *far : leg;
    return move_call(leg, [&](call_attempt& attempt) {
        return attempt.dial(by, ordering, target, std::move(facilities));
    });
}

bool move_to_phones(pbx_connector_api& leg, pbx_user& user, std::vector<event> facilities) {
    return move_call(leg, [&](call_attempt& attempt) {
        return attempt.call_phones(user, std::move(facilities));
    });
}

// ---- Requests from an endpoint

// A phone whose user presses the key twice uses the first identity that it gets, so both requests
// get the same one.
void transfer_identify(pbx_connector_api& leg) {
    auto* identity = leg.intercepts().find<transfer_identity>();
    if (identity)
        identity->extend();
    else
        identity = &leg.intercepts().make<transfer_identity>(leg);
    const sig_party party = shown_party(leg.pbx(), leg.parties().remote, leg.user());
    leg.xmit_fty(fty_event_ct_identify_result{
        .id = identity->identity(), .rerouting = party.number, .name = party.name});
}

pbx_connector_api* take_identified_leg(const pbx_connector_api& asking, uint32_t identity) {
    pbx_connector_api* leg = identified_leg(asking.pbx(), identity);
    if (leg)
        leg->intercepts().find<transfer_identity>()->end();
    return leg;
}

void refuse_transfer(pbx_connector_api& leg, uint8_t cause) {
    using result = fty_event_ct_initiate_result;
    leg.xmit_fty(result{.error = result::establishment_failure, .cause = cause});
}

// The leg of another call by the same phone, in which the target of a transfer already rings. A
// phone may ask for the transfer first and then end that call, so a new call would find the target
// busy. Over a line, the other call may be another caller's.
static pbx_connector_api* leg_that_rings_at(pbx_connector_api& leg, const sig_party& target) {
    const auto calls_target = [&](pbx_connector_api* each) {
        const party_number& dialled = each->parties().remote.number;
        return !each->links().peer() && dialled.digit_count() &&
               dialled.digits() == target.number.digits() &&
               each->owner().registration() == leg.owner().registration() &&
               can_transfer(leg, *each);
    };
    if (leg.user()->kind() != user_kind::user)
        return nullptr;
    const std::vector<pbx_connector_api*> legs = leg.user()->calls().legs();
    const auto found = std::ranges::find_if(legs, calls_target);
    return found == legs.end() ? nullptr : *found;
}

void transfer_initiate(pbx_connector_api& leg, const fty_event_ct_initiate& request) {
    const sig_party target{request.rerouting, request.name};
    pbx_connector_api* const party = leg.links().peer();
    if (pbx_transfering* under_way = party ? pbx_transfering::of(*party) : nullptr;
        under_way && under_way->take_repetition(leg, target))
        return;
    if (!leg.user() || !party_to_transfer(leg) || !leg.state().was_connected())
        return refuse_transfer(leg, cause_facility_rejected);
    pbx_connector_api* other = identified_leg(leg.pbx(), request.id);
    if (other && (other->user() == leg.user() || belong_to_one_phone(leg, *other)))
        take_identified_leg(leg, request.id);
    else
        other = leg_that_rings_at(leg, target);
    if (!other)
        return pbx_transfering::begin(leg, target, request.id);

    if (!can_transfer(leg, *other))
        return refuse_transfer(leg, cause_facility_rejected);
    leg.xmit_fty(fty_event_ct_initiate_result{});
    transfer(leg, *other);
}

} // namespace tarv_os
