// People at one PBX and callers outside, some of whom withhold their number. No phone, lamp, client
// program or application of anybody else may show their number or name. Each user must be busy with
// exactly the calls at the user's phones.
#include "common/pbx/legs/leg_table.h"
#include "common/pbx/routing/forwarding.h"
#include "test/stories/calls_at_pbx.h"
#include "test/stories/colleagues.h"
#include "test/stories/phone_on_stack.h"
#include "test/stories/shown_parties.h"
#include "test/stories/story.h"

namespace tarv_os {

namespace {

struct discreet_person {
    const char *name, *number;
    // Withholds the number in each call. Nobody dials this number.
    bool is_secret = false;
    bool is_outside = false;
    pbx_phone phone = {};
    std::unique_ptr<client_program> client = {};
    std::unique_ptr<user_application> app = {};
    bool polls = false;                      // the application waits for news
    std::vector<std::string> app_calls = {}; // handles, the oldest first
};
struct discreet_call {
    discreet_person* who;
    fake_call_ptr call;
    bool rings = false;
    size_t read = 0; // number of its events that were checked
};

class secrets : public story {
public:
    explicit secrets(unsigned seed) : story(seed) {
        std::vector<std::string> in_shown_team = in_team;
        in_shown_team.push_back("<grp name='shown' mode='active'/>");
        line_ = rig_.add_phone("line", "0", {"<user type='gw'/>"});
        rig_.put_user("mob", "8", {"<pseudo type='mobility'><mobility/></pseudo>"});
        rig_.put_user("max", "50", {"<fork e164='0171' mobility='mob' hw='cell'/>"});
        for (discreet_person& each : people_)
            each.phone = each.is_outside
                             ? line_
                             : rig_.add_account(each.name, each.number, "",
                                                each.is_secret ? in_team : in_shown_team);
        if (one_in(2)) {
            network_.emplace(rig_);
            for (discreet_person& each : people_)
                if (!each.is_outside)
                    network_->give_phone(each, one_of(phone_kinds));
        }
        eve_.phone = rig_.add_account("eve", "60", "gi='shown'", in_shown_team);
        for (discreet_person& each : people_) {
            if (!each.is_outside)
                starts_programs(each);
            if (!each.is_secret)
                lamps_.push_back(
                    {&eve_, eve_.phone.request(each.number, fty_event_dialog_info_subscribe{})});
        }
        legs_before_ = rig_.pbx().legs().count();
        if (network_ && one_in(2))
            network_->becomes_slow(*this);
    }

    void step() override {
        does_something();
        if (one_in(5)) {
            tell("at the same moment:");
            does_something();
        }
        phones_ring();
        check();
        const auto is_right = [&](const discreet_person& each) {
            return each.is_outside || rig_.user(each.name).calls().busy() == busy_with(each);
        };
        if (!std::ranges::all_of(people_, is_right))
            phones_ring(); // a call may just have ended, which the phone doesn't know yet
        for (const discreet_person& each : people_)
            if (!each.is_outside)
                check_busy_count(rig_.user(each.name), busy_with(each));
    }

    void end() override {
        time_passes(100);
        for (const discreet_person& each : people_)
            if (!each.is_outside)
                must_have_parties(rig_.user(each.name));
        for (int round = 0; round < 6; ++round) { // the end of one call may begin another
            for (const discreet_call* each : open_calls())
                each->call->hang_up();
            time_passes(10);
        }
        for (const discreet_call& each : indications_)
            each.call->hang_up();
        for (const char* each : {"max", "line"})
            check_busy_count(rig_.user(each), 0);
        if (rig_.pbx().legs().count() != legs_before_)
            wrong("legs are left");
    }

private:
    // ---- Events and displays of others

    static bool names_secret(std::string_view text) {
        return std::ranges::any_of(std::array{"zz", "7391", "99777"},
                                   [&](const char* part) { return str::contains(text, part); });
    }
    static void read(discreet_call& of) {
        for (; of.read < of.call->events.size(); ++of.read)
            for (const shown_party& each : shown_parties(of.call->events[of.read]))
                if (names_secret(each.number + " " + each.name))
                    wrong(each.where,
                          lib_string("%s reads %s %s", of.who->name, each.number, each.name));
    }
    static void read_app(discreet_person& of) {
        // An application may list all users, but must not say who is in a call.
        static const std::regex handle("<call>([0-9]+)</call>"),
            user("<user><active>.*?</h323email></user>");
        for (;;) {
            std::string news = of.app->answers();
            if (!std::exchange(of.polls, true))
                news += of.app->call("Poll", of.app->session);
            if (news.empty())
                return;
            of.polls = false;
            for (std::sregex_iterator at(news.begin(), news.end(), handle), end; at != end; ++at)
                of.app_calls.push_back((*at)[1]);
            if (!of.is_secret && names_secret(std::regex_replace(news, user, "")))
                wrong("an application names a secret party", lib_string("%s: %s", of.name, news));
        }
    }
    void check() {
        serial_queue_run();
        for (discreet_call& each : calls_)
            if (!each.who->is_secret || each.who->is_outside)
                read(each);
        for (std::list<discreet_call>* shown : {&lamps_, &indications_})
            for (discreet_call& each : *shown)
                read(each);
        for (discreet_person& each : people_)
            if (each.client) {
                const std::string updates = each.client->read();
                if (!each.is_secret && names_secret(updates))
                    wrong("a client names a secret party",
                          lib_string("%s: %s", each.name, updates));
                read_app(each);
            }
    }

    unsigned busy_with(const discreet_person& who) const {
        return std::ranges::count_if(calls_, [&](const discreet_call& each) {
            return each.who == &who && !each.call->is_over() && !each.rings;
        });
    }

    // ---- Phones and programs

    static std::string calling_number(const discreet_person& of) {
        return of.is_secret ? lib_string("R%s", of.number) : "";
    }
    void starts_programs(discreet_person& of) {
        of.client = std::make_unique<client_program>(rig_, of.name);
        for (const discreet_person& other : people_)
            if (!other.is_secret && !of.is_secret && &other != &of)
                of.client->ask("contact-add", {{"type", "sip"},
                                               {"display", ""},
                                               {"number", other.number},
                                               {"name", ""},
                                               {"presence", ""},
                                               {"dialog", "true"}});
        of.app = std::make_unique<user_application>(rig_, of.name);
    }
    std::vector<discreet_call*> open_calls() {
        std::vector<discreet_call*> open;
        for (discreet_call& each : calls_)
            if (!each.call->is_over())
                open.push_back(&each);
        return open;
    }
    void phones_ring() {
        if (network_ && network_->is_slow())
            return seconds_pass(4);
        messages_arrive(network_);
        takes_calls();
    }
    void takes_calls() {
        rig_.play_tones();
        while (const fake_call_ptr call = eve_.phone.call()) {
            call->answer();
            indications_.push_back({&eve_, call});
        }
        for (discreet_person& each : people_)
            while (const fake_call_ptr call = each.phone.call()) {
                tell(lib_string("%s's phone rings", each.name));
                calls_.push_back({.who = &each, .call = call, .rings = true});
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
            takes_calls();
            check(); // keeps the requests of the programs open
        }
    }

    // ---- Actions

    void does_something() {
        const std::vector<discreet_call*> open = open_calls();
        discreet_person &who = one_of(people_), &other = one_of(people_);
        if (open.empty() || one_in(5))
            dials(who, other);
        else if (one_in(10))
            picks_up(who, other);
        else if (one_in(20))
            forwards(who, other);
        else if (one_in(12))
            time_passes(pick({1, 3, 16, 70}));
        else if (one_in(8))
            uses_app(who, other);
        else
            acts_in(*open[below(open.size())], other);
    }
    void dials(discreet_person& who, const discreet_person& other) {
        if (&who == &other || other.is_secret)
            return;
        for (const discreet_call* each : open_calls())
            if (each->who == &who && !each->rings && !who.is_outside)
                each->call->send_facility(fty_event_hold_notify{});
        const std::string number =
            !who.is_outside && one_in(6) ? "0555" : pick({other.number, other.number, "50"});
        sig_event_setup setup = pbx_phone::setup_to(number);
        setup.cgpn = party_number::from_text(calling_number(who));
        if (who.is_outside) {
            setup.source_email = ucs2_text::from_utf8(who.name);
            setup.facilities = event_to_packet(
                event_list(fty_event_name_identification{.name = who.name, .restricted = true}));
        }
        tell(lib_string("%s calls %s", who.name, number));
        if (const fake_call_ptr call = who.phone.dial(std::move(setup)))
            calls_.push_back({&who, call});
    }
    static void picks_up(const discreet_person& who, const discreet_person& from) {
        if (&who == &from || who.is_outside || from.is_secret)
            return;
        tell(lib_string("%s picks up from %s", who.name, from.name));
        ask_for_call_at(from.number, who.phone, calling_number(who));
    }
    void forwards(const discreet_person& who, const discreet_person& to) {
        if (who.is_secret || to.is_secret)
            return;
        for (const diversion_kind each : {diversion_kind::cfu, diversion_kind::cfb})
            clear_forward(rig_.user(who.name), each);
        serial_queue_run();
        if (&who == &to)
            return;
        tell(lib_string("%s forwards to %s", who.name, to.name));
        set_forward(rig_.user(who.name), pick({diversion_kind::cfu, diversion_kind::cfb}),
                    sig_party::from_text(to.number));
        serial_queue_run();
    }
    void acts_in(discreet_call& of, const discreet_person& other) {
        const discreet_person& who = *of.who;
        if (one_in(9)) {
            tell(lib_string("%s hangs up", who.name));
            return of.call->hang_up(pick<uint8_t>({16, 17, 21}));
        }
        const bool may_deflect = !who.is_secret && !other.is_secret;
        if (of.rings)
            return may_deflect && one_in(5) ? deflects(of, other) : answers(of);
        if (who.is_outside)
            return presses_keys(of);
        const bool may_send = !other.is_secret && &other != &who;
        switch (below(7)) {
        case 0:
            tell(lib_string("%s holds", who.name));
            return of.call->send_facility(fty_event_hold_notify{});
        case 1:
            tell(lib_string("%s retrieves", who.name));
            return of.call->send_facility(fty_event_retrieve_notify{});
        case 2:
            return may_send ? sends(of, other) : joins(of);
        case 3:
            return may_send ? parks(of, other) : joins(of);
        case 4:
            return uses_client(*of.who, other);
        default:
            return joins(of);
        }
    }
    static void answers(discreet_call& of) {
        tell(lib_string("%s answers", of.who->name));
        of.rings = false;
        of.call->answer();
    }
    static void deflects(const discreet_call& of, const discreet_person& to) {
        tell(lib_string("%s deflects to %s", of.who->name, to.name));
        of.call->send_facility(
            fty_event_diversion_callreroute{.called = {party_number::from_text(to.number)}});
    }
    void presses_keys(const discreet_call& of) { // steers the call if this is a mobile
        const std::string keys = pick({"**", "20", "30", "**4", "40"});
        tell(lib_string("%s presses %s", of.who->name, keys));
        for (const char key : keys)
            of.call->press(key);
        run_for(75);
    }
    static void sends(const discreet_call& of, const discreet_person& to) {
        tell(lib_string("%s sends his party to %s", of.who->name, to.name));
        of.call->transfer_to(to.number);
    }
    static void parks(const discreet_call& of, const discreet_person& at) {
        tell(lib_string("%s parks his party at %s", of.who->name, at.name));
        of.call->send_facility(fty_event_cp_park{.parked_to = sig_party::from_text(at.number),
                                                 .park_position = UINT32_MAX});
    }
    void joins(const discreet_call& held) {
        for (const discreet_call* second : open_calls()) {
            if (second == &held || second->who != held.who)
                continue;
            tell(lib_string("%s joins his two calls", held.who->name));
            return join_parties(*held.call, *second->call);
        }
    }
    void uses_client(discreet_person& who, const discreet_person& other) {
        if (who.client->calls.empty())
            return;
        const std::string order =
            pick({"call-hold", "call-retrieve", "call-park", "call-unpark", "call-transfer"});
        pbx_client_app::argument_list arguments{{"id", one_of(who.client->calls).first}};
        if (order == "call-unpark")
            arguments.push_back({"hw", who.name});
        if (order == "call-transfer") {
            if (other.is_secret)
                return;
            arguments.push_back({"number", other.number});
            arguments.push_back({"name", ""});
        }
        tell(lib_string("%s's client: %s to %s", who.name, order, other.name));
        who.client->ask(order, arguments);
    }
    void uses_app(discreet_person& who, const discreet_person& other) {
        const std::string order = pick({"UserPickup", "UserRedirect", "UserReroute", "UserPark"});
        const bool picks = order == "UserPickup"; // an application can't withhold the number
        // The new phone shows who has redirected a ringing call.
        const bool deflects = order == "UserRedirect" &&
                              std::ranges::any_of(open_calls(), [&](const discreet_call* each) {
                                  return each->who == &who && each->rings;
                              });
        if (!who.app || other.is_secret || &who == &other || (deflects && who.is_secret) ||
            (picks ? who.is_secret : who.app_calls.empty()))
            return;
        tell(lib_string("%s's application: %s to %s", who.name, order, other.name));
        who.app->call(order,
                      (picks ? who.app->user : "<call>" + who.app_calls.back() + "</call>") +
                          lib_string("<cn>%s</cn><position>-1</position>",
                                     order == "UserPark" && one_in(2) ? who.name : other.name));
        who.polls = false;
    }

    client_rig rig_;
    std::optional<office_network> network_; // if phones have real stacks
    pbx_phone line_;
    std::array<discreet_person, 6> people_{{{"anna", "10"},
                                            {"bob", "20"},
                                            {"carol", "30"},
                                            {"dora", "40"},
                                            {"zzxaver", "7391", true},
                                            {"zzout", "0999777", true, true}}};
    discreet_person eve_{"eve", "60"};
    // Besides calls: subscriptions of Eve's lamps, and calls by which her phone indicates those of
    // her group.
    std::list<discreet_call> calls_, lamps_, indications_;
    size_t legs_before_ = 0;
};

const plays<secrets> known("secrets", {.stories = 400, .steps = 60});

} // namespace

} // namespace tarv_os
