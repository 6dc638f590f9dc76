// The way from a number to the endpoints that ring: number plan, objects, diversions and forks.
#include "common/pbx/legs/endpoint_facilities.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/pbx_pseudo.h"
#include "common/pbx/record/pbx_filter.h"
#include "common/pbx/registrar/peer_systems.h"
#include "common/pbx/routing/call_attempt.h"
#include "common/pbx/routing/hold.h"
#include "common/pbx/routing/joining.h"
#include "common/pbx/routing/pbx_mobility_api.h"
#include "common/pbx/routing/visible_parties.h"
#include "common/pbx/users/number_plan.h"
#include "common/pbx/users/user_calls.h"
#include "common/pbx/users/user_forks.h"
#include "common/pbx/users/user_identity.h"
#include "common/pbx/users/user_registrations.h"
#include "common/pbx/watch/user_completions.h"
#include "common/voip/fty_event.h"

namespace tarv_os {

static bool is_busy(const pbx_user& user) {
    const uint32_t limit = user.settings().busy_out.value_or(user_settings::no_busy_limit);
    return limit != user_settings::no_busy_limit && user.calls().busy() >= std::max(limit, 1u);
}

std::string_view filter_at(const pbx_connector_api& leg, const pbx_user& user) {
    const device_record* device =
        &user == leg.user() ? user.identity().find_device(leg.parties().device) : nullptr;
    const std::optional<std::string>& filter = user.settings().filter;
    return filter && !(device && device->no_filter) ? *filter : std::string_view();
}

party_number dialled_number(const pbx_user& by, const sig_party& party) {
    const pbx_user* named =
        party.number.digit_count() ? nullptr : dialled_by(by, party.number, party.name).object;
    return named ? user_seen_by(*named, &by).number : party.number;
}

static std::string_view diversion_filter(const pbx_user& user) {
    const std::optional<std::string>& filter = user.settings().cd_filter;
    return filter ? *filter : std::string_view();
}

// Whether a SIP line could take the name, perhaps a URI, for a telephone number.
static bool may_be_a_number(const ucs2_text& name) {
    const std::string uri = name.utf8();
    const auto begins_with_letter = [](std::string_view part) {
        return !part.empty() && str::is_alnum(part[0]) && !str::is_digit(part[0]);
    };
    // The colon may follow a scheme such as "sip", but also a user, whose password is next.
    const std::string_view user = std::string_view(uri).substr(0, uri.find('@'));
    return !begins_with_letter(user) || !begins_with_letter(user.substr(user.find(':') + 1));
}

// Replaces the dialled number in the setup by the object's own, followed by the remaining digits.
route_result call_attempt::look_up(pbx_user& by, std::string_view filter, routed_setup routed,
                                   branch on) {
    sig_event_setup& setup = routed.setup;
    const bool by_name = setup.cdpn.digits().empty();
    if (by_name && !setup.dest_email)
        return route_result::refused(cause_invalid_number);

    const pbx_destination found = dialled_by(by, setup.cdpn, setup.dest_email);
    if (!pbx_.filters().allows(filter, dialled_number(by, {setup.cdpn, setup.dest_email})))
        return route_result::refused(cause_outgoing_calls_barred);
    // The filter has checked only the digits. With a "+" they would be another number.
    if (!filter.empty())
        setup.cdpn = setup.cdpn.of_unknown_type();
    if (!by_name && !filter.empty() && may_be_a_number(setup.dest_email))
        setup.dest_email = {}; // a SIP line dials the name if the number is only its access code
    if (!found) {
        const bool incomplete = found.result == pbx_destination::outcome::incomplete;
        pbx_user* master = pbx_.peers().registered_master();
        if (!master || master == &by || (incomplete && !setup.sending_complete))
            return route_result::refused(incomplete ? cause_invalid_number
                                                    : cause_unallocated_number);
        setup.cdpn = number_plan::without_escape(setup.cdpn, dialling_node(pbx_, &by));
        return reach(*master, std::move(routed), on);
    }

    if (found.by_domain)
        return reach(*found.object, std::move(routed), on);

    const endpoint_addr& address = found.object->address();
    const uint8_t type = found.rest.empty() ? 0 : setup.cdpn.type();
    setup.cdpn = address.number;
    setup.cdpn.append(party_number(party_number::unknown, found.rest).if_digits());
    if (type) // a SIP provider needs the "+" of an international number
        setup.cdpn = party_number(party_number::unknown | type, setup.cdpn.digits());
    if (found.object->kind() == user_kind::user)
        routed.set_called(party_of(address));
    else if (by_name)
        setup.dest_email = address.h323;
    return reach(*found.object, std::move(routed), on);
}

static bool calls_party_of(const pbx_connector_api& leg, const sig_event_setup& setup) {
    const endpoint_addr& called = leg.parties().own;
    return called.number.digits() == setup.cdpn.digits() && called.h323 == setup.dest_email;
}

// Colleagues in a group may forward to each other, or to the same mobile.
bool call_attempt::rings_already(const pbx_user& leg_owner, const sig_event_setup& setup) const {
    return std::ranges::any_of(caller().links().called_legs(), [&](const pbx_connector_api* leg) {
        return leg->user() == &leg_owner && !leg->released() && calls_party_of(*leg, setup) &&
               !(placing_ && std::ranges::count(placing_->former_legs, leg));
    });
}

route_result call_attempt::reach(pbx_user& object, routed_setup routed, branch on) {
    pbx_user* const through = pbx_.peers().resolve_object(object);
    if (through) // between PBXs, numbers are relative to the root node
        routed.setup.cdpn =
            pbx_.numbers().as_dialled(routed.setup.cdpn, object.node(), pbx_.numbers().root());
    const pbx_user& leg_owner = through ? *through : object;
    if (on == branch::fork && rings_already(leg_owner, routed.setup))
        return route_result::placed();
    const bool is_line = object.kind() == user_kind::gateway && !pbx_.peers().is_pbx(object);
    if (!routed.setup.hops-- || (is_line && keeps_coming_back(leg_owner, routed.setup, on)))
        return route_result::refused(cause_routing_error);
    if (caller().state().was_connected() && !may_join(caller(), &object))
        return route_result::refused(cause_facility_rejected);
    // Until the call is answered, the caller sees the name of the dialled object, even if it
    // diverts the call. Another PBX sends the name itself.
    endpoint_addr& shown = caller().parties().remote;
    const bool is_named_later = pbx_.peers().is_pbx(object) || caller().state().was_connected();
    if (on != branch::fork && !is_named_later && shown.cn.empty() && shown.dn.empty()) {
        shown.cn = object.address().cn;
        shown.dn = object.address().dn;
    }
    if (through) {
        if (on == branch::main)
            called_.user = object.kind() == user_kind::gateway ? object.ref() : user_ref();
        return reach_other_pbx(object, *through, std::move(routed));
    }
    if (const auto taken = offer_to_object(object, routed)) {
        if (on == branch::main)
            called_.user = object.ref();
        return *taken;
    }
    if (object.kind() == user_kind::user && user_completions::are_concerned(routed)) {
        user_completions& completions = object.completions();
        if (completions.change_request(caller(), routed))
            return route_result::refused(cause_normal);
        // The caller has found the party busy to whom the user forwards calls.
        const std::optional<sig_party> target =
            find_diversion(object, diversion_kind::cfu, caller(), routed.last_diverter());
        if (!target)
            return completions.add_request(caller(), routed);
        routed.send_on(object, *target);
        return look_up(object, diversion_filter(object), std::move(routed), on);
    }
    if (on == branch::back)
        on = branch::main;
    else if (const auto diverted = follow_rule(object, diversion_kind::cfu, routed, on))
        return *diverted;
    return ring(object, std::move(routed), on);
}

route_result call_attempt::reach_other_pbx(pbx_user& object, pbx_user& through,
                                           routed_setup routed) {
    const pbx_registration* way = through.registrations().first();
    return way && place(*way, object, std::move(routed))
               ? route_result::placed()
               : route_result::refused(cause_subscriber_absent);
}

std::optional<route_result> call_attempt::offer_to_object(pbx_user& object, routed_setup& routed) {
    if (!object.pseudo())
        return std::nullopt;
    pbx_connector_api* const peer_before = caller().links().peer();
    const bool is_transferred = caller().state().was_connected();
    cause_ie cause;
    const std::optional<bool> taken =
        object.pseudo()->setup(caller().user() ? *caller().user() : object, caller(), routed.setup,
                               routed.facilities, cause);
    if (!taken)
        return std::nullopt;

    if (!*taken && peer_before && !caller().links().peer())
        // The object had replaced the peer, and then refused the call.
        caller().links().set_peer(peer_before);
    const pbx_connector_api* const peer = caller().links().peer();
    const bool has_new_peer = peer && peer != peer_before;
    if (!*taken && !has_new_peer)
        return route_result{cause.empty() ? cause_ie::of(cause_normal_unspecified) : cause};
    if (!has_new_peer)
        return route_result::placed();

    if (peer_before)
        end_hold(*peer_before, &caller());
    if (caller().state().was_connected())
        party_found(caller());
    if (is_transferred) {
        endpoint_addr& remote = caller().parties().remote;
        remote = object.address();
        remote.set_number(number_seen_by(*peer, routed.setup.cdpn, caller().user()));
        remote.h323 = routed.setup.dest_email;
        caller().state().report_new_party();
    }
    return route_result::placed();
}

// ---- Diversions

// None if the user has no such rule, or if it doesn't apply to this call.
std::optional<route_result> call_attempt::follow_rule(pbx_user& user, diversion_kind kind,
                                                      const routed_setup& routed, branch on) {
    const bool follows = on == branch::main || (on == branch::fork && kind == diversion_kind::cfu);
    if (!follows || !routed.may_be_diverted())
        return std::nullopt;
    const std::optional<sig_party> target =
        find_diversion(user, kind, caller(), routed.last_diverter());
    if (!target)
        return std::nullopt;
    return forward(user, *target, kind, routed.clone(), on);
}

// If a diverted call would leave on the trunk on which it came, asks the network to reroute it.
static bool reroute_by_network(pbx_connector_api& line, const pbx_user& by, const sig_party& target,
                               uint16_t reason) {
    const pbx_user* trunk = line.user();
    if (!trunk || !trunk->pseudo() || line.state().was_connected() ||
        dialled_by(by, target.number, target.name).object != trunk ||
        !line.pbx().filters().allows(diversion_filter(by), dialled_number(by, target)))
        return false;
    party_number called = line.pbx().numbers().redialled(target.number, by.node(), trunk->node());
    party_number diverting = user_seen_by(by, trunk).number;
    if (!trunk->pseudo()->reroutes(called, diverting))
        return false;
    line.xmit_fty(fty_event_diversion_callreroute{.last_rerouting = {diverting},
                                                  .called = {called},
                                                  .calling = {line.parties().own.number},
                                                  .reason = reason,
                                                  .counter = 1});
    return true;
}

route_result call_attempt::forward(pbx_user& by, const sig_party& target, diversion_kind kind,
                                   routed_setup routed, branch on) {
    const uint16_t reason = reason_of(kind);
    if (on == branch::main && may_ask_network_ &&
        reroute_by_network(caller(), by, target, reason)) {
        may_ask_network_ = false;
        called_.asked_network = {by.ref(), target, kind, std::move(routed)};
        return route_result::placed();
    }

    // A member who forwards to the group isn't busy: the group may have its own rule for no reply.
    if (routed.repeats_diversion(by, target))
        return route_result::refused(on == branch::fork ? cause_subscriber_absent
                                                        : cause_user_busy);
    const sig_party diverting = user_seen_by(by, caller().user());
    routed.add_diversion(diverting, by.display_name(), reason);
    routed.send_on(by, target);
    const route_result result = look_up(by, diversion_filter(by), std::move(routed), on);
    if (result && on == branch::main) {
        const event notice =
            fty_event_diverting_leg1{.reason = reason,
                                     .nominated = {target.number, target.name},
                                     .redirecting = {diverting.number, diverting.name}};
        caller().intercepts().notify(&pbx_intercept::fty_notify, notice);
    }
    return result;
}

// ---- Ringing

route_result call_attempt::ring(pbx_user& user, routed_setup routed, branch on) {
    const bool ordinary = routed.is_ordinary();
    const bool busy = ordinary && on != branch::phones_only && is_busy(user);
    // The first round rings the forks, too. It alone is diverted, so that voicemail doesn't answer
    // while another phone still rings.
    if (on == branch::main && ordinary && goes_in_circles(user, routed))
        on = branch::phones_only;
    bool rings = !busy && ring_endpoints(user, routed);
    if (on == branch::main) {
        routed_setup before = std::exchange(routed_, routed.clone());
        rings |= ordinary && ring_forks(user, routed, busy, rings);
        if (rings)
            called_.user = user.ref();
        else
            routed_ = std::move(before);
    }
    if (rings)
        return route_result::placed();

    const bool was_busy = busy || (on != branch::fork && std::exchange(called_.found_busy, false));
    const auto diverted =
        follow_rule(user, was_busy ? diversion_kind::cfb : diversion_kind::cfnr, routed, on);
    // If the call has gone in circles, its trunk must learn that: it would divert a busy or absent
    // user's call, and so begin the next round.
    if (diverted && (*diverted || diverted->cause.is(cause_routing_error)))
        return *diverted;
    return route_result::refused(was_busy ? cause_user_busy : cause_subscriber_absent);
}

// All phones of a user ring, but only one registration of a gateway gets the call.
bool call_attempt::ring_endpoints(pbx_user& user, const routed_setup& routed) {
    bool rings = false;
    for (const pbx_registration* endpoint : user.registrations().all()) {
        if (endpoint->retired() || !endpoint->takes_new_calls() ||
            (rings && user.kind() == user_kind::gateway))
            continue;
        rings |= place(*endpoint, user, routed.clone());
    }
    return rings;
}

bool call_attempt::place(const pbx_registration& endpoint, const pbx_user& called,
                         routed_setup routed) {
    const endpoint_addr unknown; // a user of another PBX doesn't have that PBX's name
    leg_target target = leg_target::of(endpoint);
    if (pbx_.peers().is_pbx(called))
        target.called = &unknown;
    else if (target.user != &called)
        target.called = &called.address();
    routed.show_to(target.user, caller());
    announce(caller(), called, routed.facilities);
    return place_leg(pbx_, &caller(), target, std::move(routed));
}

// Outside lines put their access code in front of the number. If the caller withholds it, there is
// only the code, and the result is empty.
static std::string_view number_of_caller(const pbx_connector_api& leg) {
    const std::string_view digits = leg.parties().own.number.digits();
    const int code_size = leg.user()->calling_number().digit_count();
    return std::ssize(digits) > code_size ? digits : std::string_view();
}

// Another system may lead a call back and give it all hops again. It then looks like a new call
// from the same caller, behind one more access code.
bool call_attempt::keeps_coming_back(const pbx_user& leg_owner, const sig_event_setup& setup,
                                     branch on) const {
    const pbx_user* const from = caller().user();
    if (!from || from->kind() != user_kind::gateway)
        return false;
    const std::string_view number = number_of_caller(caller());
    const auto may_be_earlier_round = [&](const pbx_connector_api* out) {
        const pbx_connector_api* const in = out->links().calling_leg(); // null after the answer
        if (!in || in->user() != from || !calls_party_of(*out, setup))
            return false;
        const std::string_view before = number_of_caller(*in);
        return before.empty() ? number.empty() : number.ends_with(before);
    };
    const auto rounds = std::ranges::count_if(leg_owner.calls().legs(), may_be_earlier_round);
    // Other callers may have the same number or none, and all wait at a hotline. So the limit is as
    // high as for hops.
    if (on != branch::fork)
        return rounds >= 64;
    // Each round rings the user's phones again, and a mobile doesn't ring for that many callers at
    // once. Callers without a number may be different people, and a caller who rings nowhere else
    // would be lost, so both get more rounds.
    const bool rings_elsewhere = !caller().links().called_legs().empty();
    return rounds >= (rings_elsewhere && !number.empty() ? 3 : 8);
}

// Forks of two PBXs may lead to each other. A call that comes back over H.323 has the same
// conference identifier and fewer hops left. One with as many hops may replace the first call: the
// caller is diverted to a user whose phone already rings as a fork.
bool call_attempt::goes_in_circles(const pbx_user& user, const routed_setup& routed) const {
    const call_identifier& conference = caller().ids().conference;
    if (!caller().user() || conference == call_identifier{} ||
        std::ranges::none_of(user.forks().all(), &pbx_fork::is_on))
        return false;
    return std::ranges::any_of(caller().user()->calls().legs(), [&](const pbx_connector_api* leg) {
        // A fork may have led the call away over the line on which it comes back.
        const pbx_connector_api* const forked_from = leg->links().calling_leg();
        const call_attempt* attempt = of(forked_from ? *forked_from : *leg);
        return attempt && attempt->called_.user == &user && leg->ids().conference == conference &&
               attempt->routed_.setup.hops > routed.setup.hops;
    });
}

// If no phone rings, the first fork starts at once. Its delay is subtracted from the delays of the
// other forks.
bool call_attempt::ring_forks(pbx_user& user, const routed_setup& routed, bool busy,
                              bool phones_ring) {
    std::vector<delayed_fork> forks;
    for (const pbx_fork& fork : user.forks().all()) {
        if (fork.is_on() && (!busy || fork.mobility()))
            forks.push_back({fork.id(), fork.record().delay});
    }
    std::ranges::stable_sort(forks, {}, &delayed_fork::delay);

    bool rings = false;
    uint32_t skipped = 0;
    for (const auto [id, delay] : forks) {
        pbx_fork* fork = user.forks().find(id);
        if (!phones_ring && !rings)
            skipped = delay;
        const bool waits_itself = fork && fork->mobility(); // the mobility object has its own timer
        if (fork && (waits_itself || delay == skipped)) {
            rings |= ring_fork(*fork, routed.clone(), delay - skipped, busy);
        } else if (fork) {
            called_.delayed_forks.push_back({id, delay - skipped});
        }
    }
    return rings;
}

bool call_attempt::ring_fork(pbx_fork& fork, routed_setup routed, uint32_t delay, bool busy) {
    pbx_user& user = fork.user();
    routed.send_on(user, fork.record().target.party());
    routed.facilities.emplace_back(fty_event_forked{});

    route_result result = route_result::refused(cause_no_route_to_destination);
    if (fork.record().mobility.empty())
        result = look_up(user, diversion_filter(user), std::move(routed), branch::fork);
    else if (pbx_mobility_api* mobility = fork.mobility())
        result = mobility->fork_call(
            caller(), fork, routed.setup,
            {.delay = delay, .user_is_busy = busy, .no_reply_time = no_reply_time(user)});
    called_.found_busy |= !result && result.cause.is(cause_user_busy);
    return static_cast<bool>(result);
}

void call_attempt::wait_for_next_forks() {
    if (!has_delayed_forks() || !leg())
        fork_timer_.stop_if_pending();
    else
        fork_timer_.start(called_.delayed_forks.front().delay * ticks_per_second);
}

void call_attempt::ring_next_forks() {
    std::vector<delayed_fork> waiting = std::exchange(called_.delayed_forks, {});
    for (const auto [id, delay] : waiting) {
        pbx_fork* fork = called_.user && leg() ? called_.user->forks().find(id) : nullptr;
        if (!fork)
            continue;
        if (delay == waiting.front().delay)
            ring_fork(*fork, routed_.clone());
        else
            called_.delayed_forks.push_back({id, delay - waiting.front().delay});
    }
    wait_for_next_forks();
}

} // namespace tarv_os
