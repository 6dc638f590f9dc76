// People in three nodes of a PBX's number plan, one of whom has only a mobile, and an outside
// caller. They forward, transfer, park and pick up, and some withhold their number. Displays,
// client programs, lamps, keys and limits of calls must agree with the program's own record of who
// is connected.
#include "common/pbx/legs/leg_table.h"
#include "common/pbx/routing/forwarding.h"
#include "common/voip/fty_event.h"
#include "test/stories/calls_at_pbx.h"
#include "test/stories/colleagues.h"
#include "test/stories/display.h"
#include "test/stories/phone_on_stack.h"
#include "test/stories/shown_parties.h"
#include "test/stories/story.h"
#include "test/stories/talks.h"

namespace tarv_os {

namespace {

struct member {
    const char *name, *number; // the number in the member's own node
    const char* node = "root";
    enum class device : uint8_t { desk_phone, mobile, outside } has = device::desk_phone;
    pbx_phone phone = {};
    phone_kind kind = phone_kind::simulated;
    std::unique_ptr<client_program> client = {};
    group_lamp lamp = {};
    member* forwards_to = nullptr;
    bool forwards_always = false; // if false, forwards only when busy

    bool is_user() const { return has == device::desk_phone; }
};

class switchboard : public story {
public:
    using a_talk = talk<member, fake_call_ptr>;
    using side = a_talk::side;

    explicit switchboard(unsigned seed) : story(seed) {
        for (const char* name : {"line", "west", "east", "mob", "eve"})
            rig_.put_entry(name, {{"node", "root"}});
        line_ = rig_.add_phone("line", "0", {"<pseudo type='trunk' subscriber='555'/>"});
        rig_.put_user("east", "7", {"<pseudo type='loc' esc='0'/>"});
        rig_.put_user("west", "6", {"<pseudo type='loc'/>"});
        rig_.put_user("mob", "8", {"<pseudo type='mobility'><mobility/></pseudo>"});
        rig_.put_entry("max", {{"node", "east"}});
        rig_.put_user("max", "50", {"<fork e164='00171' mobility='mob' hw='cell'/>"});
        watcher_.phone = rig_.add_account("eve", "60", "", in_team);
        if (one_in(2)) {
            network_.emplace(rig_);
            network_->give_phone(watcher_, one_of(phone_kinds));
        }
        for (member& each : people_) {
            if (!each.is_user()) {
                each.phone = line_;
                continue;
            }
            rig_.put_entry(each.name, {{"node", each.node}});
            each.phone = rig_.add_account(each.name, each.number, "", in_team);
            if (network_)
                network_->give_phone(each, each.kind = one_of(phone_kinds));
            each.client = std::make_unique<client_program>(rig_, each.name);
            each.lamp.call = watcher_.phone.request(dialled_in("root", each.number, each.node),
                                                    fty_event_dialog_info_subscribe{});
        }
        console_ = std::make_unique<user_application>(rig_, "eve");
        legs_before_ = rig_.pbx().legs().count();
        if (network_ && one_in(2))
            network_->becomes_slow(*this);
    }

    void step() override {
        for (a_talk& each : talks_)
            if (each.rings_too_long())
                return hangs_up(*each.caller.who, each);
        if (one_in(25))
            time_passes(pick({1, 3, 10, 60}));
        else if (one_in(25))
            forwards(one_of(people_), one_of(people_));
        else if (one_in(25))
            check_limit(one_of(people_));
        else
            acts(one_of(people_));
        check();
    }

    void end() override {
        while (!talks_.empty())
            hangs_up(*talks_.front().caller.who, talks_.front());
        time_passes(10);
        nobody_rings();
        if (rig_.pbx().legs().count() != legs_before_)
            wrong("legs are left");
        check();
    }

private:
    // ---- Displays and clients

    // A number of one node, as dialled in another.
    static std::string dialled_in(std::string_view node, const std::string& number,
                                  std::string_view of) {
        static const std::map<std::string_view, std::string> way_up{
            {"root", ""}, {"east", "0"}, {"west", ""}, {"outside", "555"}},
            way_down{{"root", ""}, {"east", "7"}, {"west", "6"}, {"outside", "0"}};
        return number.empty() || node == of ? number : way_up.at(node) + way_down.at(of) + number;
    }
    static std::string dialled_by(const member& who, const member& other) {
        return dialled_in(who.node, other.number, other.node);
    }
    // Returns the party's number as it should be seen in that node.
    std::string number_of(const side& of, std::string_view node) const {
        const auto replaced = outside_.find(of.call);
        return secret_.contains(of.call)    ? ""
               : replaced != outside_.end() ? dialled_in(node, replaced->second, "outside")
                                            : dialled_in(node, of.who->number, of.who->node);
    }
    // Returns the number that a display should show. Until the call is answered, the caller sees
    // the dialled number.
    std::string number_seen_at(a_talk& of, const side& at) {
        const auto dialled = dialled_.find(at.call);
        return !of.answered && dialled != dialled_.end()
                   ? dialled_by(*at.who, *dialled->second)
                   : number_of(of.peer_of(*at.who), at.who->node);
    }
    // Returns the number that a lamp for `watched` should show. The lamps are in the root.
    std::string number_at_lamp(a_talk& of, const member& watched) {
        if (of.answered || of.called.who == &watched)
            return number_of(of.peer_of(watched), "root");
        const member& dialled = *dialled_.at(of.caller.call);
        return dialled_in("root", dialled.number, dialled.node);
    }
    std::string name_of_number(const std::string& number, const member& at) const {
        for (const member& each : people_)
            if (dialled_by(at, each) == number && each.has != member::device::outside)
                return each.name;
        return "";
    }

    void check() {
        secret_.follow(talks_);
        messages_arrive();
        rig_.play_tones();
        messages_arrive();
        for (a_talk& each : talks_)
            for (const side& at : {each.caller, each.called})
                if (at.who->is_user())
                    check_numbers_lead(*at.call, rig_.user(at.who->name));
        for (member& each : people_)
            if (each.is_user())
                check_numbers_lead(*each.lamp.call, rig_.user("eve"));
        for (a_talk& each : talks_)
            for (const side& at : {each.caller, each.called})
                check_phone(each, at);
        for (member& each : people_)
            if (each.is_user()) {
                check_client_and_lamp(each);
                check_application(each);
            }
        for (const member& each : people_)
            if (each.has != member::device::outside)
                check_busy_count(rig_.user(each.name), busy_with(each));
        check_trunk();
        nobody_rings();
    }
    // A call that only rings at the member doesn't count.
    unsigned busy_with(const member& who) {
        const std::vector<a_talk*> all = talks_.of(who);
        return std::ranges::count_if(
            all, [&](const a_talk* each) { return each->answered || each->caller.who == &who; });
    }
    // The trunk is busy with the calls of mobiles and outside callers, each on a line of its own.
    void check_trunk() {
        unsigned busy = 0;
        for (const a_talk& each : talks_)
            busy += !each.caller.who->is_user() + (each.answered && !each.called.who->is_user());
        check_busy_count(rig_.user("line"), busy);
        std::set<int32_t> lines;
        for (const pbx_connector_api* leg : rig_.user("line").calls().legs())
            if (!lines.insert(leg->marks().line_index).second)
                wrong("two calls have the same line");
    }
    void sets_limit(const member& who, std::optional<uint32_t> calls) {
        rig_.user(who.name).rewrite([&](user_record& record) {
            record.settings.busy_out = calls;
            return true;
        });
    }
    // The phone rings for another caller exactly if the member's limit of calls isn't reached. A
    // mobile takes only one call.
    void check_limit(const member& who) {
        if (who.has == member::device::outside || who.forwards_to)
            return;
        const auto limit = static_cast<uint32_t>(1 + below(2));
        tell(lib_string("%s may have %u calls, and eve calls", who.name, limit));
        sets_limit(who, limit);
        const fake_call_ptr out = watcher_.phone.dial(dialled_in("root", who.number, who.node));
        messages_arrive();
        const fake_call_ptr in = who.phone.call();
        const bool is_busy = who.is_user() ? busy_with(who) >= limit : !talks_.of(who).empty();
        if (!in != is_busy)
            wrong(in ? "a busy user is called" : "a user seems to be busy", who.name);
        if (!in && out->cause() != cause_user_busy)
            wrong("a caller isn't told that the user is busy", who.name);
        out->hang_up();
        sets_limit(who, std::nullopt);
    }
    void check_phone(a_talk& of, const side& at) {
        const side& other = of.peer_of(*at.who);
        const std::string names = lib_string("%s with %s", at.who->name, other.who->name);
        if (at.call->is_over())
            wrong("a call has ended", names);
        const std::string dialled =
            dialled_.contains(at.call) ? dialled_by(*at.who, *dialled_.at(at.call)) : "";
        const phone_display shown = display_of(*at.call, dialled);
        // False if the display still shows the dialled number of an outside line.
        const bool is_named = other.who->is_user() || shown.number != dialled;
        if (at.who->has != member::device::mobile && is_named &&
            shown.number != number_seen_at(of, at))
            wrong("sees a wrong number", lib_string("%s: '%s', not '%s'", names, shown.number,
                                                    number_of(other, at.who->node)));
        if (of.answered && at.who->is_user() && !shown.name.empty() &&
            shown.name != (other.who->has == member::device::outside ? "line" : other.who->name))
            wrong("sees a wrong name", lib_string("%s: '%s'", names, shown.name));
        if (!of.answered || of.is_held())
            return;
        if (shown.is_held)
            wrong("believes to be held", names);
        if (at.call->paused())
            wrong("hears nobody", names);
        if (!media_reach(at, other))
            wrong("sends media to somebody else", names);
        if (!talks_.key_reaches_only(at.call, other.call, [&] { messages_arrive(); }))
            wrong("a key goes astray", names);
    }
    void check_client_and_lamp(member& who) {
        who.client->read();
        who.lamp.read();
        std::vector<std::string> expected, shown, parties, lit = who.lamp.parties();
        for (a_talk* each : talks_.of(who)) {
            const std::string number = number_seen_at(*each, each->of(who));
            expected.push_back((each->answered ? "connected " : "alerting ") + number + " " +
                               name_of_number(number, who));
            parties.push_back(number_at_lamp(*each, who));
        }
        for (const auto& [id, call] : who.client->calls) // an outside party has the line's name
            shown.push_back(call.state + " " + call.number + " " +
                            (call.name == "line" ? "" : call.name));
        for (std::vector<std::string>* each : {&expected, &shown, &parties, &lit})
            std::ranges::sort(*each);
        if (shown != expected)
            wrong("a client shows another call",
                  lib_string("%s: %s, not %s", who.name, joined(shown), joined(expected)));
        if (lit != parties)
            wrong("a lamp shows another party",
                  lib_string("%s: %s, not %s", who.name, joined(lit), joined(parties)));
    }
    // Checks the party that an application sees, with its number as dialled from the PBX's root
    // node.
    void check_application(member& who) {
        static const std::regex party("<type>(peer|norm)</type>.*?(<e164>([0-9]*)</e164>|<e164/>)");
        const std::string calls =
            console_->call("Calls", console_->session + "<user>" + who.name + "</user>");
        std::vector<std::string> expected, shown;
        for (a_talk* each : talks_.of(who))
            if (each->answered)
                expected.insert(expected.end(), {number_of(each->peer_of(who), who.node),
                                                 number_of(each->peer_of(who), "root")});
            else if (each->caller.who == &who)
                expected.push_back(dialled_by(who, *dialled_.at(each->caller.call)));
            else
                expected.insert(expected.end(), {number_of(each->caller, who.node),
                                                 number_of(each->caller, "root")});
        for (std::sregex_iterator at(calls.begin(), calls.end(), party), end; at != end; ++at)
            shown.push_back((*at)[3]);
        std::ranges::sort(expected);
        std::ranges::sort(shown);
        if (shown != expected)
            wrong("an application is told of another call",
                  lib_string("%s: %s, not %s", who.name, joined(shown), joined(expected)));
    }
    void nobody_rings() {
        for (const member& each : people_)
            if (each.phone.call())
                wrong("rings for nobody", each.name);
    }

    // ---- Calls

    void acts(member& who) {
        a_talk *active = talks_.active(who), *held = talks_.held_by(who),
               *ringing = talks_.ringing_at(who);
        const bool is_held = active && active->peer_of(who).holds;
        member& other = one_of(people_);
        if (ringing && one_in(2) && !(active && (held || !active->answered)))
            return answers(*ringing);
        if (!active && !ringing && talks_.of(who).size() < 2 && one_in(2))
            return calls(who, other);
        if (who.is_user() && active && held && one_in(2) && !is_held && !held->peer_of(who).holds)
            return joins(who, *held, *active);
        if (who.is_user() && !is_held && active && active->answered && !held && !ringing)
            switch (below(5)) {
            case 0:
                return holds(who, *active);
            case 1:
                return transfers_to(who, *active, other);
            case 2:
                return transfers_by_client(who, *active, other);
            case 3:
                return parks(who, *active, other);
            default:
                break;
            }
        if (who.is_user() && ringing && one_in(4))
            return deflects(*ringing, other);
        if (who.has == member::device::mobile && active && active->answered && !is_held)
            return consults_at_mobile(who, *active, other);
        if (held && !active && one_in(2))
            return retrieves(who, *held);
        if (!who.is_user() && active && active->answered && !is_held && one_in(4))
            return changes_outside(who, *active);
        if (!talks_.of(other).empty() && one_in(4))
            return picks_up(who, other);
        if (const auto all = talks_.of(who); !all.empty() && one_in(6))
            hangs_up(who, *all[below(all.size())]);
        else if (all.size() == 1 && all[0]->peer_of(who).who->is_user() && one_in(4))
            both_act(who, *all[0]);
    }

    // Returns the member that a call to `called` reaches, or null if there is none.
    member* reached(member& called, const member& by) {
        member* const at = called.forwards_always ? called.forwards_to : &called;
        const bool is_possible = at != &by && &called != &by && (at->is_user() || by.is_user()) &&
                                 (at->has != member::device::mobile || talks_.of(*at).empty());
        return is_possible ? at : nullptr;
    }
    void forwards(member& who, member& to) {
        const bool is_target = std::ranges::any_of(
            people_, [&](const member& each) { return each.forwards_to == &who; });
        if (!who.is_user() || is_target || to.forwards_to)
            return;
        for (const diversion_kind each : {diversion_kind::cfu, diversion_kind::cfb})
            clear_forward(rig_.user(who.name), each);
        serial_queue_run();
        who.forwards_to = who.forwards_to || &to == &who ? nullptr : &to;
        who.forwards_always = who.forwards_to && one_in(2);
        tell(!who.forwards_to ? lib_string("%s forwards no more", who.name)
                              : lib_string("%s forwards to %s%s", who.name, to.name,
                                           who.forwards_always ? "" : " when he is busy"));
        if (who.forwards_to)
            set_forward(rig_.user(who.name),
                        who.forwards_always ? diversion_kind::cfu : diversion_kind::cfb,
                        {party_number::from_text(dialled_by(who, to))});
        serial_queue_run();
    }

    bool is_free(const member& who) {
        if (!who.is_user() && one_in(8))
            return false; // the party or all lines are busy with calls of others
        const std::vector<a_talk*> all = talks_.of(who);
        return all.empty() || (all.size() == 1 && all[0]->answered && !all[0]->of(who).holds);
    }
    fake_call_ptr rings_at(member& called) {
        messages_arrive();
        fake_call_ptr call = called.phone.call();
        if (!call)
            wrong("isn't called", called.name);
        const std::string number = called.is_user()                       ? called.number
                                   : called.has == member::device::mobile ? "171"
                                                                          : called.number;
        if (!called.is_user() && call->setup().cdpn.digits() != number)
            wrong("is called by a wrong number", called.name);
        return call;
    }
    void calls(member& who, member& other) {
        member* const at = reached(other, who);
        if (!at || who.has == member::device::mobile)
            return;
        const bool is_secret = who.is_user() && one_in(5);
        tell(lib_string("%s calls %s%s", who.name, other.name, is_secret ? " secretly" : ""));
        const std::string own_number = is_secret       ? lib_string("R%s", who.number)
                                       : who.is_user() ? ""
                                                       : who.number;
        const fake_call_ptr out = who.phone.dial(dialled_by(who, other), own_number);
        if (!out)
            wrong("the call isn't taken", who.name);
        if (is_secret)
            secret_.insert(out);
        dialled_[out] = &other;
        const fake_call_ptr in = rings_at(*at);
        check_mobile(*at, in, {&who, out});
        if (!is_free(*at)) {
            tell(at->is_user() ? lib_string("%s is busy", at->name) : "all lines are busy");
            in->hang_up(at->is_user() ? cause_user_busy : cause_no_circuit);
            if (!forwards_on_busy(*at, {&who, out}))
                must_end({in, out}, who);
            return;
        }
        in->alert();
        talks_.push_back({{&who, out}, {at, in}});
    }
    // Forwards a party that calls a busy member. Returns false if no one takes the call there.
    bool forwards_on_busy(const member& busy, const side& party) {
        member* const next = busy.forwards_always ? nullptr : busy.forwards_to;
        const bool is_engaged = next && (next == party.who || !talks_.of(*next).empty());
        if (!next || (next->has == member::device::mobile && is_engaged))
            return false;
        const fake_call_ptr in = rings_at(*next);
        in->alert();
        const bool does = next != party.who && (next->is_user() || party.who->is_user()) &&
                          talks_.of(*next).empty();
        tell(lib_string("%s %s for him", next->name, does ? "answers" : "declines"));
        if (!does) {
            in->hang_up(cause_user_busy);
            return false;
        }
        in->answer();
        talks_.push_back({party, {next, in}, true});
        return true;
    }
    void answers(a_talk& ringing) {
        member& who = *ringing.called.who;
        if (a_talk* active = talks_.active(who))
            holds(who, *active);
        tell(lib_string("%s answers %s", who.name, ringing.caller.who->name));
        ringing.called.call->answer();
        ringing.answered = true;
    }
    void holds(member& who, a_talk& active) {
        tell(lib_string("%s holds %s", who.name, active.peer_of(who).who->name));
        active.of(who).holds = true;
        active.of(who).call->send_facility(fty_event_hold_notify{});
    }
    void retrieves(member& who, a_talk& held) {
        tell(lib_string("%s retrieves %s", who.name, held.peer_of(who).who->name));
        held.of(who).holds = false;
        held.of(who).call->send_facility(fty_event_retrieve_notify{});
    }
    void hangs_up(member& who, a_talk& one) {
        a_talk ended = talks_.take(one);
        tell(lib_string("%s hangs up on %s", who.name, ended.peer_of(who).who->name));
        ended.of(who).call->hang_up();
        must_end({ended.caller.call, ended.called.call}, who);
    }
    // Both parties act at the same moment: neither phone knows yet what the other one does.
    void both_act(member& who, a_talk& one) {
        member& other = *one.peer_of(who).who;
        if (talks_.of(other).size() > 1 || one.is_held() ||
            (!one.answered && one.called.who == &who))
            return;
        tell("at the same moment:");
        if (one.answered && who.is_user() && one_in(2)) {
            holds(who, one);
            holds(other, one);
            messages_arrive();
            retrieves(who, one);
            messages_arrive();
            return retrieves(other, one);
        }
        if (!one.answered)
            answers(one);
        else if (one_in(2))
            holds(other, one);
        else
            one.of(other).call->hang_up();
        hangs_up(who, one);
    }
    void must_end(std::initializer_list<fake_call_ptr> calls, const member& who) {
        messages_arrive();
        for (const fake_call_ptr& each : calls)
            if (!each->is_over())
                wrong("a call doesn't end", who.name);
    }

    // ---- Transfers

    // No one has taken the call of a transferred party, so the PBX calls the user back who has
    // transferred it.
    void recalls(member& user, const side& party) {
        const fake_call_ptr again = rings_at(user);
        again->alert();
        tell(lib_string("%s is called back", user.name));
        if (one_in(3)) {
            tell("and declines");
            again->hang_up(cause_call_rejected);
            if (!forwards_on_busy(user, party))
                must_end({party.call}, user);
            return must_end({again}, user);
        }
        takes_next(user, again);
        talks_.push_back({party, {&user, again}, true});
    }
    void check_mobile(const member& at, const fake_call_ptr& in, const side& caller) {
        if (at.has != member::device::mobile)
            return;
        const party_number& cgpn = in->setup().cgpn;
        const std::string shown(cgpn.is_restricted() ? "" : cgpn.digits());
        if (shown != number_of(caller, "outside"))
            wrong("a mobile sees a wrong number", shown);
    }
    // The target of a transfer rings, and answers or declines the party's call.
    bool takes(member& target, const side& party, const fake_call_ptr& in) {
        check_mobile(target, in, party);
        in->alert();
        const bool does = is_free(target) && talks_.of(target).empty() && !one_in(3);
        tell(lib_string("%s %s", target.name, does ? "answers" : "declines"));
        if (!does) {
            in->hang_up(
                pick({cause_user_busy, target.is_user() ? cause_call_rejected : cause_no_circuit}));
            return forwards_on_busy(target, party);
        }
        in->answer();
        talks_.push_back({party, {&target, in}, true});
        return true;
    }
    void joins(member& who, a_talk& held, a_talk& active) {
        if (held.peer_of(who).who == active.peer_of(who).who)
            return;
        a_talk first = talks_.take(held), second = talks_.take(active);
        const side one = first.peer_of(who), other = second.peer_of(who);
        const fake_call_ptr mine = first.of(who).call, mine_too = second.of(who).call;
        tell(lib_string("%s joins %s and %s", who.name, one.who->name, other.who->name));
        if (is_sip(who.kind) && !second.answered) // a SIP phone repeats the number that it dialled
            mine->transfer_to(dialled_by(who, *dialled_[mine_too]));
        else
            join_parties(*mine, *mine_too, dialled_by(who, *other.who));
        must_end({mine, mine_too}, who);
        if (second.answered) {
            talks_.push_back({one, other, true});
            return;
        }
        if (is_free(*other.who) && !one_in(3)) {
            takes_next(*other.who, other.call);
            talks_.push_back({one, other, true});
            return;
        }
        tell(lib_string("%s declines", other.who->name));
        other.call->hang_up(cause_call_rejected);
        if (!forwards_on_busy(*other.who, one))
            recalls(who, one);
    }
    void transfers_to(member& who, a_talk& active, member& other) {
        member& sent = *active.peer_of(who).who;
        member* const target = reached(other, sent);
        if (!target || target == &who || &other == &who)
            return;
        a_talk former = talks_.take(active);
        const side mine = former.of(who), party = former.peer_of(who);
        tell(lib_string("%s sends %s to %s", who.name, sent.name, other.name));
        mine.call->transfer_to(dialled_by(who, other));
        if (one_in(6)) {
            tell(lib_string("%s hangs up at the same moment", sent.name));
            party.call->hang_up();
            must_end({mine.call, party.call}, who);
            while (const fake_call_ptr in = target->phone.call())
                must_end({in}, *target);
            return;
        }
        const fake_call_ptr in = rings_at(*target);
        const bool leaves = one_in(2);
        if (leaves) {
            tell("and hangs up");
            mine.call->hang_up();
            messages_arrive();
        }
        if (takes(*target, party, in))
            return must_end({mine.call}, who);
        if (leaves)
            return recalls(who, party);
        talks_.push_back(former);
    }
    void transfers_by_client(member& who, a_talk& active, member& other) {
        member& sent = *active.peer_of(who).who;
        member* const target = reached(other, sent);
        if (!target || target == &who || &other == &who)
            return;
        a_talk former = talks_.take(active);
        const side party = former.peer_of(who);
        tell(lib_string("%s's client sends %s to %s", who.name, sent.name, other.name));
        who.client->ask("call-transfer", {{"id", who.client->calls.begin()->first},
                                          {"number", dialled_by(who, other)},
                                          {"name", ""}});
        const fake_call_ptr in = rings_at(*target);
        must_end({former.of(who).call}, who);
        if (!takes(*target, party, in))
            recalls(who, party);
    }
    // The ringing phone deflects the caller to another member.
    void deflects(a_talk& ringing, member& other) {
        member& by = *ringing.called.who;
        member* const target = reached(other, *ringing.caller.who);
        if (!target || target == &by || &other == &by || !talks_.of(*target).empty())
            return;
        a_talk former = talks_.take(ringing);
        tell(lib_string("%s deflects %s to %s", by.name, former.caller.who->name, other.name));
        former.called.call->send_facility(fty_event_diversion_callreroute{
            .called = {party_number::from_text(dialled_by(by, other))}});
        const fake_call_ptr in = rings_at(*target);
        must_end({former.called.call}, by);
        in->alert();
        talks_.push_back({former.caller, {target, in}});
        talks_.back().since = former.since; // the caller still waits
    }
    void consults_at_mobile(member& who, a_talk& active, member& other) {
        member* const target = other.is_user() ? reached(other, who) : nullptr;
        if (!target || target->forwards_to || active.has(*target) || active.has(other))
            return;
        a_talk former = talks_.take(active);
        const side mine = former.of(who), party = former.peer_of(who);
        tell(lib_string("%s dials %s at his mobile", who.name, other.name));
        press(mine.call, "**");
        rig_.play_tones();
        press(mine.call, dialled_by(who, other));
        run_for(75);
        const fake_call_ptr in = rings_at(*target);
        in->alert();
        check_busy_count(rig_.user(who.name), 2);
        rig_.play_tones();
        const bool waits = one_in(2), does = is_free(*target) && !one_in(3);
        if (waits && does)
            takes_next(*target, in);
        if (waits && !does) {
            tell(lib_string("%s declines", target->name));
            in->hang_up(cause_user_busy);
            messages_arrive();
            rig_.play_tones();
            press(mine.call, "**"); // retrieves the party
            talks_.push_back(former);
            return;
        }
        tell("and joins them");
        press(mine.call, "**4");
        must_end({mine.call}, who);
        if (!waits && !does) {
            tell(lib_string("%s declines", target->name));
            in->hang_up(cause_call_rejected);
            return recalls(who, party);
        }
        if (!waits)
            takes_next(*target, in);
        talks_.push_back({party, {target, in}, true});
    }
    void takes_next(member& who, const fake_call_ptr& in) {
        if (a_talk* active = talks_.active(who))
            holds(who, *active);
        tell(lib_string("%s answers", who.name));
        in->answer();
    }
    static void press(const fake_call_ptr& at, std::string_view keys) {
        for (const char key : keys)
            at->press(key);
    }
    void parks(member& who, a_talk& active, member& at) {
        member& picker = one_of(people_);
        if (!at.is_user() || !picker.is_user() || !talks_.of(picker).empty() ||
            active.has(picker) || talks_.ringing_at(at)) // a ringing call would be picked up
            return;
        a_talk former = talks_.take(active);
        const side party = former.peer_of(who);
        tell(lib_string("%s parks %s at %s, and %s takes him", who.name, party.who->name, at.name,
                        picker.name));
        const std::string place = dialled_by(who, at);
        if (is_sip(who.kind) || one_in(4))
            who.client->ask(
                "call-parkto",
                {{"id", who.client->calls.begin()->first}, {"number", place}, {"name", ""}});
        else
            former.of(who).call->send_facility(fty_event_cp_park{
                .parked_to = {party_number::from_text(place)}, .park_position = UINT32_MAX});
        must_end({former.of(who).call}, who);
        if (one_in(2))
            time_passes(2);
        fetches_call_at(picker, at);
        const fake_call_ptr in = rings_at(picker);
        in->answer();
        talks_.push_back({party, {&picker, in}, true});
    }
    // Moves the call that rings or is parked at a member. SIP phones can't ask for it.
    void fetches_call_at(const member& who, const member& from) {
        if (!is_sip(who.kind) && !one_in(4))
            return ask_for_call_at(dialled_by(who, from), who.phone);
        user_application app(rig_, who.name);
        app.call("UserPickup",
                 app.user + lib_string("<cn>%s</cn><position>-1</position>", from.name));
    }
    void picks_up(member& who, member& from) {
        a_talk* const ringing = talks_.ringing_at(from);
        if (!ringing || !who.is_user() || !from.is_user() || !talks_.of(who).empty())
            return;
        a_talk former = talks_.take(*ringing);
        tell(lib_string("%s picks up %s from %s", who.name, former.caller.who->name, from.name));
        const bool both_answer = talks_.of(from).empty() && one_in(3);
        if (both_answer) {
            tell(lib_string("%s answers at the same moment", from.name));
            former.called.call->answer();
        }
        fetches_call_at(who, from);
        messages_arrive();
        if (both_answer && !former.called.call->is_over()) {
            former.answered = true;
            talks_.push_back(former);
            return;
        }
        const fake_call_ptr in = rings_at(who);
        in->answer();
        must_end({former.called.call}, from);
        talks_.push_back({former.caller, {&who, in}, true});
    }
    // The outside network, or a PBX in it, transfers its end of the call to another number.
    void changes_outside(member& who, a_talk& active) {
        if (who.has == member::device::mobile)
            return;
        const std::string now = lib_string("0%i", static_cast<int>(200 + below(700)));
        const fake_call_ptr& call = active.of(who).call;
        tell(lib_string("%s gives his call to %s", who.name, now));
        if (one_in(2))
            call->send_facility(fty_event_hold_notify{});
        call->send_facility(fty_event_ct_complete{.redirection = {party_number::from_text(now)}});
        outside_[call] = now;
        secret_.has_new_party(call);
    }

    void messages_arrive() {
        tarv_os::messages_arrive(network_);
        read_clients();
    }
    void time_passes(int seconds) {
        tell(lib_string("%i s", seconds));
        for (; seconds > 0; --seconds) {
            run_for(ticks_per_second);
            read_clients();
        }
    }
    void read_clients() { // so that each has an open request for updates
        for (member& each : people_)
            if (each.client)
                each.client->read();
    }

    client_rig rig_;
    std::optional<office_network> network_; // if phones have real stacks
    std::unique_ptr<user_application> console_;
    pbx_phone line_;
    member watcher_{"eve", "60"};
    std::array<member, 6> people_{{{"anna", "10"},
                                   {"bob", "20", "west"},
                                   {"carol", "30", "east"},
                                   {"dora", "40", "east"},
                                   {"max", "50", "east", member::device::mobile},
                                   {"a stranger", "0999", "outside", member::device::outside}}};
    talks<member, fake_call_ptr> talks_;
    secret_calls<member, fake_call_ptr> secret_;
    // Numbers of outside parties that replaced another party in their call.
    std::map<fake_call_ptr, std::string> outside_;
    std::map<fake_call_ptr, const member*> dialled_;
    size_t legs_before_ = 0;
};

const plays<switchboard> known("switchboard", {.stories = 400, .steps = 80});

} // namespace

} // namespace tarv_os
