// Four people at one PBX, whose phones are simulated. Each has a client program, and a lamp that
// shows their calls to a colleague. The test takes the links between calls inside the PBX as
// correct. Displays, lamps, clients and media must agree with them.
#include "common/pbx/legs/facility_list.h"
#include "common/pbx/legs/leg_table.h"
#include "common/pbx/routing/pbx_transfering.h"
#include "common/pbx/users/pbx_user.h"
#include "common/pbx/users/user_calls.h"
#include "common/pbx/users/user_table.h"
#include "common/voip/fty_event.h"
#include "test/stories/calls_at_pbx.h"
#include "test/stories/colleagues.h"
#include "test/stories/display.h"
#include "test/stories/phone_on_stack.h"
#include "test/stories/story.h"

namespace tarv_os {

namespace {

struct colleague {
    const char *name, *number;
    pbx_phone phone;
    phone_kind kind = phone_kind::simulated;
    std::unique_ptr<client_program> client;
    group_lamp lamp;
};

struct phone_call {
    colleague* who;
    fake_call_ptr call;
    std::string dialled = {};
};

class office : public story {
public:
    explicit office(unsigned seed) : story(seed) {
        for (colleague& each : people_) {
            each.phone = rig_.add_account(each.name, each.number, "", in_team);
            each.client = std::make_unique<client_program>(rig_, each.name);
        }
        if (one_in(2)) {
            network_.emplace(rig_);
            for (colleague& each : people_)
                network_->give_phone(each, each.kind = one_of(phone_kinds));
        }
        const pbx_phone watcher = rig_.add_account("eve", "50", "", in_team);
        for (colleague& each : people_)
            each.lamp.call = watcher.request(each.number, fty_event_dialog_info_subscribe{});
        legs_before_ = rig_.pbx().legs().count();
        if (network_ && one_in(2))
            network_->becomes_slow(*this);
    }

    void step() override {
        phones_ring();
        const std::vector<phone_call*> open = open_calls();
        colleague& who = one_of(people_);
        if (open.empty() || one_in(7))
            dials(who, one_of(people_));
        else if (one_in(14))
            picks_up(who, one_of(people_));
        else if (one_in(14))
            time_passes(pick({1, 3, 16, 70}));
        else if (one_in(5))
            two_act(*one_of(open), *one_of(open));
        else
            acts_in(*open[below(open.size())]);
        rig_.play_tones();
        phones_ring();
        check();
    }

    void end() override {
        nobody_is_lost();
        const colleague& leaves = one_of(people_);
        tell(lib_string("%s hangs up all calls", leaves.name));
        for (const phone_call* each : open_calls())
            if (each->who == &leaves)
                each->call->hang_up();
        nobody_is_lost();
        for (int round = 0; round < 6; ++round) { // the end of one call may begin another
            phones_ring();
            for (const phone_call* each : open_calls())
                each->call->hang_up();
            time_passes(10);
        }
        read_all();
        if (!music().empty())
            wrong("music for nobody");
        if (rig_.pbx().legs().count() != legs_before_)
            wrong("legs are left");
        for (const colleague& each : people_) {
            const user_calls& calls = rig_.user(each.name).calls();
            if (calls.busy() || calls.alerting())
                wrong("a count of calls is left", each.name);
            if (!each.client->calls.empty())
                wrong("the client still shows a call", each.name);
            if (!each.lamp.on.empty())
                wrong("a lamp is still on", each.name);
        }
        for (size_t caller = 0; caller < people_.size(); ++caller)
            can_call(people_[caller], people_[(caller + 1) % people_.size()]);
    }

private:
    // ---- Links inside the PBX

    pbx_connector_api* leg_of(const phone_call& of) {
        const std::vector<phone_call*> open = open_calls();
        const auto earlier = std::ranges::count(open.begin(), std::ranges::find(open, &of), of.who,
                                                &phone_call::who);
        const std::vector<pbx_connector_api*> legs = phone_legs(rig_.user(of.who->name));
        return !of.call->is_over() && has_as_many(*of.who, legs) ? legs[earlier] : nullptr;
    }
    // Returns false while the phone or the PBX doesn't know yet that a call has begun or ended.
    bool has_as_many(const colleague& who, const std::vector<pbx_connector_api*>& legs) {
        return std::cmp_equal(std::ranges::count(open_calls(), &who, &phone_call::who),
                              legs.size());
    }
    // Returns the party that this leg talks to or is called by. Returns null during tones and while
    // the party is parked.
    static const pbx_connector_api* party_of(const pbx_connector_api& leg) {
        const pbx_connector_api* party = leg.state().is(call_state::connected) ? leg.links().peer()
                                         : leg.state().is_ringing() ? leg.links().calling_leg()
                                                                    : nullptr;
        const bool is_real = party && !party->marks().plays_tone && !party->state().is_parked() &&
                             !party->released() && !leg.released() && !pbx_transfering::of(leg) &&
                             !pbx_transfering::of(*party);
        return is_real ? party : nullptr;
    }
    static std::string number_of(const pbx_connector_api& party) {
        if (party.parties().own.number.is_restricted())
            return "";
        return std::string(party.user() ? party.user()->address().number.digits()
                                        : party.parties().own.number.digits());
    }

    // ---- Displays and clients

    void read_all() {
        serial_queue_run();
        for (colleague& each : people_) {
            each.lamp.read();
            each.client->read();
        }
    }

    void check() {
        read_all();
        for (phone_call* each : open_calls()) {
            const pbx_connector_api* leg = leg_of(*each);
            const pbx_connector_api* party = leg ? party_of(*leg) : nullptr;
            if (!party)
                continue;
            const std::string name = each->who->name, number = number_of(*party);
            const phone_display shown = display_of(*each->call, each->dialled);
            const bool is_own_call = party->user() == leg->user(); // may show a withheld number
            if (shown.number != number && !is_own_call)
                wrong("a phone shows a wrong number",
                      lib_string("%s sees '%s' and has '%s'", name, shown.number, number));
            if (leg->state().is(call_state::connected) && party->user() && !shown.name.empty() &&
                shown.name != party->user()->cn())
                wrong("a phone shows a wrong name",
                      lib_string("%s sees '%s' and has '%s'", name, shown.name, number));
            if (leg->state().is(call_state::connected) && party->is_media_end())
                check_sound(*each, *leg, *party, shown.is_held);
            if (!is_own_call)
                check_lamp_and_client(*each->who, *leg, number);
        }
    }
    void check_sound(const phone_call& of, const pbx_connector_api& leg,
                     const pbx_connector_api& party, bool believes_held) {
        if (leg.marks().holds_by_pbx || party.marks().holds_by_pbx || !party.marks().has_media ||
            !party.state().is(call_state::connected))
            return;
        if (const_cast<pbx_connector_api&>(leg).media().partner() != &party)
            wrong("hears somebody else", of.who->name);
        if (of.call->paused())
            wrong("hears nobody", of.who->name);
        const bool is_held =
            leg.state().has(call_flag::holding) || party.state().has(call_flag::holding);
        for (const phone_call* other : open_calls())
            if (!is_held && leg_of(*other) == &party && !media_reach(of, *other))
                wrong("sends media to somebody else", of.who->name);
        if (believes_held && !party.state().has(call_flag::holding))
            wrong("believes to be held", of.who->name);
    }
    static void check_lamp_and_client(const colleague& who, const pbx_connector_api& leg,
                                      const std::string& number) {
        const std::string state = leg.state().is_ringing() ? "alerting" : "connected";
        const auto is_it = [&](const auto& shown) {
            return shown.second.state == state && shown.second.number == number;
        };
        if (std::ranges::none_of(who.client->calls, is_it))
            wrong("a client shows another call",
                  lib_string("%s: not %s %s", who.name, state, number));
        if (!std::ranges::count(who.lamp.parties(), number))
            wrong("a lamp shows another party", lib_string("%s: not %s", who.name, number));
    }

    void nobody_is_lost() {
        time_passes(100);
        phones_ring();
        for (const colleague& each : people_) {
            must_have_parties(rig_.user(each.name));
            if (!has_as_many(each, phone_legs(rig_.user(each.name))))
                wrong("the phone and the PBX know other calls", each.name);
        }
    }

    // ---- Automatic actions

    std::vector<phone_call*> open_calls() {
        std::vector<phone_call*> open;
        for (phone_call& each : calls_)
            if (!each.call->is_over())
                open.push_back(&each);
        return open;
    }
    std::vector<fake_call_ptr> music() const {
        std::vector<fake_call_ptr> playing = rig_.tones().open_calls();
        std::erase_if(playing, [](const fake_call_ptr& each) { return each->is_over(); });
        return playing;
    }
    void messages_arrive() {
        if (network_ && network_->is_slow())
            seconds_pass(4);
        else
            tarv_os::messages_arrive(network_);
    }
    void phones_ring() {
        messages_arrive();
        for (colleague& each : people_)
            while (const fake_call_ptr call = each.phone.call()) {
                tell(lib_string("%s's phone rings", each.name));
                calls_.push_back({&each, call});
                call->alert();
            }
    }
    void time_passes(int seconds) {
        tell(lib_string("%i s", seconds));
        seconds_pass(seconds);
    }
    void seconds_pass(int seconds) {
        for (; seconds > 0; --seconds) {
            run_for(ticks_per_second);
            rig_.play_tones();
            for (colleague& each : people_)
                each.client->read(); // keeps the client's request for updates open
        }
    }

    // ---- Actions

    void dials(colleague& who, colleague& other) {
        if (&who == &other)
            return;
        for (phone_call* each : open_calls())
            if (const pbx_connector_api* leg = leg_of(*each);
                each->who == &who && leg && leg->state().is(call_state::connected))
                each->call->send_facility(fty_event_hold_notify{});
        const std::string own_number = one_in(6) ? lib_string("R%s", who.number) : "";
        tell(lib_string("%s calls %s%s", who.name, other.name,
                        own_number.empty() ? "" : " secretly"));
        begins(who, who.phone.dial(other.number, own_number), other.number);
    }
    void begins(colleague& who, const fake_call_ptr& call, const char* number) {
        if (call)
            calls_.push_back({&who, call, number});
    }
    // Picks up a call by a feature request, or by the key next to the lamp.
    void picks_up(colleague& who, colleague& from) {
        if (&who == &from)
            return;
        if (one_in(2)) {
            tell(lib_string("%s picks up from %s", who.name, from.name));
            return ask_for_call_at(from.number, who.phone);
        }
        for (const pbx_connector_api* leg : rig_.user(from.name).calls().legs())
            if (leg->marks().is_ordinary && !leg->released() &&
                (leg->state().is_ringing() || leg->state().is_parked())) {
                tell(lib_string("%s presses the lamp of %s", who.name, from.name));
                return begins(
                    who,
                    who.phone.dial(pbx_phone::setup_to(
                        from.number, event_list(fty_event_cp_pick_direct{leg->ids().call}))),
                    from.number);
            }
    }
    // Two people, or a user's phone and client, act at the same moment: neither knows yet what the
    // other one does.
    void two_act(phone_call& one, phone_call& other) {
        if (one.who->kind == phone_kind::tcp || other.who->kind == phone_kind::tcp)
            return;
        tell("at the same moment:");
        acts_in(one);
        if (one.who == other.who)
            uses_client(*one.who, one_of(people_));
        else if (one_in(4))
            ask_for_call_at(one.who->number, other.who->phone);
        else
            acts_in(other);
    }
    void acts_in(phone_call& of) {
        const pbx_connector_api* leg = leg_of(of);
        if (!leg)
            return;
        const char* name = of.who->name;
        const colleague& other = one_of(people_);
        if (one_in(9)) {
            tell(lib_string("%s hangs up", name));
            return of.call->hang_up(pick<uint8_t>({16, 17, 21}));
        }
        if (leg->state().is_ringing() && one_in(2)) {
            tell(lib_string("%s answers", name));
            return of.call->answer();
        }
        if (!leg->state().is(call_state::connected))
            return;
        switch (below(7)) {
        case 0:
            tell(lib_string("%s holds", name));
            return of.call->send_facility(fty_event_hold_notify{});
        case 1:
            tell(lib_string("%s retrieves", name));
            return of.call->send_facility(fty_event_retrieve_notify{});
        case 2:
            if (&other == of.who)
                return;
            tell(lib_string("%s sends his party to %s", name, other.name));
            return of.call->transfer_to(other.number);
        case 3:
            tell(lib_string("%s parks his party at %s", name, other.name));
            return of.call->send_facility(fty_event_cp_park{
                .parked_to = {party_number::from_text(other.number)}, .park_position = UINT32_MAX});
        case 4:
            return uses_client(*of.who, other);
        default:
            return joins(of);
        }
    }
    void joins(phone_call& held) {
        for (phone_call* second : open_calls()) {
            if (second == &held || second->who != held.who)
                continue;
            tell(lib_string("%s joins his two calls", held.who->name));
            return join_parties(*held.call, *second->call);
        }
    }
    void uses_client(colleague& who, const colleague& other) {
        who.client->read();
        if (who.client->calls.empty())
            return;
        const auto& [id, shown] = one_of(who.client->calls);
        const std::string order =
            pick({"call-hold", "call-retrieve", "call-park", "call-unpark", "call-transfer"});
        // The PBX can't tell a SIP phone that has dialled to end its own hold.
        if (order == "call-retrieve" && is_sip(who.kind))
            return;
        tell(lib_string("%s's client: %s '%s %s'", who.name, order, shown.state, shown.number) +
             (order == "call-transfer" ? lib_string(" to %s", other.name) : ""));
        pbx_client_app::argument_list arguments{{"id", id}};
        if (order == "call-transfer") {
            arguments.push_back({"number", other.number});
            arguments.push_back({"name", ""});
        } else if (order == "call-unpark") {
            arguments.push_back({"hw", who.name});
        }
        who.client->ask(order, arguments);
        serial_queue_run();
    }

    void can_call(const colleague& who, const colleague& other) {
        const fake_call_ptr out = who.phone.dial(other.number);
        messages_arrive();
        const fake_call_ptr in = other.phone.call();
        if (!out || !in)
            wrong("can't call any more", lib_string("%s to %s", who.name, other.name));
        in->alert();
        in->answer();
        messages_arrive();
        if (!str::contains(out->received(), "SIG_CONN"))
            wrong("hears no answer any more", who.name);
        out->hang_up();
        messages_arrive();
        if (!in->is_over())
            wrong("isn't released any more", other.name);
    }

    client_rig rig_;
    std::optional<office_network> network_; // if phones have real stacks
    std::array<colleague, 4> people_{
        {{"anna", "10"}, {"bob", "20"}, {"carol", "30"}, {"dora", "40"}}};
    std::list<phone_call> calls_;
    size_t legs_before_ = 0;
};

const plays<office> known("office", {.stories = 800, .steps = 80});

} // namespace

} // namespace tarv_os
