// A call from its first digit to its answer.
#pragma once

#include "common/pbx/legs/pbx_connector_api.h"
#include "common/pbx/pbx_timer.h"
#include "common/pbx/routing/call_router.h"
#include "common/pbx/routing/forwarding.h"
#include "common/pbx/routing/reply_timers.h"
#include "common/pbx/routing/routed_setup.h"
#include "common/pbx/users/pbx_user.h"

namespace tarv_os {

class pbx_fork;

// ---- Number filters. A filter checks the number that its user dials, again after each digit.

// Name of the filter for the user's calls on that leg; empty if there is none.
std::string_view filter_at(const pbx_connector_api& leg, const pbx_user& user);
// The number to be checked. If the user calls a party by its name, it is the one that the user
// could dial instead.
party_number dialled_number(const pbx_user& by, const sig_party& party);

// An intercept on the calling leg that ends when the call is answered. It outlasts a refusal, so
// that another intercept may still send the call elsewhere.
class call_attempt final : public pbx_intercept {
public:
    MEM_CLASS(call_attempt, "call_attempt")

    static call_attempt* of(const pbx_connector_api& leg);
    // Replaces the leg's current attempt, if any.
    static call_attempt& begin(pbx_connector_api& leg, routed_setup routed);
    call_attempt(pbx_connector_api& leg, routed_setup routed);

    // ---- Destinations. On success, the legs that rang before are released.

    route_result dial(pbx_user& by); // calls the party named in the setup, if the filter allows
    // Calls a party for the user at `ordering`, whose phone may be exempt from the filter.
    route_result dial(pbx_user& by, const pbx_connector_api& ordering, const sig_party& target,
                      std::vector<event> more_facilities);
    route_result call(pbx_user& object);
    // Rings only the user's phones, without forks and diversions.
    route_result call_phones(pbx_user& user, std::vector<event> more_facilities = {});
    // Like any call to the user, with forks and diversions, but the user's phones ring even if all
    // calls are diverted.
    route_result call_back(pbx_user& user, std::vector<event> more_facilities);
    route_result divert(pbx_user& by, const sig_party& target, diversion_kind kind);
    // Dials for the leg's own endpoint, which may send further digits. A refusal releases the leg.
    void collect_digits();

    // ---- Events during the attempt

    bool add_digits(sig_event_info& info); // true: the called legs need the digits, too
    void called_leg_proceeds(const pbx_connector_api& called_leg); // (re)starts the no-reply time
    // Like called_leg_proceeds(), but doesn't restart the no-reply time.
    void called_leg_rings(const pbx_connector_api& called_leg) {
        if (!reply_timers_.contains(called_leg.id()))
            called_leg_proceeds(called_leg);
    }
    // The caller's phone gets a name with the ringing, and shows it until it gets another one.
    void caller_sees_name(const pbx_connector_api& of) {
        named_leg_ = of.id();
        named_party_ = of.parties().own;
    }
    bool caller_sees_other_name(const pbx_connector_api& than) const {
        return named_leg_ && named_leg_ != than.id() && !named_party_.equal(than.parties().own);
    }
    enum class network_reply : uint8_t { diverts, refuses };
    // The outside line answers a request to divert the call. If it refuses, the PBX diverts the
    // call itself. Returns false if there was no request.
    bool network_answers(network_reply reply);
    // The endpoint of a called leg asks to divert the call.
    route_result deflect(pbx_connector_api& called_leg, const sig_party& target,
                         diversion_kind kind);
    // Returns true if the call continues at another party. Otherwise `cause` may have been replaced
    // by a more fitting cause.
    bool continue_after_failure(const pbx_connector_api& called_leg, cause_ie& cause);
    // `transferred` becomes the calling leg, also of the legs that ring.
    void hand_to(pbx_connector_api& transferred);
    // Call this when the caller is another party: legs placed later then show the new caller.
    void caller_changed() { routed_.set_calling(caller()); }
    const routed_setup& routed() const { return routed_; }
    // True if the user's calls go on to an outside line when the user declines or doesn't answer.
    bool may_go_on_to_line() const;
    bool has_delayed_forks() const { return !called_.delayed_forks.empty(); }
    void end();

private:
    // How a user is called. As a `fork`, the user rings in parallel to the user who has the fork,
    // and the called user's own forks and no-reply time don't apply. Called `back`, the user's
    // phones ring even if all calls are diverted.
    enum class branch : uint8_t { main, fork, phones_only, back };
    enum class digits : uint8_t { complete, collected_here, passed_on };
    struct requested_diversion {
        user_ref by;
        sig_party target;
        diversion_kind kind;
        routed_setup routed;
    };
    struct delayed_fork {
        uint64_t id;
        uint32_t delay; // remaining seconds
    };
    // The party that is being called. Restored if the call can't be sent elsewhere.
    struct called_party {
        user_ref user; // diversions and forks of this user apply
        // The user whose call was picked up, and whose no-reply rule still applies.
        user_ref picked_from;
        std::vector<delayed_fork> delayed_forks; // forks that don't ring yet, the earliest first
        // Phones that rang as forks and have deflected the call, by their registration, each with
        // the new party.
        std::vector<std::pair<context_t, sig_party>> deflected;
        bool found_busy = false; // a phone or fork was busy, so the caller hears that
        bool refuses = false;    // the user was busy or declined, so no fork rings early
        std::optional<requested_diversion> asked_network; // the line was asked to divert the call
    };
    // Legs that fail while others are still being placed are handled when all have been placed.
    struct placement {
        std::vector<pbx_connector_api*> former_legs; // ring until others have been placed
        bool has_lost_a_leg = false;
    };

    void new_state(uint16_t flags, const char* message, bool repeat) override;
    void leg_ended(pbx_connector_api&) override { end(); }

    // Defined in call_attempt.cpp
    template <class Way>
    route_result replace_called_legs(Way place, const cause_ie& cause_for_former = {});
    routed_setup with(std::vector<event> more_facilities) const;
    route_result call_user(pbx_user& user, std::vector<event> more_facilities, branch on);
    route_result deflect_fork(pbx_connector_api& fork, const sig_party& target,
                              diversion_kind kind);
    void wait_for_network();
    void on_incomplete();
    uint32_t no_reply_time(const pbx_user& user) const;
    void on_no_reply();
    void ring_remaining_forks();
    bool call_original_user();
    bool divert_after_failure(pbx_user& user, cause_ie& cause);
    void stop_ringing();

    // Defined in call_attempt_reach.cpp
    route_result look_up(pbx_user& by, std::string_view filter, routed_setup routed, branch on);
    // `leg_owner` is the called object or, if that is at another PBX, the object of that PBX.
    bool rings_already(const pbx_user& leg_owner, const sig_event_setup& setup) const;
    bool keeps_coming_back(const pbx_user& leg_owner, const sig_event_setup& setup,
                           branch on) const;
    route_result reach(pbx_user& object, routed_setup routed, branch on);
    route_result reach_other_pbx(pbx_user& object, pbx_user& through, routed_setup routed);
    std::optional<route_result> offer_to_object(pbx_user& object, routed_setup& routed);
    std::optional<route_result> follow_rule(pbx_user& user, diversion_kind kind,
                                            const routed_setup& routed, branch on);
    route_result forward(pbx_user& by, const sig_party& target, diversion_kind kind,
                         routed_setup routed, branch on);
    route_result ring(pbx_user& user, routed_setup routed, branch on);
    bool ring_endpoints(pbx_user& user, const routed_setup& routed);
    bool place(const pbx_registration& endpoint, const pbx_user& called, routed_setup routed);
    bool goes_in_circles(const pbx_user& user, const routed_setup& routed) const;
    bool ring_forks(pbx_user& user, const routed_setup& routed, bool busy, bool phones_ring);
    bool ring_fork(pbx_fork& fork, routed_setup routed, uint32_t delay = 0, bool busy = false);
    void ring_next_forks();
    void wait_for_next_forks();

    pbx_connector_api& caller() const { return *caller_; }
    pbx_user* callee() const { return called_.user ? called_.user : called_.picked_from; }

    pbx_api& pbx_;
    pbx_connector_api* caller_; // unlike leg(), still set after end()
    routed_setup routed_;       // setup for the party that is being called now
    digits digits_ = digits::complete;
    party_number dialled_; // the number that the caller's filter checks
    called_party called_;
    placement* placing_ = nullptr; // null: all legs have been placed
    bool may_ask_network_ = true;  // to divert the call
    uint32_t named_leg_ = 0;       // the id of the called leg whose party the caller's phone names
    endpoint_addr named_party_;
    pbx_timer incomplete_timer_; // limits the wait for digits, or for the network to divert
    reply_timers reply_timers_;
    pbx_timer fork_timer_;
};

} // namespace tarv_os
