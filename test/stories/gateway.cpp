// SIP, ISDN and analogue phones at a relay, and a provider with a spare trunk. The program plays
// the phones and the provider. Each person must be connected to the right party: see its number,
// hear no tone, and send key presses to that party alone. The relay's call records must name who
// has talked with whom, and for how long.
#include "test/stories/billing.h"
#include "test/stories/display.h"
#include "test/stories/story.h"
#include "test/stories/talks.h"
#include "test/unit/relay/services_rig.h"

namespace tarv_os {

namespace {

struct resident {
    const char *name, *line;
    const char* number;     // number that the others dial and see
    const char* own_number; // number shown at the person's own line
    uint32_t port_reference = 0;

    bool is_outside() const { return str::view(line) == std::string_view("GW2"); }
    bool has_port() const { return port_reference; } // an ISDN or analogue port
};

class gateway : public story {
public:
    using a_talk = talk<const resident, fake_call_ptr>;

    explicit gateway(unsigned seed) : story(seed) {
        analogue_->is_analogue = true;
        idle_ = relay_.command("counts");
        passes(0);
        tell(flag_.empty() ? "the gateways join nobody" : "the gateways may join calls");
    }

    void step() override {
        if (one_in(12)) {
            const auto seconds = static_cast<uint32_t>(below(100));
            tell(lib_string("%u s", seconds));
            passes(seconds * ticks_per_second);
        } else if (one_in(25)) {
            configuration_changes();
        } else {
            acts(one_of(people));
        }
        passes(ticks_per_second);
        check();
    }

    void end() override {
        while (!talks_.empty())
            hangs_up(*talks_.front().caller.who, talks_.front());
        passes(ticks_per_second);
        check_records();
        for (const fake_signaling* line : all_lines())
            for (const fake_call_ptr& each : line->open_calls())
                if (!each->events.empty() && !each->events[0].is<sig_event_listen>())
                    wrong("a call is left");
        if (!forwarder_.open.empty())
            wrong("a forwarder is left");
        if (const std::string counts = relay_.command("counts"); counts != idle_)
            wrong("counts are left", counts);
        if (!mem_client_count_is("relay_entity", 0))
            wrong("an object is left");
        for (const resident& each : people) {
            const resident& other = each.is_outside() ? people[0] : people[6];
            const fake_call_ptr out = line_of(each).offer(relay_.setup_to(other.number)),
                                in = line_of(other).take_call();
            if (!out || !in)
                wrong("can't call any more", each.name);
            in->hang_up();
            out->hang_up();
        }
    }

private:
    static constexpr resident people[] = {
        {"paul", "GW1", "71", "71"},     {"petra", "GW1", "72", "72"},
        {"ida", "BRI1", "21", "21", 7},  {"ivo", "BRI1", "22", "22", 8},
        {"tina", "TEL1", "31", "31", 3}, {"xaver", "GW2", "0991", "991"},
        {"xenia", "GW2", "0992", "992"},
    };

    std::vector<std::string> configuration(bool with_another_gateway = false) const {
        std::vector<std::string> lines{
            "gateway GW1 - /addr 192.0.2.1",
            "gateway GW2 - /addr 192.0.2.2 /cgpn-in ->0 /cdpn-out 0->",
            "gateway GW3 - /addr 192.0.2.3 /cgpn-in ->0 /cdpn-out 0->",
            "interface BRI1 - . -",
            "interface TEL1 - . -",
            lib_string("route RT0 /from GW1 GW2 GW3 BRI1 TEL1 /to BRI1 2->2,,,,BRI1,%s "
                       "/to TEL1 31->31,,,,TEL1,%s /to GW1 7->7,,,,GW1,%s "
                       "/to GW2 0->0,,,,GW2,%s,trunk,3 /to GW3 0->0,,,,GW3,%s,spare,9",
                       flag_, flag_, flag_, flag_, flag_)};
        if (with_another_gateway)
            lines.insert(lines.begin(), "gateway GW9 - /addr 192.0.2.9");
        return lines;
    }
    void configuration_changes() {
        tell("a new configuration");
        has_another_gateway_ = !has_another_gateway_;
        relay_.update(configuration(has_another_gateway_));
        serial_queue_run();
    }

    std::vector<fake_signaling*> all_lines() const {
        std::vector<fake_signaling*> all{isdn_.get(), analogue_.get()};
        for (const auto& each : relay_.stack().signalings)
            all.push_back(each.get());
        return all;
    }
    fake_signaling& line(std::string_view name) const {
        return name == "BRI1" ? *isdn_ : name == "TEL1" ? *analogue_ : relay_.line(name);
    }
    fake_signaling& line_of(const resident& who) const { return line(who.line); }
    // Returns the address of the gateway that has the call, which for a trunk may be the spare one.
    ip_addr address_of(const fake_call_ptr& call) const {
        for (const fake_signaling* each : all_lines())
            if (std::ranges::count(each->open_calls(), call))
                return each->config.addr;
        return {};
    }
    bool at_one_gateway(const fake_call_ptr& one, const fake_call_ptr& other) const {
        return address_of(one) != ip_addr() && address_of(one) == address_of(other);
    }

    // ---- Displays and tones

    phone_display display(const fake_call_ptr& at) const {
        const auto dialled = dialled_.find(at);
        return display_of(*at, dialled == dialled_.end() ? "" : dialled->second);
    }
    std::string number_seen(const a_talk::side& at, const a_talk::side& of) const {
        const auto replaced = replaced_.find(of.call);
        return replaced != replaced_.end() ? replaced->second
               : at.who->is_outside()      ? of.who->own_number
                                           : of.who->number;
    }

    void check() {
        serial_queue_run();
        for (const a_talk& each : talks_)
            for (const auto& [side, other] :
                 {std::pair(each.caller, each.called), std::pair(each.called, each.caller)}) {
                const std::string names = lib_string("%s with %s", side.who->name, other.who->name);
                if (side.call->is_over() || side.call->closed())
                    wrong("a call has ended", names);
                const bool both_outside = side.who->is_outside() && other.who->is_outside();
                const std::string number = number_seen(side, other);
                const phone_display seen = display(side.call);
                if (seen.number != number && !both_outside)
                    wrong("sees a wrong number",
                          lib_string("%s: '%s', not %s", names, seen.number, number));
                if (!each.answered || each.is_held())
                    continue;
                if (seen.is_held)
                    wrong("believes to be held", names);
                if (hears_tone(*side.call) && !talks_.ringing_at(*side.who))
                    wrong("hears a tone", names);
                if (side.call->paused())
                    wrong("hears nobody", names);
                if (!talks_.key_reaches_only(side.call, other.call))
                    wrong("a key goes astray", names);
            }
    }
    // ---- Call records

    void passes(uint32_t ticks) {
        run_for(ticks);
        kernel::set_date(date_at(the_kernel().ticks()));
    }
    static uint32_t date_at(uint32_t ticks) { return 1'000'000'000 + ticks / ticks_per_second; }
    std::string recorded_number(const a_talk::side& of) const {
        const auto replaced = replaced_.find(of.call);
        return billing::number_inside(replaced == replaced_.end() ? of.who->number
                                                                  : replaced->second);
    }
    void notes_conversation(a_talk& ended) {
        if (ended.answered && date_at(ended.since) != date_at(the_kernel().ticks()))
            ended_conversations_.insert(
                {{recorded_number(ended.caller), recorded_number(ended.called)},
                 date_at(ended.since),
                 date_at(the_kernel().ticks())});
    }
    a_talk ends(a_talk& one) {
        notes_conversation(one);
        return talks_.take(one);
    }
    void check_records() {
        billing_.read(relay_.recorded());
        std::vector<billed_talk> missing, wrong_ones;
        std::ranges::set_difference(ended_conversations_, billing_.all,
                                    std::back_inserter(missing));
        std::ranges::set_difference(billing_.all, ended_conversations_,
                                    std::back_inserter(wrong_ones));
        std::string details;
        for (const billed_talk& each : missing)
            details += "missing: " + each.text() + "; ";
        for (const billed_talk& each : wrong_ones)
            details += "recorded: " + each.text() + "; ";
        if (!details.empty())
            wrong("the call records are wrong", details);
    }

    // ---- Actions

    void acts(const resident& who) {
        a_talk *active = talks_.active(who), *held = talks_.held_by(who),
               *ringing = talks_.ringing_at(who);
        const bool is_held = active && active->peer_of(who).holds;
        const resident& other = one_of(people);
        if (ringing && one_in(2) && !(active && (held || !active->answered)))
            return answers(*ringing);
        if (!active && !ringing && talks_.of(who).size() < 2 && one_in(2))
            return calls(who, other);
        if (active && held && one_in(2) && !is_held && !held->peer_of(who).holds &&
            address_of(active->of(who).call) == address_of(held->of(who).call))
            return joins(who, *held, *active);
        if (active && held && active->answered && one_in(3)) {
            holds(who, *active);
            return retrieves(who, *held);
        }
        if (active && active->answered && !held && !ringing && one_in(3))
            return holds(who, *active);
        if (held && !active && one_in(2))
            return retrieves(who, *held);
        if (active && active->answered && !who.has_port() && !is_held && one_in(4))
            return transfers_to(who, *active, other);
        if (held && held->answered && !who.has_port() && !held->peer_of(who).holds && one_in(4))
            return transfers_to(who, *held, other);
        if (active && !who.has_port() && !is_held && !held && !ringing && one_in(5))
            return takes_over(other, *active, who);
        if (active && who.is_outside() && !is_held && one_in(6))
            return network_transfers(who, *active);
        if (const auto all = talks_.of(who); !all.empty() && one_in(8))
            hangs_up(who, *all[below(all.size())]);
    }
    static bool can_call(const resident& who, const resident& other) {
        return &who != &other && !(who.is_outside() && other.is_outside());
    }

    fake_call_ptr rings_at(const resident& called) {
        fake_call_ptr call = line_of(called).take_call();
        if (call && called.is_outside() && one_in(4)) {
            tell("the trunk has no channel");
            call->hang_up(cause_no_circuit);
            call = nullptr;
        }
        if (!call && called.is_outside())
            call = line("GW3").take_call();
        if (!call)
            wrong("isn't called", called.name);
        std::string digits(call->setup().cdpn.digits());
        for (const event& e : call->events)
            if (const auto* more = e.as<sig_event_info>())
                digits += more->cdpn.digits();
        if (digits != called.own_number)
            wrong("is called by a wrong number", lib_string("%s: %s", called.name, digits));
        if (called.has_port())
            call->send(sig_event_cei{.reference = called.port_reference});
        return call;
    }
    bool is_busy(const resident& who) {
        const std::vector<a_talk*> all = talks_.of(who);
        return all.size() > 1 || one_in(8) ||
               (all.size() == 1 && (!all[0]->answered || all[0]->of(who).holds));
    }
    void calls(const resident& who, const resident& other) {
        if (!can_call(who, other))
            return;
        const bool by_digits = who.has_port() && one_in(2);
        tell(lib_string("%s calls %s%s", who.name, other.name, by_digits ? " digit by digit" : ""));
        sig_event_setup setup = relay_.setup_to(by_digits ? "" : other.number);
        setup.cgpn = party_number::from_text(who.own_number);
        setup.sending_complete = !by_digits;
        const fake_call_ptr out = line_of(who).offer(std::move(setup));
        if (!out)
            wrong("the call isn't taken", who.name);
        if (who.has_port())
            out->send(sig_event_cei{.reference = who.port_reference});
        if (by_digits)
            for (const char digit : std::string_view(other.number))
                out->send(sig_event_info{.cdpn = party_number::from_text({&digit, 1})});
        dialled_[out] = other.number;
        const fake_call_ptr in = rings_at(other);
        if (is_busy(other))
            return refuses(other, in, out);
        in->alert();
        talks_.push_back({{&who, out}, {&other, in}});
    }
    void refuses(const resident& who, const fake_call_ptr& in, const fake_call_ptr& out) {
        const bool is_spare = std::ranges::count(line("GW3").open_calls(), in);
        tell(is_spare ? "the spare trunk has no channel either"
                      : lib_string("%s is busy", who.name));
        in->hang_up(is_spare ? cause_no_circuit : cause_user_busy);
        if (!out->is_over() && !str::contains(out->received(), "SIG_DISC"))
            wrong("doesn't learn that the other is busy", who.name);
        out->hang_up();
        must_close({in, out}, who);
    }
    void must_close(std::initializer_list<fake_call_ptr> calls, const resident& who) {
        passes(1);
        for (const fake_call_ptr& each : calls)
            if (!each->closed())
                wrong("a call doesn't end", who.name);
    }
    void answers(a_talk& ringing) {
        const resident& who = *ringing.called.who;
        if (a_talk* active = talks_.active(who))
            holds(who, *active);
        tell(lib_string("%s answers %s", who.name, ringing.caller.who->name));
        ringing.called.call->answer();
        ringing.answered = true;
        ringing.since = the_kernel().ticks();
        if (!str::contains(ringing.caller.call->received(), "SIG_CONN"))
            wrong("hears no answer", ringing.names());
    }
    // One phone only sends a notification of the hold, and plays the music itself.
    bool holds_by_notice(const resident& who) const { return &who == notifier_; }
    void holds(const resident& who, a_talk& active) {
        tell(lib_string("%s holds %s", who.name, active.peer_of(who).who->name));
        fake_call& mine = *active.of(who).call;
        active.of(who).holds = true;
        if (!who.has_port())
            return mine.send_facility(holds_by_notice(who) ? event(fty_event_hold_notify{})
                                                           : event(fty_event_remote_hold{}));
        mine.send(sig_event_hold{});
        mine.send_from_channel(ph_event_deactivate{});
    }
    void retrieves(const resident& who, a_talk& held) {
        tell(lib_string("%s retrieves %s", who.name, held.peer_of(who).who->name));
        fake_call& mine = *held.of(who).call;
        held.of(who).holds = false;
        if (!who.has_port())
            return mine.send_facility(holds_by_notice(who) ? event(fty_event_retrieve_notify{})
                                                           : event(fty_event_remote_retrieve{}));
        mine.send(sig_event_retrieve{});
        if (!str::contains(mine.received(), "SIG_RETRIEVE_ACK"))
            wrong("can't retrieve", who.name);
    }
    void hangs_up(const resident& who, a_talk& one) {
        a_talk ended = ends(one);
        tell(lib_string("%s hangs up on %s", who.name, ended.peer_of(who).who->name));
        ended.of(who).call->hang_up();
        if (!ended.peer_of(who).call->is_over()) // the other party hears a tone first
            ended.peer_of(who).call->hang_up();
        must_close({ended.caller.call, ended.called.call}, who);
    }

    // ---- Transfers

    void joins(const resident& who, a_talk& held, a_talk& active) {
        // The records of joined calls name their user by one number.
        if (held.peer_of(who).who == active.peer_of(who).who ||
            recorded_number(held.of(who)) != recorded_number(active.of(who)))
            return;
        a_talk first = ends(held), second = ends(active);
        const a_talk::side one = first.peer_of(who), other = second.peer_of(who);
        const fake_call_ptr mine = first.of(who).call, mine_too = second.of(who).call;
        a_talk joined{one, other, second.answered};
        tell(lib_string("%s joins %s and %s", who.name, one.who->name, other.who->name));
        if (who.has_port()) {
            const bool one_gateway = at_one_gateway(one.call, other.call);
            const bool by_order = !flag_.empty() && &line_of(who) == isdn_.get() && one_in(3);
            if (by_order)
                (one_in(2) ? mine : mine_too)->send_facility(fty_event_q950_ect_execute{});
            leaves_both(mine, mine_too, by_order);
            if (one_gateway && !by_order && one_in(2)) {
                tell("their gateway joins them itself");
                one.call->hang_up();
                other.call->hang_up();
                return must_close({mine, mine_too, one.call, other.call}, who);
            }
            if (one_gateway)
                passes(6 * ticks_per_second); // the relay must not join the two calls
        } else {
            mine->transfer_to(*mine_too);
        }
        must_close({mine, mine_too}, who);
        talks_.push_back(std::move(joined));
    }
    void leaves_both(fake_call_ptr first, fake_call_ptr second, bool after_order) {
        if (one_in(2))
            std::swap(first, second);
        else
            tell("the held call ends first");
        if (one_in(3)) {
            tell("both are disconnected before that");
            for (const fake_call_ptr& each : {first, second}) {
                each->slow = true;
                each->send(sig_event_disc{.cause = cause_ie::of(cause_normal)});
            }
        }
        for (const fake_call_ptr& each : {first, second})
            if (!each->closed())
                each->send(sig_event_rel{.transfer = !after_order});
    }
    void transfers_to(const resident& who, a_talk& active, const resident& target) {
        const resident& sent = *active.peer_of(who).who;
        if (active.has(target) || !can_call(sent, target))
            return;
        a_talk former = ends(active);
        const fake_call_ptr mine = former.of(who).call, theirs = former.peer_of(who).call;
        tell(lib_string("%s sends %s to %s", who.name, sent.name, target.name));
        mine->transfer_to(target.number);
        const fake_call_ptr in = rings_at(target);
        if (!talks_.of(target).empty() || one_in(6)) {
            refuses(target, in, theirs);
            return must_close({mine}, who);
        }
        in->alert();
        must_close({mine}, who);
        talks_.push_back({{&sent, theirs}, {&target, in}});
    }
    // The network of an outside party transfers the call to another number, perhaps after holding
    // it.
    void network_transfers(const resident& who, a_talk& active) {
        if (flag_.empty()) // the relay passes numbers in facilities unchanged
            return;
        fake_call& mine = *active.of(who).call;
        const std::string heir = std::to_string(300 + below(600));
        tell(lib_string("%s gives his call to 0%s", who.name, heir));
        if (one_in(2))
            mine.send_facility(holds_by_notice(who) ? event(fty_event_hold_notify{})
                                                    : event(fty_event_remote_hold{}));
        notes_conversation(active);
        active.since = the_kernel().ticks();
        mine.send_facility(fty_event_ct_complete{.redirection = {party_number::from_text(heir)}});
        replaced_[active.of(who).call] = "0" + heir;
    }
    // `heir` takes over the call of `who` by its transfer identity.
    void takes_over(const resident& heir, a_talk& active, const resident& who) {
        const resident& party = *active.peer_of(who).who;
        if (active.has(heir) || heir.has_port() || !talks_.of(heir).empty() ||
            !can_call(heir, party))
            return;
        a_talk former = ends(active);
        const fake_call_ptr lost = former.of(who).call;
        tell(lib_string("%s takes %s from %s", heir.name, party.name, who.name));
        sig_event_setup setup =
            relay_.setup_to(party.number, event_list(fty_event_ct_setup{lost->identity()}));
        setup.cgpn = party_number::from_text(heir.own_number);
        const fake_call_ptr out = line_of(heir).offer(std::move(setup));
        if (!out)
            wrong("can't take a call over", heir.name);
        dialled_[out] = party.number;
        out->send(sig_event_conn_ack{});
        must_close({lost}, who);
        talks_.push_back({{&heir, out}, {&party, former.peer_of(who).call}, former.answered});
    }

    const std::string flag_ = one_in(2) ? "i" : "";
    const resident* const notifier_ = &people[below(std::size(people))];
    bool has_another_gateway_ = false;
    std::string idle_;
    std::map<fake_call_ptr, std::string> dialled_;
    // Numbers of parties that replaced another party in their call.
    std::map<fake_call_ptr, std::string> replaced_;
    talks<const resident, fake_call_ptr> talks_;
    std::multiset<billed_talk> ended_conversations_;
    billing billing_;

    relay_surroundings surroundings_;
    fake_forwarder forwarder_;
    const std::unique_ptr<isdn_port> isdn_ = start_module<isdn_port>("test_isdn_port", "BRI1");
    const std::unique_ptr<fake_signaling> analogue_ =
        start_module<fake_signaling>("test_fake_signaling", "TEL1");
    started_relay relay_{configuration(), {.options = "/log"}};
};

const plays<gateway> known("gateway", {.stories = 800, .steps = 120});

} // namespace

} // namespace tarv_os
