#include "common/pbx/routing/pbx_transfering.h"

#include "common/pbx/legs/facility_list.h"
#include "common/pbx/legs/leg_table.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/routing/call_attempt.h"
#include "common/pbx/routing/joining.h"
#include "common/pbx/routing/transfer.h"
#include "common/pbx/routing/visible_parties.h"
#include "common/pbx/users/user_calls.h"
#include "common/voip/fty_event.h"

namespace tarv_os {

namespace {

// Watches a phone for a second after its transfer has failed. Some phones put a party on hold, ask
// for its transfer, and hang up without waiting for the result. DECT users may do so, too, but
// their call lasts until the result. The user then gets the party back, as if the phone had hung up
// before the failure. Without a hold, or if the user does something else first, the hang-up ends
// the call as usual.
class refused_transfer final : public pbx_intercept {
public:
    explicit refused_transfer(pbx_connector_api& transferring)
        : timer_(transferring.pbx(), [this] { end(); }) {
        timer_.start(ticks_per_second);
    }

private:
    bool intercept_recv(event& e) override {
        if (e.is<sig_event_disc, sig_event_rel>())
            pbx_transfering::return_party(*leg());
        if (!comes_without_user(e))
            end();
        return true;
    }
    // The phone may still describe its media, and a DECT radio retrieves the party automatically. A
    // user's own retrieval over H.323 looks the same.
    static bool comes_without_user(const event& e) {
        const auto* carrier = e.as<sig_event_facility>();
        return e.is<sig_event_channels>() ||
               (carrier &&
                std::ranges::all_of(fty_packets_to_events(carrier->facilities),
                                    &event::is<fty_event_remote_retrieve, sig_event_media_info>));
    }
    void leg_ended(pbx_connector_api&) override { end(); }
    void end() {
        timer_.stop_receiving();
        remove();
    }

    pbx_timer timer_;
};

} // namespace

static call_attempt& attempt_for(pbx_connector_api& transferred) {
    return call_attempt::begin(transferred, routed_setup::of_party_at(transferred));
}

pbx_transfering* pbx_transfering::of(const pbx_connector_api& leg) {
    return leg.intercepts().find<pbx_transfering>();
}

pbx_transfering::pbx_transfering(pbx_connector_api& transferring)
    : transferred_(*transferring.links().peer()), transferring_id_(transferring.id()),
      is_withheld_(transferring.parties().own.number.is_restricted()),
      user_(transferring.user()->ref()),
      place_(transferring.pbx().router().transfers().under_way.emplace(user_, this)),
      timer_(transferring.pbx(), [this] { call_back(); }) {}

void pbx_transfering::begin(pbx_connector_api& transferring, const sig_party& target,
                            uint32_t identity) {
    pbx_connector_api& transferred = *transferring.links().peer();
    pbx_user& user = *transferring.user();
    pbx_transfering& made = transferred.intercepts().make<pbx_transfering>(transferring);
    made.target_ = target;
    transferred.intercepts().notify(&pbx_intercept::add_party, "ct",
                                    address_seen_by(transferring, transferred.user()));
    user.calls().transfer_added(transferred);
    if (made.ended_)
        return;
    if (const route_result result =
            attempt_for(transferred).dial(user, transferring, target, made.facilities(identity));
        !result)
        made.failed(result.cause);
}

void pbx_transfering::follow(pbx_connector_api& transferring) {
    pbx_connector_api& transferred = *transferring.links().peer();
    transferred.intercepts().make<pbx_transfering>(transferring);
    transferring.user()->calls().transfer_added(transferred);
}

void pbx_transfering::return_party(pbx_connector_api& transferring) {
    pbx_connector_api* const party = transferring.links().peer();
    if (!party || party->released() || of(*party) || !transferring.user())
        return;
    follow(transferring);
    if (pbx_transfering* made = of(*party))
        made->call_back_later();
}

void pbx_transfering::party_retrieved(const pbx_connector_api& transferring) {
    const pbx_connector_api* const party = transferring.links().peer();
    pbx_transfering* const under_way = party ? of(*party) : nullptr;
    if (!under_way || under_way->transferring_id_ != transferring.id() ||
        !transferring.state().has(call_flag::holding))
        return;
    const std::vector<pbx_connector_api*> called_legs = party->links().called_legs();
    under_way->failed(cause_ie::of(cause_normal));
    unlink_and_release(called_legs);
}

std::vector<event> pbx_transfering::facilities(uint32_t identity) const {
    sig_party by = user_seen_by(*user_, transferred_.user());
    if (is_withheld_)
        by.number.set_restricted(true);
    const endpoint_addr& party = transferred_.parties().own;
    return facility_list(
        fty_event_ct_setup{.id = identity, .transferring = by.number, .name = by.name},
        fty_event_diverting_leg2{.diverting = {by.number, by.name},
                                 .original_called = {party.number, party.h323}});
}

pbx_connector_api* pbx_transfering::transferring_leg() const {
    pbx_connector_api* leg = transferred_.pbx().legs().find(transferring_id_);
    return leg && !leg->released() ? leg : nullptr;
}

bool pbx_transfering::take_repetition(const pbx_connector_api& by, const sig_party& target) {
    const bool repeats = by.id() == transferring_id_ && target == target_;
    requests_ += repeats;
    return repeats;
}

void pbx_transfering::succeeded() {
    end();
    pbx_connector_api* transferring = transferring_leg();
    if (!transferring)
        return;
    transferring->xmit_fty(fty_event_ct_initiate_result{});
    transferring->xmit(sig_event_rel{.transfer = true});
}

void pbx_transfering::failed(const cause_ie& cause, const pbx_connector_api* refusing) {
    if (ended_)
        return;
    if (call_attempt* attempt = call_attempt::of(transferred_))
        attempt->end();
    if (pbx_connector_api* transferring = transferring_leg();
        transferring && transferring == transferred_.links().peer()) {
        set_remote_party(transferred_, *transferring);
        end();
        if (user_ && user_->kind() == user_kind::user && transferring->marks().has_held)
            transferring->intercepts().make<refused_transfer>(*transferring);
        for (unsigned requests = requests_; requests; --requests)
            refuse_transfer(*transferring, cause.value());
        return;
    }
    if (phase_ == phase::calling_target && user_ && user_->kind() == user_kind::user)
        return call_back();
    // A phone that is busy without having rung takes only one call at a time. But if it refuses all
    // calls, the party must not wait for ever.
    constexpr unsigned three_minutes = 90;
    if (phase_ == phase::calling_back && refusing && cause.is(cause_user_busy) &&
        !refusing->state().has_seen(call_message::x_alert) && ++refusals_ < three_minutes)
        return call_back_later();
    end();
    transferred_.release(cause);
}

// A user gets transferred parties back one at a time, the oldest transfer first.
bool pbx_transfering::has_turn() const {
    const auto& all = transferred_.pbx().router().transfers().under_way;
    bool is_older = true;
    for (auto [other, last] = all.equal_range(place_->first); other != last; ++other) {
        is_older = is_older && other != place_;
        const phase now = other->second->phase_;
        if (now == phase::calling_back || (is_older && now == phase::waiting))
            return false;
    }
    return true;
}

void pbx_transfering::call_back() {
    phase_ = phase::waiting;
    if (!user_)
        return failed(cause_ie::of(cause_subscriber_absent));
    if (!has_turn())
        return call_back_later();
    phase_ = phase::calling_back;
    const route_result result = attempt_for(transferred_).call_back(*user_, facilities(0));
    if (!result && result.cause.is(cause_user_busy)) // the user takes no further call now
        call_back_later();
    else if (!result)
        failed(result.cause);
}

void pbx_transfering::call_back_later() {
    phase_ = phase::waiting;
    timer_.start(2 * ticks_per_second);
    transferred_.state().set_flag(call_flag::waiting, true);
}

void pbx_transfering::end() {
    if (std::exchange(ended_, true))
        return;
    transferred_.pbx().router().transfers().under_way.erase(place_);
    timer_.stop_receiving();
    remove();
    transferred_.state().set_flag(call_flag::waiting, false);
    if (user_)
        user_->calls().transfer_removed(transferred_);
}

} // namespace tarv_os
