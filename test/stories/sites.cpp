// A head office and two branches, each with a PBX that serves its own two people. They call each
// other, and forward and transfer calls across the lines between the sites, which fail at times.
// Displays must be right, and so must the lamps that show the calls of people at the other site.
#include "common/pbx/legs/leg_table.h"
#include "common/pbx/registrar/voip_interfaces.h"
#include "common/pbx/routing/forwarding.h"
#include "common/pbx/routing/transfer.h"
#include "common/pbx/users/pbx_user.h"
#include "common/pbx/users/user_calls.h"
#include "common/pbx/users/user_table.h"
#include "common/pbx/watch/monitors.h"
#include "common/voip/fty_event.h"
#include "test/stories/colleagues.h"
#include "test/stories/display.h"
#include "test/stories/shown_parties.h"
#include "test/stories/slow_network.h"
#include "test/stories/story.h"
#include "test/stories/talks.h"
#include "test/unit/rig/h323_rig.h"
#include "test/unit/rig/pbx_admin_client.h"

namespace tarv_os {

namespace {

struct site_member {
    const char *name, *number, *site;
    const char* node = "root"; // part of the number plan; each has people at both sites
    started_pbx* pbx = nullptr;
    pbx_phone phone = {};
};

struct distant_lamp final : pbx_dialog_info {
    void monitor_state(const endpoint_addr&, bool, uint32_t) override {}
    void dialog_added(pbx_connector_api& leg, bool) override { calls.insert(&leg); }
    void dialog_deleted(pbx_connector_api& leg) override { calls.erase(&leg); }
    std::set<const pbx_connector_api*> calls;
};

class sites : public story {
public:
    using a_talk = talk<site_member, fake_call_ptr>;

    explicit sites(unsigned seed) : story(seed) {
        surroundings_.kernel.random_step = surroundings_.kernel.unique_id_step = 1;
        master_.pbx().interfaces().add(master_.stack());
        pbx_admin_client admin(master_);
        admin.command("<add><admin pwd='shared'/></add>");
        for (const char* each : {south, west})
            admin.command(lib_string("<add><user cn='%s' h323='%s' loc='north'>"
                                     "<pseudo type='loc'/></user></add>",
                                     each, each));
        admin.command("<add><user cn='Branch' h323='branch' e164='7' node='root' loc='north'>"
                      "<pseudo type='loc' esc='0'/></user></add>");
        add_people(admin, {north, south, west});
        admin.command("<add><user cn='team' h323='team' e164='80' node='root' loc='north'>"
                      "<fork e164='10'/><fork e164='30'/><fork e164='50'/></user></add>");
        // One branch has a copy of the whole directory, the other one only its own people.
        open(south_pbx_, "PBX0", "south /rep-slave on /rep-slave-id m", "SOUTH");
        open(west_pbx_, "PBX1", "west", "WEST");
        pbx_admin_client at_west(*west_pbx_);
        add_people(at_west, {west});
        run_for(10 * ticks_per_second);
        for (site_member& each : people_) {
            each.pbx = each.site == north   ? &master_
                       : each.site == south ? &*south_pbx_
                                            : &*west_pbx_;
            each.phone = each.pbx->register_phone(each.name);
        }
        carol_at_annas_ = watch(people_[0], people_[2], at_annas_);
        anna_at_carols_ = watch(people_[2], people_[0], at_carols_);
        run_for(60 * ticks_per_second);
        legs_before_ = legs();
        if (one_in(2))
            makes_slow(network_, *this, {south_.addr});
    }
    ~sites() override {
        carol_at_annas_ = {};
        anna_at_carols_ = {};
    }

    void step() override {
        for (a_talk& each : talks_)
            if (each.rings_too_long())
                return hangs_up(*each.caller.who, each);
        if (one_in(60))
            line_fails();
        else
            acts(one_of(people_));
        waits(50);
        check();
    }

    void end() override {
        while (!talks_.empty())
            hangs_up(*talks_.front().caller.who, talks_.front());
        waits(10 * ticks_per_second);
        if (const size_t left = legs(); left != legs_before_)
            wrong("legs are left", lib_string("%u, not %u", left, legs_before_));
        for (size_t caller = 0; caller < people_.size(); ++caller) {
            calls(people_[caller], people_[(caller + 1) % people_.size()]);
            answers(talks_.front());
            waits(50);
            check();
            hangs_up(people_[caller], talks_.front());
        }
    }

private:
    static constexpr char north[] = "north", south[] = "south", west[] = "west",
                          branch[] = "branch";

    void add_people(pbx_admin_client& admin, std::initializer_list<std::string_view> of) {
        for (const site_member& each : people_)
            if (std::ranges::count(of, each.site))
                admin.command(lib_string("<add><user cn='%s' h323='%s' e164='%s' node='%s' "
                                         "loc='%s'><grp name='t' mode='active'/><allow name='t' "
                                         "grp='true' dialog='true' ids='true'/></user></add>",
                                         each.name, each.name, each.number, each.node, each.site));
    }
    static void open(std::optional<started_pbx>& pbx, const char* name, const char* location,
                     const char* stack) {
        pbx.emplace(name,
                    lib_string("/mode slave /gk-id pbx.example /slave 192.0.2.1 /loc %s", location),
                    lib_string("%s_TCP", stack), stack);
        pbx->pbx().interfaces().add(pbx->stack());
        pbx_admin_client(*pbx).command("<add><admin pwd='shared'/></add>");
    }

    static std::string dialled_by(const site_member& who, const site_member& other) {
        const char* const way = who.node == other.node ? "" : who.node == branch ? "0" : "7";
        return std::string(way) + other.number;
    }

    monitor_handle watch(const site_member& who, const site_member& other, distant_lamp& lamp) {
        return monitor_dialog(who.pbx->user(who.name), lamp,
                              sig_party::from_text(dialled_by(who, other)));
    }
    size_t legs() const {
        return master_.pbx().legs().count() + south_pbx_->pbx().legs().count() +
               west_pbx_->pbx().legs().count();
    }
    void waits(uint32_t ticks) {
        for (; ticks; --ticks) {
            run_for(1);
            master_.play_tones();
            south_pbx_->play_tones();
            west_pbx_->play_tones();
        }
    }

    void check() {
        secret_.follow(talks_);
        for (const a_talk& each : talks_)
            for (const auto& [side, other] :
                 {std::pair(each.caller, each.called), std::pair(each.called, each.caller)}) {
                const std::string names = lib_string("%s with %s", side.who->name, other.who->name);
                if (side.call->is_over())
                    wrong("a call has ended", names);
                check_numbers_lead(*side.call, side.who->pbx->user(side.who->name));
                const phone_display shown = display_of(*side.call, dialled_[side.call]);
                // Before the answer, the caller's display may lag behind a transfer.
                const bool may_lag = !each.answered && side.call == each.caller.call;
                const std::string number =
                    secret_.contains(other.call) ? "" : dialled_by(*side.who, *other.who);
                if (shown.number != number && !may_lag)
                    wrong("a phone shows a wrong number",
                          lib_string("%s: '%s', not '%s'", names, shown.number, number));
                if (!shown.name.empty() && shown.name != other.who->name && !may_lag)
                    wrong("a phone shows a wrong name", lib_string("%s: '%s'", names, shown.name));
                if (!each.answered || each.is_held())
                    continue;
                if (shown.is_held)
                    wrong("believes to be held", names);
                if (side.call->paused())
                    wrong("hears nobody", names);
                // After some transfers, a call may lead over the slow line ten times.
                if (!talks_.key_reaches_only(side.call, other.call, [this] { waits(100); }))
                    wrong("a key goes astray", names);
            }
        check_lamp(at_annas_, people_[2]);
        check_lamp(at_carols_, people_[0]);
    }
    void check_lamp(const distant_lamp& lamp, const site_member& of) {
        if (lamp.calls.empty() != talks_.of(of).empty())
            wrong("a lamp at the other site is wrong",
                  lib_string("that of %s shows %u calls", of.name, lamp.calls.size()));
    }

    // ---- Events

    void line_fails() {
        const uint32_t seconds = pick({1, 10, 60, 400, 4000});
        const bool all_wait = one_in(2);
        const ip_addr& site = pick({&south_, &west_})->addr;
        tell(lib_string("no line to %a for %u s; all %s", site, seconds,
                        all_wait ? "wait" : "hang up"));
        network_.unplug(site);
        waits(seconds * ticks_per_second);
        if (!all_wait) {
            for (const a_talk& each : talks_)
                for (const fake_call_ptr& call : {each.caller.call, each.called.call})
                    call->hang_up();
            talks_.clear();
        }
        network_.plug_in(site);
        waits(900 * ticks_per_second);
        // A person who has connected two others may be called back.
        talks_.remove_if([](const a_talk& each) {
            if (!each.answered)
                for (const fake_call_ptr& call : {each.caller.call, each.called.call})
                    call->hang_up();
            return !each.answered;
        });
        for (site_member& each : people_)
            while (const fake_call_ptr call = each.phone.call())
                if (!call->is_over())
                    call->hang_up();
        waits(50);
        talks_.remove_if([](const a_talk& each) {
            const bool lost = each.caller.call->is_over();
            if (lost != each.called.call->is_over())
                wrong("one is left alone after an outage", each.names());
            return lost;
        });
    }
    void acts(site_member& who) {
        a_talk *active = talks_.active(who), *held = talks_.held_by(who),
               *ringing = talks_.ringing_at(who);
        site_member& other = one_of(people_);
        const bool is_other_free = &other != &who && talks_.of(other).empty();
        if (ringing && !active) {
            if (one_in(5) && is_other_free && ringing->caller.who != &other)
                deflects(*ringing, other);
            else if (!one_in(3))
                answers(*ringing);
            return;
        }
        if (!active && !held && one_in(3))
            for (site_member& from : people_)
                if (from.pbx == who.pbx && &from != &who)
                    if (a_talk* there = talks_.ringing_at(from); there && there->caller.who != &who)
                        return picks_up(who, from, *there);
        if (!active && one_in(8))
            return calls_team(who);
        if (!active && is_other_free && one_in(2)) {
            site_member& third = one_of(people_);
            if (&third != &who && &third != &other && talks_.of(third).empty() && one_in(3))
                return calls_forwarded(who, other, third);
            return calls(who, other);
        }
        if (held && !active)
            return retrieves(who, *held);
        if (!active || active->peer_of(who).holds)
            return;
        if (held) {
            if (one_in(2))
                joins(who, *held, *active);
            return;
        }
        if (!active->answered)
            return;
        switch (below(9)) {
        case 4:
        case 5:
            return parks(who, *active, other);
        case 6:
            if (is_other_free)
                transfers_by_client(who, *active, other);
            return;
        case 7:
            if (is_other_free)
                fails_to_transfer(who, *active, other);
            return;
        case 0:
            return hangs_up(who, *active);
        case 1:
            if (is_other_free)
                transfers_to(who, *active, other);
            return;
        default:
            return holds(who, *active);
        }
    }
    fake_call_ptr rings_at(const site_member& called) {
        waits(60);
        fake_call_ptr call = called.phone.call();
        while (call && call->is_over())
            call = called.phone.call();
        if (!call)
            wrong("isn't called", called.name);
        call->alert();
        return call;
    }
    // Calls a person who, at the moment, forwards all calls.
    void calls_forwarded(site_member& who, site_member& other, site_member& third) {
        tell(lib_string("%s forwards to %s", other.name, third.name));
        pbx_user& user = other.pbx->user(other.name);
        set_forward(user, diversion_kind::cfu, sig_party::from_text(dialled_by(other, third)));
        waits(50);
        calls(who, other, third);
        clear_forward(user, diversion_kind::cfu);
        waits(50);
    }
    void calls(site_member& who, site_member& other) { calls(who, other, other); }
    void calls(site_member& who, site_member& other, site_member& reached) {
        const bool is_secret = one_in(5);
        tell(lib_string("%s calls %s%s", who.name, other.name, is_secret ? " secretly" : ""));
        const fake_call_ptr out =
            who.phone.dial(dialled_by(who, other), is_secret ? lib_string("R%s", who.number) : "");
        if (!out)
            wrong("can't call", who.name);
        if (is_secret)
            secret_.insert(out);
        dialled_[out] = dialled_by(who, other);
        talks_.push_back({{&who, out}, {&reached, rings_at(reached)}});
    }
    // Calls a group with a member at each site.
    void calls_team(site_member& who) {
        const std::array members{&people_[0], &people_[2], &people_[4]};
        if (std::ranges::any_of(members, [&](const site_member* each) {
                return each == &who || !talks_.of(*each).empty();
            }))
            return;
        tell(lib_string("%s calls the team", who.name));
        const fake_call_ptr out = who.phone.dial(who.node == branch ? "080" : "80");
        std::map<site_member*, fake_call_ptr> ringing;
        for (site_member* each : members)
            ringing[each] = rings_at(*each);
        site_member& first = *one_of(members);
        for (site_member* each : members)
            if (each != &first && one_in(4)) {
                tell(lib_string("%s is busy", each->name));
                ringing[each]->hang_up(cause_user_busy);
            }
        tell(lib_string("%s answers", first.name));
        ringing[&first]->answer();
        waits(50);
        for (const auto& [member, call] : ringing)
            if (call->is_over() == (member == &first))
                wrong("the wrong phone of a team rings", member->name);
        talks_.push_back({{&who, out}, {&first, ringing[&first]}, true});
    }
    static void answers(a_talk& ringing) {
        tell(lib_string("%s answers %s", ringing.called.who->name, ringing.caller.who->name));
        ringing.called.call->answer();
        ringing.answered = true;
    }
    static void holds(const site_member& who, a_talk& active) {
        tell(lib_string("%s holds %s", who.name, active.peer_of(who).who->name));
        active.of(who).call->send_facility(fty_event_hold_notify{});
        active.of(who).holds = true;
    }
    static void retrieves(const site_member& who, a_talk& held) {
        tell(lib_string("%s retrieves %s", who.name, held.peer_of(who).who->name));
        held.of(who).call->send_facility(fty_event_retrieve_notify{});
        held.of(who).holds = false;
    }
    void hangs_up(const site_member& who, a_talk& one) {
        a_talk ended = talks_.take(one);
        tell(lib_string("%s hangs up on %s", who.name, ended.peer_of(who).who->name));
        ended.of(who).call->hang_up();
        waits(100);
        if (!ended.peer_of(who).call->is_over())
            wrong("a call doesn't end", ended.names());
    }
    void joins(const site_member& who, a_talk& held, a_talk& active) {
        a_talk first = talks_.take(held), second = talks_.take(active);
        const a_talk::side one = first.peer_of(who), other = second.peer_of(who);
        const fake_call_ptr mine = first.of(who).call, mine_too = second.of(who).call;
        tell(lib_string("%s joins %s and %s", who.name, one.who->name, other.who->name));
        mine->transfer_to(*mine_too, dialled_by(who, *other.who));
        must_end({mine, mine_too}, who);
        talks_.push_back({one, other, second.answered});
    }
    void transfers_to(const site_member& who, a_talk& active, site_member& target) {
        a_talk former = talks_.take(active);
        const a_talk::side sent = former.peer_of(who);
        tell(lib_string("%s sends %s to %s", who.name, sent.who->name, target.name));
        former.of(who).call->transfer_to(dialled_by(who, target));
        talks_.push_back({sent, {&target, rings_at(target)}});
        answers(talks_.back());
        must_end({former.of(who).call}, who);
    }
    void parks(site_member& who, a_talk& active, site_member& at) {
        site_member& picker = one_of(people_);
        if (at.pbx != who.pbx || picker.pbx != who.pbx || !talks_.of(picker).empty() ||
            active.has(picker) || talks_.ringing_at(at))
            return;
        a_talk former = talks_.take(active);
        const a_talk::side party = former.peer_of(who);
        tell(lib_string("%s parks %s at %s, and %s takes him", who.name, party.who->name, at.name,
                        picker.name));
        former.of(who).call->send_facility(
            fty_event_cp_park{.parked_to = {party_number::from_text(dialled_by(who, at))},
                              .park_position = UINT32_MAX});
        must_end({former.of(who).call}, who);
        if (one_in(2))
            waits(100);
        ask_for_call_at(dialled_by(picker, at), picker.phone);
        const fake_call_ptr in = rings_at(picker);
        in->answer();
        waits(50);
        talks_.push_back({party, {&picker, in}, true});
    }
    void picks_up(site_member& who, site_member& from, a_talk& ringing) {
        a_talk former = talks_.take(ringing);
        tell(lib_string("%s picks up %s from %s", who.name, former.caller.who->name, from.name));
        ask_for_call_at(dialled_by(who, from), who.phone);
        const fake_call_ptr in = rings_at(who);
        in->answer();
        waits(50);
        must_end({former.called.call}, from);
        talks_.push_back({former.caller, {&who, in}, true});
    }
    void deflects(a_talk& ringing, site_member& other) {
        site_member& by = *ringing.called.who;
        a_talk former = talks_.take(ringing);
        tell(lib_string("%s deflects %s to %s", by.name, former.caller.who->name, other.name));
        former.called.call->send_facility(fty_event_diversion_callreroute{
            .called = {party_number::from_text(dialled_by(by, other))}});
        const fake_call_ptr in = rings_at(other);
        must_end({former.called.call}, by);
        talks_.push_back({former.caller, {&other, in}});
    }
    pbx_connector_api* leg_of(const site_member& who) {
        for (pbx_connector_api* leg : who.pbx->user(who.name).calls().legs())
            if (leg->marks().is_ordinary && leg->links().peer() &&
                !leg->state().has(call_flag::holding))
                return leg;
        return nullptr;
    }
    void transfers_by_client(site_member& who, a_talk& active, site_member& target) {
        pbx_connector_api* leg = leg_of(who);
        if (!leg || talks_.of(who).size() > 1)
            return;
        a_talk former = talks_.take(active);
        const a_talk::side sent = former.peer_of(who);
        tell(lib_string("%s's client sends %s to %s", who.name, sent.who->name, target.name));
        if (!redirect(*leg->links().peer(), who.pbx->user(who.name),
                      {party_number::from_text(dialled_by(who, target))}, {}))
            wrong("redirect fails");
        serial_queue_run();
        const fake_call_ptr in = rings_at(target);
        must_end({former.of(who).call}, who);
        if (one_in(2)) {
            talks_.push_back({sent, {&target, in}});
            return answers(talks_.back());
        }
        declines(who, sent, target, in);
    }
    // The target declines, so the transferred party is sent back to `who`.
    void declines(site_member& who, const a_talk::side& sent, const site_member& target,
                  const fake_call_ptr& in) {
        tell(lib_string("%s declines", target.name));
        in->hang_up(cause_call_rejected);
        const fake_call_ptr again = rings_at(who);
        tell(lib_string("%s is called back", who.name));
        again->answer();
        waits(50);
        talks_.push_back({sent, {&who, again}, true});
    }
    void fails_to_transfer(site_member& who, a_talk& active, site_member& target) {
        a_talk former = talks_.take(active);
        const a_talk::side sent = former.peer_of(who);
        tell(lib_string("%s sends %s to %s", who.name, sent.who->name, target.name));
        former.of(who).call->transfer_to(dialled_by(who, target));
        const fake_call_ptr in = rings_at(target);
        if (one_in(2)) {
            tell(lib_string("%s declines", target.name));
            in->hang_up(cause_call_rejected);
            waits(50);
            talks_.push_back(former);
            return;
        }
        tell("and hangs up");
        former.of(who).call->hang_up();
        waits(20);
        declines(who, sent, target, in);
    }
    void must_end(std::initializer_list<fake_call_ptr> calls, const site_member& who) {
        waits(50);
        for (const fake_call_ptr& each : calls)
            if (!each->is_over())
                wrong("who has transferred isn't released", who.name);
    }

    pbx_surroundings surroundings_;
    memory_network network_;
    h323_device north_{network_, "NORTH", ip_addr::v4(192, 0, 2, 1)};
    h323_device south_{network_, "SOUTH", ip_addr::v4(192, 0, 2, 2)};
    h323_device west_{network_, "WEST", ip_addr::v4(192, 0, 2, 3)};
    // The directories of all PBXs share the variables of this process, so the master's has another
    // name.
    started_pbx master_{"PBX0-m", "/mode master /gk-id pbx.example /loc north /client-enabled",
                        "NORTH_TCP", "NORTH"};
    std::optional<started_pbx> south_pbx_, west_pbx_;
    std::array<site_member, 6> people_{{{"anna", "10", north},
                                        {"bob", "20", north, branch},
                                        {"carol", "30", south},
                                        {"dora", "40", south, branch},
                                        {"erin", "50", west},
                                        {"fred", "60", west}}};
    distant_lamp at_annas_, at_carols_;
    monitor_handle carol_at_annas_, anna_at_carols_;
    std::map<fake_call_ptr, std::string> dialled_;
    secret_calls<site_member, fake_call_ptr> secret_;
    talks<site_member, fake_call_ptr> talks_;
    size_t legs_before_ = 0;
};

const plays<sites> known("sites", {.stories = 300, .steps = 60});

} // namespace

} // namespace tarv_os
