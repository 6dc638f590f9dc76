// Shows a subscriber the calls of the watched user as group indications (H.450.5), as far as the
// subscriber's rights allow.
#include "common/pbx/legs/facility_list.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/routing/visible_parties.h"
#include "common/pbx/users/number_plan.h"
#include "common/pbx/watch/subscription.h"
#include "common/voip/fty/fty_hold.h"

namespace tarv_os {
namespace {

uint32_t indicated_call_type(const pbx_connector_api& leg) {
    using shown = fty_event_cp_group_indication_on;
    if (leg.marks().indication)
        return leg.marks().indication;
    return leg.state().is_parked()    ? shown::parked_call
           : leg.state().is_ringing() ? shown::alerting_call
                                      : shown::other_call;
}

class dialog_subscription final : public subscription, pbx_dialog_info {
public:
    void start() {
        read_subscription(leg()->setup().facilities);
        subscription::start(make_dialog_monitor(*leg()->user(), *this, request_of_call()));
    }

private:
    // A call that rings at several phones of a user has a leg for each, and is shown once.
    using dialog_key = std::pair<call_identifier, const pbx_user*>;

    class leg_watch final : public pbx_intercept {
    public:
        leg_watch(dialog_subscription& subscriber, dialog_key key)
            : subscriber_(subscriber), key_(key) {}

    private:
        void new_state(uint16_t, const char*, bool) override { subscriber_.indicate(key_); }
        void leg_ended(pbx_connector_api& ended) override { subscriber_.dialog_deleted(ended); }

        dialog_subscription& subscriber_;
        const dialog_key key_;
    };

    struct watched_leg {
        dialog_key key;
        leg_watch* watch; // removes this entry when its leg ends
    };

    struct dialog {
        std::vector<const pbx_connector_api*> legs;
        std::optional<fty_event_cp_group_indication_on> shown;
    };

    void read_subscription(const std::vector<event>& facilities) {
        if (const auto* subscribe = find_facility<fty_event_dialog_info_subscribe>(facilities))
            wants_calls_ = !subscribe->off;
    }
    void on_facilities(const std::vector<event>& facilities) override {
        read_subscription(facilities);
        members_wanted_changed();
    }
    bool wants_calls() const override { return wants_calls_; }

    void monitor_state(const endpoint_addr& target, bool up, uint32_t rights) override {
        rights_ = rights;
        connect_or_release(target, up, rights);
    }

    void set_flags(uint32_t rights) override {
        rights_ = rights;
        send_rights(rights);
        for (auto at = dialogs_.begin(); at != dialogs_.end();) {
            const dialog_key key = at->first;
            indicate(key);
            at = dialogs_.upper_bound(key);
        }
    }

    void dialog_added(pbx_connector_api& added, bool) override {
        const dialog_key key(added.ids().call, added.user());
        dialogs_[key].legs.push_back(&added);
        watched_[&added] = {key, &added.intercepts().make<leg_watch>(*this, key)};
        indicate(key);
    }

    void dialog_deleted(pbx_connector_api& deleted) override {
        const auto known = watched_.extract(&deleted);
        if (!known)
            return;
        const dialog_key key = known.mapped().key;
        known.mapped().watch->remove();
        std::erase(dialogs_[key].legs, &deleted);
        indicate(key);
    }

    void leg_ended(pbx_connector_api& ended) override {
        subscription::leg_ended(ended);
        dialogs_.clear();
        for (const auto& [watched, known] : std::exchange(watched_, {}))
            known.watch->remove();
    }

    static bool has_call(const pbx_connector_api& leg) {
        return !leg.released() && !leg.state().is(call_state::idle) &&
               !leg.state().is(call_state::disconnect_sent) &&
               !leg.state().is(call_state::disconnect_received);
    }

    // The leg whose call state is the most advanced.
    const pbx_connector_api* leg_to_show(const dialog& call) const {
        if (!(rights_ & (pbx_right::dialog | pbx_right::ids | pbx_right::on_the_phone)))
            return nullptr;
        const pbx_connector_api* best = nullptr;
        for (const pbx_connector_api* each : call.legs)
            if (has_call(*each) && (!best || each->state().code() > best->state().code()))
                best = each;
        return best;
    }

    fty_event_cp_group_indication_on indication_of(const pbx_connector_api& shown) const {
        pbx_api& pbx = shown.pbx();
        const pbx_user& user = *shown.user();
        const sig_party member = user_seen_by(user, leg()->user());
        const endpoint_addr remote = remote_seen_by(shown, leg()->user());
        const bool names = (rights_ & pbx_right::ids) && !is_withheld(pbx, remote.number);
        return {.call_id = shown.ids().call,
                .call_type = indicated_call_type(shown),
                .member = member,
                .parked_calling = names ? party_of(remote) : sig_party(),
                .parked_to_alerting = member,
                .park_position = static_cast<uint32_t>(shown.marks().line_index),
                .inbound_call = shown.state().to_endpoint(),
                .sig_call_state = shown.state().call_flags(),
                .to_retrieve_name = !names              ? text()
                                    : remote.dn.empty() ? remote.cn
                                                        : remote.dn};
    }

    void indicate(const dialog_key& key) {
        const auto found = dialogs_.find(key);
        if (found == dialogs_.end() || !leg()->user())
            return;
        dialog& call = found->second;
        const pbx_connector_api* best = leg_to_show(call);
        const auto now = best ? std::optional(indication_of(*best)) : std::nullopt;
        const auto before = std::exchange(call.shown, now);
        if (call.legs.empty())
            dialogs_.erase(found);
        if (now && !(before && looks_the_same(*before, *now)))
            leg()->xmit_fty(*now);
        else if (before && !now)
            end_display(key.first, before->member);
    }

    // Phones identify a call by its id, so this also ends the display of the group's other members
    // in the same call. Those who stay in it are shown again. If one of them talks, the phones that
    // still ring are about to stop, and aren't shown.
    void end_display(const call_identifier& call_id, const sig_party& member) {
        leg()->xmit_fty(fty_event_cp_group_indication_off{.call_id = call_id, .member = member});
        std::vector<fty_event_cp_group_indication_on> talking, ringing;
        for (auto at = dialogs_.lower_bound({call_id, nullptr});
             at != dialogs_.end() && at->first.first == call_id; ++at) {
            const pbx_connector_api* stays = leg_to_show(at->second);
            const pbx_connector_api* far = stays ? stays->links().far_leg() : nullptr;
            if (stays && at->second.shown && (!far || has_call(*far)))
                (stays->state().was_connected() ? talking : ringing).push_back(*at->second.shown);
        }
        for (const fty_event_cp_group_indication_on& each : talking.empty() ? ringing : talking)
            leg()->xmit_fty(each);
    }

    static bool looks_the_same(const fty_event_cp_group_indication_on& a,
                               const fty_event_cp_group_indication_on& b) {
        // Phones aren't notified when a setup is only acknowledged.
        const auto state = [](uint32_t word) {
            return call_state_in(word) == call_state::incomplete ? word - 1 : word;
        };
        return state(a.sig_call_state) == state(b.sig_call_state) && a.call_type == b.call_type &&
               a.parked_calling == b.parked_calling;
    }

    uint32_t rights_ = 0;
    bool wants_calls_ = true;
    std::map<dialog_key, dialog> dialogs_;
    std::map<const pbx_connector_api*, watched_leg> watched_;
};

} // namespace

void subscribe_to_dialogs(pbx_connector_api& leg) {
    leg.intercepts().make<dialog_subscription>().start();
}

} // namespace tarv_os
