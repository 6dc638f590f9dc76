// Life of a call attempt: its digits, its timers, and the events of its called legs.
#include "common/pbx/routing/call_attempt.h"

#include "common/pbx/legs/facility_list.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/record/pbx_filter.h"
#include "common/pbx/registrar/peer_systems.h"
#include "common/pbx/routing/call_flow.h"
#include "common/pbx/routing/joining.h"
#include "common/pbx/routing/visible_parties.h"
#include "common/pbx/settings/pbx_settings.h"
#include "common/pbx/users/number_plan.h"
#include "common/voip/fty_event.h"

namespace tarv_os {

static constexpr auto at_first_start = pbx_timer::creation::at_first_start;

call_attempt* call_attempt::of(const pbx_connector_api& leg) {
    return leg.intercepts().find<call_attempt>();
}

call_attempt& call_attempt::begin(pbx_connector_api& leg, routed_setup routed) {
    if (call_attempt* former = of(leg))
        former->end();
    return leg.intercepts().make<call_attempt>(leg, std::move(routed));
}

call_attempt::call_attempt(pbx_connector_api& leg, routed_setup routed)
    : pbx_(leg.pbx()), caller_(&leg), routed_(std::move(routed)),
      incomplete_timer_(
          pbx_, [this] { on_incomplete(); }, at_first_start),
      reply_timers_(pbx_, [this] { on_no_reply(); }),
      fork_timer_(
          pbx_, [this] { ring_next_forks(); }, at_first_start) {}

void call_attempt::end() {
    incomplete_timer_.stop_if_pending();
    reply_timers_.stop();
    fork_timer_.stop_if_pending();
    remove();
}

// A PBX object may answer the caller directly, without a called leg.
void call_attempt::new_state(uint16_t, const char* message, bool) {
    if (message == std::string_view(call_message_name(call_message::r_conn)))
        party_found(caller());
    else if (caller().released())
        end();
}

void call_attempt::hand_to(pbx_connector_api& transferred) {
    for (pbx_connector_api* called_leg : caller().links().called_legs()) {
        keep_withheld(*called_leg, caller()); // only this caller's leg knows what was withheld
        called_leg->links().set_calling_leg(&transferred);
    }
    routed_.show_to(transferred.user(), caller());
    caller_ = &transferred;
    digits_ = digits::complete;
    routed_.setup.media = routed_setup::of_party_at(transferred).setup.media;
    caller_changed();
    rehome(transferred);
    for (const pbx_connector_api* called_leg : transferred.links().called_legs())
        called_leg_rings(*called_leg); // this caller's line may divert unanswered calls
}

// ---- Destinations

template <class Way>
route_result call_attempt::replace_called_legs(Way place, const cause_ie& cause_for_former) {
    const pbx_connector_api* const peer = caller().links().peer();
    called_party former_party = std::exchange(called_, {});
    placement now{.former_legs = caller().links().called_legs()};
    placing_ = &now;
    route_result result = place();
    placing_ = nullptr;
    std::vector<pbx_connector_api*>& before = now.former_legs;
    const auto reaches_nobody_new = [&] {
        return caller().links().peer() == peer &&
               std::ranges::all_of(
                   caller().links().called_legs(),
                   [&](const pbx_connector_api* leg) { return std::ranges::count(before, leg); });
    };
    if (result && now.has_lost_a_leg && reaches_nobody_new())
        result = route_result::refused(cause_normal_unspecified);
    if (!result) {
        called_ = std::move(former_party);
        if (!before.empty())
            release_if_alone(caller(), result.cause); // the former phones have stopped ringing
        return result;
    }

    digits_ = digits::complete;
    incomplete_timer_.stop_if_pending();
    wait_for_network();
    reply_timers_.stop();
    wait_for_next_forks();
    std::erase_if(before, [&](const pbx_connector_api* former) {
        return former->links().calling_leg() != &caller();
    });
    unlink_and_release(before, cause_for_former);
    return result;
}

routed_setup call_attempt::with(std::vector<event> more_facilities) const {
    routed_setup routed = routed_.clone();
    for (event& facility : more_facilities) {
        std::erase_if(routed.facilities, [&](event& old) { return old.type() == facility.type(); });
        routed.facilities.push_back(std::move(facility));
    }
    return routed;
}

route_result call_attempt::dial(pbx_user& by) {
    return replace_called_legs(
        [&] { return look_up(by, filter_at(caller(), by), routed_.clone(), branch::main); });
}

route_result call_attempt::dial(pbx_user& by, const pbx_connector_api& ordering,
                                const sig_party& target, std::vector<event> more_facilities) {
    routed_setup routed = with(std::move(more_facilities));
    routed.sent_on.clear(); // a program may send the caller to the same user several times
    routed.send_on(by, target);
    return replace_called_legs(
        [&] { return look_up(by, filter_at(ordering, by), std::move(routed), branch::main); });
}

route_result call_attempt::call(pbx_user& object) {
    return replace_called_legs([&] { return reach(object, routed_.clone(), branch::main); });
}

route_result call_attempt::call_user(pbx_user& user, std::vector<event> more_facilities,
                                     branch on) {
    routed_setup routed = with(std::move(more_facilities));
    routed.set_called(party_of(user.address()));
    return replace_called_legs(
        [&] { return reach(user, std::move(routed), on); },
        cause_ie::of(cause_answered_elsewhere)); // otherwise phones would list the call as missed
}

route_result call_attempt::call_phones(pbx_user& user, std::vector<event> more_facilities) {
    // The user who was called first, even if others have picked the call up since.
    const user_ref former = called_.user ? called_.user : called_.picked_from;
    route_result result = call_user(user, std::move(more_facilities), branch::phones_only);
    if (result)
        called_.picked_from = former;
    return result;
}

route_result call_attempt::call_back(pbx_user& user, std::vector<event> more_facilities) {
    return call_user(user, std::move(more_facilities), branch::back);
}

route_result call_attempt::divert(pbx_user& by, const sig_party& target, diversion_kind kind) {
    return replace_called_legs(
        [&] { return forward(by, target, kind, routed_.clone(), branch::main); });
}

// A SIP line diverts the call at once. An H.323 stack keeps the request back until the setup has an
// answer, which on_incomplete() gives after a short wait.
void call_attempt::wait_for_network() {
    if (!called_.asked_network || !leg())
        return;
    const bool is_request_sent = caller().state().code() >= call_state::complete;
    incomplete_timer_.start(is_request_sent ? 5 * ticks_per_second : ticks_per_second / 2);
}

bool call_attempt::network_answers(network_reply reply) {
    const std::optional<requested_diversion> asked =
        std::exchange(called_.asked_network, std::nullopt);
    if (!asked)
        return false;
    incomplete_timer_.stop_if_pending();
    if (reply == network_reply::diverts) // it also releases the call
        return true;
    auto result = route_result::refused(cause_subscriber_absent);
    if (asked->by) // the user still exists
        result = replace_called_legs([&] {
            return forward(*asked->by, asked->target, asked->kind, asked->routed.clone(),
                           branch::main);
        });
    if (!result)
        caller().release(result.cause);
    return true;
}

route_result call_attempt::deflect(pbx_connector_api& called_leg, const sig_party& target,
                                   diversion_kind kind) {
    pbx_user* by = called_leg.user();
    if (!by)
        return route_result::refused(cause_facility_rejected);
    // serve_reroute() sends the result to this leg, and then releases the leg.
    called_leg.links().set_calling_leg(nullptr);
    const route_result result =
        by == called_.user ? divert(*by, target, kind) : deflect_fork(called_leg, target, kind);
    // ring() stores the hops that are left, but not for a line, which may deflect the call again.
    if (by->kind() == user_kind::gateway && routed_.setup.hops)
        --routed_.setup.hops;
    if (!result)
        called_leg.links().set_calling_leg(&caller());
    return result;
}

// The phones of a group may all forward their calls to each other.
route_result call_attempt::deflect_fork(pbx_connector_api& fork, const sig_party& target,
                                        diversion_kind kind) {
    if (routed_.setup.hops) // limits the calls if a phone names a new party each time
        --routed_.setup.hops;
    std::pair deflection(fork.owner().registration(), target);
    if (std::ranges::count(called_.deflected, deflection))
        return route_result::refused(cause_subscriber_absent); // as in forward()
    called_.deflected.push_back(std::move(deflection));
    return forward(*fork.user(), target, kind, routed_.clone(), branch::fork);
}

// ---- Digits

void call_attempt::collect_digits() {
    pbx_user* user = caller().user();
    if (!user)
        return caller().release();
    digits_ = digits::collected_here;
    const pbx_destination wanted = dialled_by(*user, routed_.setup.cdpn, routed_.setup.dest_email);
    const bool may_become_longer =
        !routed_.setup.sending_complete && wanted.result == pbx_destination::outcome::incomplete;
    dialled_ = dialled_number(*user, {routed_.setup.cdpn, routed_.setup.dest_email});

    const route_result result = dial(*user);
    if (result) {
        const pbx_user* object = wanted ? wanted.object : pbx_.peers().registered_master();
        // The filter can't check digits that follow a name of which only the master PBX knows the
        // number.
        const bool can_check =
            wanted || dialled_.digit_count() || filter_at(caller(), *user).empty();
        if (object && called_.user == object && object->kind() == user_kind::gateway && can_check)
            digits_ = digits::passed_on;
    } else if (may_become_longer && result.cause.is(cause_invalid_number) && leg()) {
        incomplete_timer_.start(pbx_.settings().incomplete);
        if (!caller().state().has_seen(call_message::r_setup_ack))
            caller().xmit(sig_event_setup_ack{});
    } else {
        incomplete_timer_.stop_if_pending();
        caller().release(result.cause);
    }
}

bool call_attempt::add_digits(sig_event_info& info) {
    if (digits_ == digits::complete)
        return false;
    for (party_number* number :
         {&caller().parties().remote.number, &routed_.setup.cdpn, &dialled_}) {
        number->append(info.cdpn.if_digits());
        *number = number->with_plus_as_type();
    }
    routed_.setup.sending_complete |= info.sending_complete;
    caller().state().report();
    if (!leg() || !caller().user())
        return false;
    if (digits_ == digits::collected_here) {
        collect_digits();
        return false;
    }

    if (!pbx_.filters().allows(filter_at(caller(), *caller().user()), dialled_)) {
        const cause_ie barred = cause_ie::of(cause_outgoing_calls_barred);
        release_peers(caller(), {.cause = barred});
        caller().release(barred);
        return false;
    }
    info.keypad = {}; // the number filter hasn't checked these digits
    // Many outside lines send no connected number. So the party's number needs all dialled digits.
    for (pbx_connector_api* called : caller().links().called_legs())
        if (called->user() && called->user()->kind() == user_kind::gateway)
            called->parties().own.number.append(info.cdpn.if_digits());
    return true;
}

void call_attempt::on_incomplete() {
    if (called_.asked_network && caller().state().code() < call_state::complete) {
        caller().xmit(sig_event_call_proc{});
        return wait_for_network();
    }
    if (network_answers(network_reply::refuses)) // many networks ignore the request
        return;
    // At this PBX the digits are only the beginning of a number, but at the master PBX they may be
    // a complete number.
    if (pbx_.peers().registered_master()) {
        routed_.setup.sending_complete = true;
        return collect_digits();
    }
    if (!caller().intercepts().divert_request(divert_reason::incomplete))
        caller().release(cause_ie::of(cause_invalid_number));
}

// ---- No reply

// Ticks after which an unanswered call is diverted; 0 if it isn't.
uint32_t call_attempt::no_reply_time(const pbx_user& user) const {
    const auto* control =
        find_facility<fty_event_tarvelonics_pbx_control>(caller().setup().facilities);
    const bool caller_asks = control && control->control == pbx_control::divert_on_no_reply;
    const bool user_asks =
        routed_.may_be_diverted() &&
        find_diversion(user, diversion_kind::cfnr, caller(), routed_.last_diverter());
    if (user.kind() != user_kind::user || !(caller_asks || user_asks))
        return 0;
    const uint32_t seconds = user.settings().cfnr.value_or(0);
    return seconds ? seconds * ticks_per_second : pbx_.settings().cfnr;
}

void call_attempt::called_leg_proceeds(const pbx_connector_api& called_leg) {
    const pbx_user* user = callee();
    const uint32_t ticks = user ? no_reply_time(*user) : 0;
    if (ticks && called_leg.user() == user)
        reply_timers_.start_for_phone(called_leg.id(), ticks);
    else if (ticks)
        reply_timers_.start_for_fork(called_leg.id(), ticks);
}

void call_attempt::on_no_reply() {
    pbx_user* user = callee();
    if (!user || !tarv_os::divert(*user, caller(), diversion_kind::cfnr))
        caller().intercepts().divert_request(divert_reason::no_reply);
}

// ---- Failure

bool call_attempt::continue_after_failure(const pbx_connector_api& called_leg, cause_ie& cause) {
    reply_timers_.leg_failed(called_leg.id());
    called_.found_busy |= cause.is(cause_user_busy);
    if (placing_) {
        placing_->has_lost_a_leg = true;
        return true;
    }

    pbx_user* user = called_.user;
    const bool users_phone = user && called_leg.user() == user;
    const bool busy_at_all_phones =
        users_phone && cause.is(cause_user_busy) && user->settings().is_busy_with_any_phone();

    // If a fork leads to a colleague who is busy or declines, others may still take the call.
    const bool declined =
        cause.is(cause_call_rejected) && called_leg.state().has_seen(call_message::x_alert);
    called_.refuses |= users_phone && (declined || cause.is(cause_user_busy));
    if (!called_.refuses)
        ring_remaining_forks();
    // An object to which a fork leads may have begun another attempt, and that may have failed.
    const bool is_over = !leg() && !of(caller());
    if (!busy_at_all_phones && (still_rings(caller()) || is_over))
        return true;
    if (call_original_user())
        return true;
    // A phone's own "user busy" keeps its location.
    if (called_.found_busy && !cause.is(cause_user_busy))
        cause = cause_ie::of(cause_user_busy);
    if (user && divert_after_failure(*user, cause))
        return true;
    stop_ringing();
    return false;
}

// Forks ring before their time if nothing else rings.
void call_attempt::ring_remaining_forks() {
    while (has_delayed_forks() && !still_rings(caller()))
        ring_next_forks();
}

// Gives the call back if the user who picked it up doesn't answer.
bool call_attempt::call_original_user() {
    pbx_user* original = std::exchange(called_.picked_from, {});
    return original && call(*original);
}

bool call_attempt::divert_after_failure(pbx_user& user, cause_ie& cause) {
    // Some phones reject all calls without ringing while their user doesn't want to be disturbed.
    const bool busy = called_.refuses || cause.is(cause_user_busy) || cause.is(cause_call_rejected);
    // The failure set has the causes of a phone that was lost a moment ago and is still registered,
    // and of a busy line to a phone outside.
    const bool unanswered = cause.is(cause_no_user_responding) || cause.is(cause_no_answer) ||
                            cause.is(cause_subscriber_absent) || cause.is(cause_handset_lost) ||
                            cause_in_failure_set(cause, failure_causes::not_the_number);
    if (!busy && !unanswered)
        return false;
    const route_result result =
        tarv_os::divert(user, caller(), busy ? diversion_kind::cfb : diversion_kind::cfnr);
    if (result.cause.is(cause_routing_error)) // see ring()
        cause = result.cause;
    return static_cast<bool>(result);
}

bool call_attempt::may_go_on_to_line() const {
    const pbx_user* user = callee();
    const auto leads_to_line = [&](diversion_kind kind) {
        const auto target = find_diversion(*user, kind, caller(), routed_.last_diverter());
        const pbx_user* object =
            target ? dialled_by(*user, target->number, target->name).object : nullptr;
        return object && object->kind() == user_kind::gateway;
    };
    return user && routed_.may_be_diverted() &&
           (leads_to_line(diversion_kind::cfnr) || leads_to_line(diversion_kind::cfb));
}

void call_attempt::stop_ringing() {
    reply_timers_.stop();
    fork_timer_.stop_if_pending();
    unlink_and_release(caller().links().called_legs());
}

} // namespace tarv_os
