// Tina and Theo have analogue phones at a relay, which registers them at a PBX over SIP or H.323.
// Anna and Bob have phones of the PBX. All hold, transfer and let others wait. Tina and Theo also
// dial feature codes, fast or slowly. The program plays the phones.
#include "test/stories/colleagues.h"
#include "test/stories/display.h"
#include "test/stories/phone_on_stack.h"
#include "test/stories/story.h"
#include "test/stories/talks.h"
#include "test/unit/rig/relay_rig.h"

namespace tarv_os {

namespace {

enum class forwarded : uint8_t { never, always, on_busy, on_no_reply };

struct subscriber {
    const char *name, *number;
    const char* port = nullptr; // of an analogue phone
    phone_kind kind = phone_kind::simulated;
    pbx_phone phone = {};
    std::unique_ptr<fake_signaling> line = {};

    // Set by feature codes.
    forwarded forwards = forwarded::never;
    subscriber* substitute = nullptr;
    bool undisturbed = false, lets_wait = true, is_secret = false;

    bool is_analogue() const { return port; }
};

class adapter : public story {
public:
    using a_talk = talk<subscriber, fake_call_ptr>;
    using side = a_talk::side;

    explicit adapter(unsigned seed) : story(seed) {
        const char* const protocol = uses_sip_ ? "SIP" : "H323";
        tell(lib_string("analogue phones use %s; %u ticks for each key", protocol, ticks_for_key_));
        for (subscriber& each : people_)
            each.phone = rig_.add_account(each.name, each.number, "", in_team);
        network_.emplace(rig_);
        std::vector<std::string> lines{"relay_voip VOIP OFFICE5", "relayfty FTY"};
        for (subscriber& each : people_) {
            if (!each.is_analogue()) {
                network_->give_phone(each, each.kind = one_of(phone_kinds));
                continue;
            }
            rig_.stack().unregister(each.phone.reference);
            each.line = start_module<fake_signaling>("test_fake_signaling", each.port);
            each.line->is_analogue = each.line->has_media = true;
            each.line->coders = {coder::g711a};
            lines.push_back(
                lib_string("interface %s - R%s !f /reg %s /reg.addr 192.0.2.1 /reg.gk-id "
                           "pbx.example /reg.alias :%s /reg.pwd * /reg.fty",
                           each.port, each.port, protocol, each.name));
            rig_.vars.create(lib_string("R%s", each.port).c_str(), "AUTH", -1,
                             lib_string("secret-%s", each.name), vars_type::password);
        }
        lines.push_back("route REG");
        relay_.emplace(lines, started_relay::start{.voip = "OFFICE3"});
        waits(5);
        for (subscriber& each : people_)
            if (each.is_analogue())
                dials_code(each, "*43#"); // turns call waiting on
    }

    void step() override {
        if (one_in(10))
            waits(static_cast<uint32_t>(below(20)));
        else
            acts(one_of(people_));
        waits(1);
        check();
    }

    void end() override {
        while (!talks_.empty())
            hangs_up(*talks_.front().caller.who, talks_.front());
        for (subscriber& each : people_)
            if (each.is_analogue()) {
                dials_code(each, "*00#"); // resets all settings
                each.forwards = forwarded::never;
                each.undisturbed = each.lets_wait = each.is_secret = false;
            }
        if (!mem_client_count_is("relay_entity", 0))
            wrong("a call is left");
        for (subscriber& one : people_)
            for (subscriber& other : people_)
                if (&one != &other) {
                    calls(one, other);
                    answers(talks_.front());
                    check();
                    hangs_up(one, talks_.front());
                }
    }

private:
    static void waits(uint32_t seconds) { run_for(seconds * ticks_per_second); }

    // ---- Analogue phones

    static fake_call_ptr lifts(const subscriber& who) {
        sig_event_setup setup = started_relay::setup_to("");
        setup.cgpn = {};
        setup.sending_complete = false;
        const fake_call_ptr call = who.line->offer(std::move(setup));
        if (!call)
            wrong("hears no dial tone", who.name);
        call->send(sig_event_cei{.reference = 3});
        return call;
    }
    fake_call_ptr dials(const subscriber& who, const std::string& digits) const {
        const fake_call_ptr call = lifts(who);
        for (size_t at = 0; at < digits.size(); ++at) {
            run_for(ticks_for_key_);
            if (at && hears_tone(*call))
                wrong("hears a tone while dialling", who.name);
            call->send(sig_event_info{.cdpn = party_number::from_text(digits.substr(at, 1))});
        }
        waits(2);
        return call;
    }
    void dials_code(const subscriber& who, const std::string& code) const {
        tell(lib_string("%s dials %s", who.name, code));
        const fake_call_ptr call = dials(who, code);
        constexpr uint8_t confirmed = 5;
        if (!is_cleared(call) || call->last<sig_event_disc>().signal != element<1>{confirmed})
            wrong("hears no confirmation", code);
        call->hang_up();
        waits(1);
    }
    static bool is_cleared(const fake_call_ptr& call) { // the user may still hear a tone
        return call->is_over() || std::ranges::any_of(call->events, &event::is<sig_event_disc>);
    }
    static void must_end(const side& left) {
        if (!is_cleared(left.call))
            wrong("isn't told of the end", left.who->name);
        left.call->hang_up();
        waits(1);
    }

    void check() {
        for (a_talk& each : talks_)
            for (const auto& [here, there] :
                 {std::pair(each.caller, each.called), std::pair(each.called, each.caller)}) {
                const std::string names = lib_string("%s with %s", here.who->name, there.who->name);
                if (here.call->is_over())
                    wrong("a call has ended", names);
                if (!each.answered || each.is_held())
                    continue;
                const phone_display seen = display_of(*here.call, dialled_[here.call]);
                const std::string number = secret_.contains(there.call) ? "" : there.who->number;
                if (seen.number != number && !here.who->is_analogue())
                    wrong("sees a wrong number",
                          lib_string("%s: '%s', not '%s'", names, seen.number, number));
                if (seen.is_held)
                    wrong("believes to be held", names);
                if (here.who->is_analogue() && hears_tone(*here.call) &&
                    !talks_.ringing_at(*here.who))
                    wrong("hears a tone", names);
                if (here.call->paused())
                    wrong("hears nobody", names);
                // SIP phones send keys with their audio.
                if (!is_sip(here.who->kind) && !is_sip(there.who->kind) && !uses_sip_ &&
                    !talks_.key_reaches_only(here.call, there.call, [] { run_for(10); }))
                    wrong("a key goes astray", names);
            }
    }
    void must_hear_waiting_call(subscriber& who) {
        a_talk* const active = talks_.active(who);
        if (who.is_analogue() && active && active->answered && talks_.ringing_at(who) &&
            !hears_tone(*active->of(who).call))
            wrong("hears no waiting call", who.name);
    }

    // ---- Actions

    bool can_answer(subscriber& who) {
        a_talk* const active = talks_.active(who);
        return !active || (active->answered && !talks_.held_by(who) && !active->peer_of(who).holds);
    }
    bool is_busy(subscriber& who) {
        return who.undisturbed || (!who.lets_wait && !talks_.of(who).empty());
    }
    bool is_free(subscriber& who) { return !is_busy(who) && talks_.of(who).size() < 2; }

    void acts(subscriber& who) {
        for (a_talk& each : talks_)
            if (each.rings_too_long())
                return hangs_up(*each.caller.who, each);
        a_talk *active = talks_.active(who), *held = talks_.held_by(who),
               *ringing = talks_.ringing_at(who);
        const bool is_held = active && active->peer_of(who).holds;
        subscriber& other = one_of(people_);
        if (who.is_analogue() && talks_.of(who).empty() && one_in(5))
            return changes_settings(who);
        if (ringing && can_answer(who) && one_in(2))
            return answers(*ringing);
        if (ringing && who.forwards == forwarded::never && one_in(4))
            return hangs_up(who, *ringing);
        if (who.is_analogue() && !uses_sip_ && talks_.of(who).empty() && one_in(3))
            if (a_talk* found = talks_.first_where([](a_talk& each) { return !each.answered; }))
                return picks_up(who, *found);
        if (!active && !ringing && talks_.of(who).size() < 2 && &other != &who && one_in(2))
            return calls(who, other);
        if (active && held && active->answered && !ringing && !is_held &&
            !held->peer_of(who).holds && one_in(2))
            return joins(who, *held, *active);
        if (active && active->answered && !is_held && !ringing && one_in(3)) {
            holds(who, *active);
            return held ? retrieves(who, *held) : void();
        }
        if (held && !active && !uses_sip_ && who.is_analogue() && !held->peer_of(who).holds &&
            !ringing && one_in(3))
            return parks(who, *held);
        if (held && !active && one_in(2))
            return retrieves(who, *held);
        if (a_talk* const ends = active ? active : held; ends && one_in(6))
            hangs_up(who, *ends);
    }

    fake_call_ptr rings_at(const subscriber& called) const {
        const fake_call_ptr call =
            called.is_analogue() ? called.line->take_call() : called.phone.call();
        if (!call)
            wrong("isn't called", called.name);
        if (called.is_analogue())
            call->send(sig_event_cei{.reference = 3});
        call->alert();
        waits(1);
        return call;
    }
    // Nobody calls a phone with two calls, or a number that forwards to a busy phone or back to the
    // caller.
    void calls(subscriber& who, subscriber& other) {
        const bool is_forwarded = other.forwards == forwarded::always ||
                                  (other.forwards == forwarded::on_busy && is_busy(other));
        subscriber& target = is_forwarded ? *other.substitute : other;
        if (&target == &who || talks_.of(target).size() > 1 || (is_forwarded && !is_free(target)) ||
            (other.forwards == forwarded::on_no_reply &&
             (other.substitute == &who || !is_free(*other.substitute))))
            return;
        tell(lib_string("%s calls %s", who.name, other.name));
        const fake_call_ptr out =
            who.is_analogue() ? dials(who, other.number) : who.phone.dial(other.number);
        waits(1);
        dialled_[out] = other.number;
        if (who.is_secret)
            secret_.insert(out);
        if (is_busy(target)) {
            tell(lib_string("%s is busy", target.name));
            return must_end({&who, out});
        }
        talks_.push_back({{&who, out}, {&target, rings_at(target)}});
        must_hear_waiting_call(target);
        if (other.forwards == forwarded::on_no_reply && &target == &other)
            can_answer(other) && one_in(2) ? answers(talks_.back()) : misses(talks_.back());
    }
    void misses(a_talk& ringing) {
        side& called = ringing.called;
        tell(lib_string("%s doesn't answer", called.who->name));
        waits(25);
        must_end(called);
        called = {called.who->substitute, rings_at(*called.who->substitute)};
    }
    void answers(a_talk& ringing) {
        subscriber& who = *ringing.called.who;
        if (a_talk* active = talks_.active(who))
            holds(who, *active);
        tell(lib_string("%s answers %s", who.name, ringing.caller.who->name));
        ringing.called.call->answer();
        ringing.answered = true;
        waits(2);
        for (const side& each : {ringing.caller, ringing.called})
            must_hear_waiting_call(*each.who);
    }
    void holds(subscriber& who, a_talk& active) {
        tell(lib_string("%s holds %s", who.name, active.peer_of(who).who->name));
        active.of(who).holds = true;
        fake_call& mine = *active.of(who).call;
        who.is_analogue() ? mine.send(sig_event_hold{})
                          : mine.send_facility(fty_event_hold_notify{});
        waits(1);
    }
    void retrieves(subscriber& who, a_talk& held) {
        tell(lib_string("%s retrieves %s", who.name, held.peer_of(who).who->name));
        held.of(who).holds = false;
        fake_call& mine = *held.of(who).call;
        who.is_analogue() ? mine.send(sig_event_retrieve{})
                          : mine.send_facility(fty_event_retrieve_notify{});
        waits(1);
    }
    void hangs_up(subscriber& who, a_talk& one) {
        a_talk ended = talks_.take(one);
        tell(lib_string("%s hangs up on %s", who.name, ended.peer_of(who).who->name));
        ended.of(who).call->hang_up(ended.answered ? cause_normal : cause_user_busy);
        waits(1);
        must_end(ended.peer_of(who));
    }
    void joins(subscriber& who, a_talk& held, a_talk& active) {
        if (held.peer_of(who).who == active.peer_of(who).who)
            return;
        a_talk first = talks_.take(held), second = talks_.take(active);
        const side one = first.peer_of(who), other = second.peer_of(who);
        const fake_call_ptr mine = first.of(who).call, mine_too = second.of(who).call;
        tell(lib_string("%s joins %s and %s", who.name, one.who->name, other.who->name));
        if (who.is_analogue())
            for (const fake_call_ptr& each : {mine_too, mine})
                each->send(sig_event_rel{.transfer = true});
        else
            join_parties(*mine, *mine_too, other.who->number);
        waits(7);
        for (const fake_call_ptr& each : {mine, mine_too})
            if (!each->is_over() && !each->closed())
                wrong("a call doesn't end", who.name);
        talks_.push_back({one, other, true});
    }

    // ---- Feature codes

    void changes_settings(subscriber& who) {
        static constexpr const char* forwardings[] = {"", "21", "67", "61"};
        const auto turns = [&](bool& setting, const char* code) {
            setting = !setting;
            dials_code(who, (setting ? "*" : "#") + std::string(code) + "#");
        };
        switch (below(4)) {
        case 0:
            return turns(who.undisturbed, "42");
        case 1:
            return turns(who.lets_wait, "43");
        case 2:
            return turns(who.is_secret, "33");
        default:
            if (who.forwards != forwarded::never) {
                const auto former = static_cast<size_t>(std::exchange(who.forwards, {}));
                return dials_code(who, lib_string("#%s#", forwardings[former]));
            }
            who.substitute = &people_[below(2)]; // Anna and Bob never forward
            const size_t when = 1 + below(3);
            who.forwards = static_cast<forwarded>(when);
            dials_code(who, lib_string("*%s*%s#", forwardings[when], who.substitute->number));
        }
    }
    void gets(subscriber& who, const side& party, const std::string& code) {
        tell(lib_string("%s dials %s to get %s", who.name, code, party.who->name));
        const fake_call_ptr call = dials(who, code);
        if (!str::contains(call->received(), "SIG_CONN"))
            wrong("doesn't get the call", who.name);
        talks_.push_back({party, {&who, call}, true});
    }
    void picks_up(subscriber& who, a_talk& ringing) {
        const a_talk former = talks_.take(ringing);
        gets(who, former.caller, lib_string("*0*%s#", former.called.who->number));
        must_end(former.called);
    }
    void parks(subscriber& who, a_talk& held) {
        a_talk former = talks_.take(held);
        const side party = former.peer_of(who);
        tell(lib_string("%s parks %s", who.name, party.who->name));
        const fake_call_ptr call = dials(who, "*161");
        must_end(former.of(who));
        must_end({&who, call});
        waits(static_cast<uint32_t>(below(20)));
        gets(who, party, "#161");
        if (secret_.contains(former.of(who).call))
            secret_.insert(talks_.back().called.call);
    }

    client_rig rig_;
    std::optional<office_network> network_;
    const bool uses_sip_ = one_in(2);
    const uint32_t ticks_for_key_ = pick({10, 75, 150});
    std::array<subscriber, 4> people_{
        {{"anna", "10"}, {"bob", "20"}, {"tina", "31", "TEL1"}, {"theo", "32", "TEL2"}}};
    std::optional<started_relay> relay_;
    talks<subscriber, fake_call_ptr> talks_;
    std::map<fake_call_ptr, std::string> dialled_; // the number that each caller has dialled
    std::set<fake_call_ptr> secret_;               // calls whose user withholds the number
};

const plays<adapter> known("adapter", {.stories = 400, .steps = 60});

} // namespace

} // namespace tarv_os
