// Users who watch each other's presence and calls with client programs, browsers and the keys of
// their phones. They grant and withdraw rights, join and leave groups, call, transfer and park. All
// see exactly what their rights allow, and nobody picks up a call without the right to do so, not
// even with an application.
#include "common/pbx/users/pbx_user.h"
#include "test/stories/colleagues.h"
#include "test/stories/display.h"
#include "test/stories/phone_on_stack.h"
#include "test/stories/story.h"
#include "test/stories/talks.h"
#include "test/unit/rig/browser.h"

#include <ranges>

namespace tarv_os {

namespace {

// A client and a browser on the same screen.
struct computer {
    std::unique_ptr<pbx_client_app> client;
    std::unique_ptr<browser> web;
    // The presence of each colleague as the client and the browser show it, by number.
    std::map<std::string, std::string> presence, web_presence;
    // The calls of each colleague that the client shows: the party by the call's id, until it was
    // checked.
    std::map<std::string, std::map<std::string, std::string>> calls;
};

struct colleague {
    const char *name, *number;
    pbx_phone phone = {}, second_phone = {};
    phone_kind kind = phone_kind::simulated;
    std::unique_ptr<user_application> app = {};
    std::vector<allow_record> grants = {};
    std::vector<membership_record> groups = {};
    std::string activity = {}, note = {};
    computer screen = {}, other_screen = {}; // the one in use, and one that may still be off
    std::map<std::string, group_lamp> lamps = {};
    std::map<std::string, fake_call_ptr> presence_keys = {};
};

class viewers : public story {
public:
    using a_talk = talk<colleague, fake_call_ptr>;

    explicit viewers(unsigned seed) : story(seed) {
        std::string contacts;
        for (const colleague& each : people_)
            contacts += lib_string("<c id='%s' name='%s'/>", each.number, each.name);
        for (colleague& each : people_)
            each.phone =
                rig_.add_account(each.name, each.number, "",
                                 {lib_string("<profile id='1' name='.'>%s</profile>", contacts)});
        if (one_in(2)) {
            network_.emplace(rig_);
            for (colleague& each : people_)
                network_->give_phone(each, each.kind = one_of(phone_kinds));
        }
        for (colleague& each : people_)
            if (one_in(4)) {
                tell(lib_string("%s has a second phone", each.name));
                each.second_phone = {
                    &rig_.phones(),
                    rig_.stack().admit(each.name, {.port = 9, .authenticated = true})};
            }
        secretary_.phone = rig_.add_account("eve", "50", "gi='sales'");
        for (colleague& each : people_) {
            each.app = std::make_unique<user_application>(rig_, each.name);
            logs_in(each);
            for (const colleague& other : people_) {
                each.lamps[other.number].call =
                    each.phone.request(other.number, fty_event_dialog_info_subscribe{});
                each.presence_keys[other.number] =
                    each.phone.request(other.number, fty_event_presence_subscribe{});
            }
        }
        if (network_ && one_in(2))
            network_->becomes_slow(*this);
    }

    void step() override {
        colleague &who = one_of(people_), &other = one_of(people_);
        if (!talks_.empty() && one_in(12)) {
            hangs_up(one_of(talks_));
            tell("and at the same moment:");
        }
        if (one_in(4))
            grants(who, other);
        else if (one_in(8))
            joins_or_leaves(one_in(4) ? secretary_ : who);
        else if (one_in(8))
            sets_presence(who);
        else if (one_in(8))
            looks_up(who, other);
        else if (one_in(8))
            changes_computer(who);
        else if (const a_talk* waiting = talks_.first_where(waits_for_pickup); one_in(4))
            picks_up(who, waiting ? *waiting->called.who : other);
        else
            uses_phone(who, other);
        check();
    }

    void end() override {
        while (!talks_.empty())
            hangs_up(talks_.front());
        check();
    }

private:
    // ---- Rights

    static bool is_in(const colleague& who, const std::string& group) {
        return std::ranges::any_of(who.groups, [&](const membership_record& each) {
            return each.name == group && each.dyn != membership_record::dynamic::out;
        });
    }
    static bool are_peers(const colleague& who, const colleague& other) {
        return std::ranges::any_of(who.groups, [&](const membership_record& each) {
            return is_in(who, each.name) && is_in(other, each.name);
        });
    }
    // Only an active member of a group picks up its calls.
    static bool is_active_peer(const colleague& who, const colleague& other) {
        return std::ranges::any_of(who.groups, [&](const membership_record& each) {
            return each.active && is_in(who, each.name) && is_in(other, each.name);
        });
    }
    // An entry for the watcher overrides those for groups, and these override the default rights
    // of the groups that both are in.
    static uint32_t rights_of(const colleague& watcher, const colleague& over) {
        if (&watcher == &over)
            return 0x3f & ~pbx_right::on_the_phone;
        std::optional<uint32_t> by_group;
        for (const allow_record& each : over.grants)
            if (!each.group && each.name == watcher.name)
                return each.rights;
            else if (each.group && is_in(watcher, each.name))
                by_group = by_group.value_or(0) | each.rights;
        return by_group.value_or(are_peers(watcher, over) ? default_rights : 0);
    }
    static bool may_pick_up(const colleague& who, const colleague& from) {
        return rights_of(who, from) & (pbx_right::dialog | pbx_right::ids) ||
               is_active_peer(who, from);
    }

    // ---- Displays of clients and phones

    static void read_client(computer& of, const std::string& updates) {
        static const std::regex element("<([a-z]+)-contact-(presence|call)( [^>]*)/>");
        for (std::sregex_iterator at(updates.begin(), updates.end(), element), end; at != end;
             ++at) {
            const std::string kind = (*at)[1], attributes = (*at)[3];
            if ((*at)[2] == "presence") {
                of.presence[value_of("id", attributes)] = presence_in(attributes, "phone-status");
                continue;
            }
            std::map<std::string, std::string>& calls = of.calls[value_of("contact", attributes)];
            if (kind == "remove")
                calls.erase(value_of("id", attributes));
            else
                calls[value_of("id", attributes)] = value_of("number", attributes);
        }
    }
    static void read_browser(computer& of, const std::string& news) {
        static const std::regex message("\\{\"messageType\":\"EndpointPresence\",([^}]*)\\}");
        for (std::sregex_iterator at(news.begin(), news.end(), message), end; at != end; ++at)
            of.web_presence[value_of("number", (*at)[1])] = presence_in((*at)[1], "phoneStatus");
    }
    static std::string presence_in(const std::string& text, const char* status) {
        return value_of(status, text) + " " + value_of("activity", text) + " " +
               value_of("note", text);
    }
    static std::string presence_at(fake_call& key) {
        for (event& e : std::views::reverse(key.events))
            if (const packet_list* facilities = sig_facilities_of(e))
                for (const event& each : fty_packets_to_events(*facilities))
                    if (const auto* shown = each.as<fty_event_presence_notify>())
                        return lib_string("%s %s %s", shown->status == presence::open ? "open" : "",
                                          presence_activity_name(shown->activity),
                                          shown->note.view());
        return "";
    }

    void check() {
        messages_arrive(network_);
        for (colleague& watcher : people_) {
            for (const colleague& other : people_)
                check_phone(watcher, other);
            for (computer* each : {&watcher.screen, &watcher.other_screen})
                if (each->client)
                    check_computer(watcher, *each);
        }
        check_indications();
    }
    // A call that is parked at a user isn't at the user's phones.
    bool is_on_the_phone(const colleague& who) {
        return std::ranges::any_of(talks_.of(who), [&](a_talk* each) {
            return each->of(who).call && (each->answered || each->caller.who == &who);
        });
    }
    // Returns the presence that a device shows to users with these rights. A phone shows that a
    // user is on the phone without the right to see other activities.
    std::string visible_presence(const colleague& of, uint32_t rights, bool at_phone = false) {
        const auto if_allowed = [&](uint32_t right, const std::string& text) {
            return rights & right ? text : "";
        };
        std::string activity = if_allowed(pbx_right::activity, of.activity);
        if (activity.empty() && rights & pbx_right::on_the_phone && is_on_the_phone(of))
            activity = at_phone ? "on-the-phone" : if_allowed(pbx_right::activity, "on-the-phone");
        return if_allowed(pbx_right::online, "open") + " " + activity + " " +
               if_allowed(pbx_right::note, of.note);
    }
    static void compare(const char* device, const colleague& watcher, const colleague& other,
                        const std::string& shown, const std::string& expected) {
        if (shown != expected)
            wrong(lib_string("a %s shows another presence", device),
                  lib_string("%s sees %s as '%s', not '%s'", watcher.name, other.name, shown,
                             expected));
    }
    // A parked party has no other call.
    bool is_parked(const colleague& who) {
        return talks_.first_where(
            [&](const a_talk& each) { return each.caller.who == &who && !each.called.call; });
    }
    // For a parked party, lamps go on showing the user who has parked it. Those that are lit later
    // show the user at whom it is parked.
    std::string party_of(a_talk& open, const colleague& who, const std::vector<std::string>& lit) {
        const std::string party = open.peer_of(who).who->number;
        return is_parked(who) && !std::ranges::count(lit, party)
                   ? parked_by_[open.caller.call]->number
                   : party;
    }
    void check_phone(colleague& watcher, const colleague& other) {
        const uint32_t rights = rights_of(watcher, other);
        compare("phone", watcher, other, presence_at(*watcher.presence_keys[other.number]),
                visible_presence(other, rights, true));
        group_lamp& lamp = watcher.lamps[other.number];
        lamp.read();
        std::vector<std::string> expected, lit = lamp.parties();
        if (rights & (pbx_right::dialog | pbx_right::ids | pbx_right::on_the_phone))
            for (a_talk* each : talks_.of(other))
                if (each->of(other).call || !is_sip(watcher.kind)) // SIP shows no parked calls
                    expected.push_back(rights & pbx_right::ids ? party_of(*each, other, lit) : "");
        std::ranges::sort(expected);
        std::ranges::sort(lit);
        if (lit != expected)
            wrong("a lamp shows another call",
                  lib_string("%s watches %s: %s, not %s", watcher.name, other.name, joined(lit),
                             joined(expected)));
    }
    void check_computer(const colleague& watcher, computer& at) {
        read_client(at, at.client->updates());
        read_browser(at, at.web->received());
        for (const colleague& other : people_) {
            const uint32_t rights = rights_of(watcher, other);
            const auto shown_in = [&](const std::map<std::string, std::string>& all) {
                const auto shown = all.find(other.number);
                return shown == all.end() ? "  " : shown->second;
            };
            compare("client", watcher, other, shown_in(at.presence),
                    visible_presence(other, rights));
            // A browser shows the note only with the activity.
            const bool sees_activity = rights & pbx_right::activity;
            compare("browser", watcher, other, shown_in(at.web_presence),
                    visible_presence(other, sees_activity ? rights : rights & ~pbx_right::note));
            check_calls(watcher, other, at.calls[other.number]);
        }
    }
    // A client shows only calls that have begun since its user got the right. While both phones of
    // a colleague ring, it shows a call at each.
    void check_calls(const colleague& watcher, const colleague& other,
                     std::map<std::string, std::string>& shown) {
        const std::string names = lib_string("%s watches %s", watcher.name, other.name);
        const uint32_t rights = rights_of(watcher, other);
        if (shown.size() > talks_.of(other).size() * (other.second_phone.on ? 2 : 1) ||
            (!shown.empty() && !(rights & (pbx_right::dialog | pbx_right::ids))))
            wrong("a client shows a call without the right", names);
        for (auto& [id, party] : shown)
            if (!std::exchange(party, "").empty() && !(rights & pbx_right::ids))
                wrong("a client shows a party without the right", names);
    }
    // A phone with group indications shows a colleague's calls only while its user is an active
    // member of one of the colleague's groups.
    void check_indications() {
        while (const fake_call_ptr call = secretary_.phone.call()) {
            call->answer();
            indications_ = {};
            indications_.call = call;
        }
        if (indications_.call)
            indications_.read();
        for (const colleague& each : people_)
            if (!is_active_peer(secretary_, each))
                for (const auto& [id, shown] : indications_.on)
                    if (id.second == each.number)
                        wrong("a phone indicates a call without the right", each.name);
    }

    // ---- Actions

    void changes(colleague& who) {
        rig_.user(who.name).rewrite([&](user_record& record) {
            record.allows = who.grants;
            record.groups = who.groups;
            return true;
        });
    }
    void grants(colleague& who, const colleague& to) {
        const std::string group = pick({"sales", "support"});
        const bool to_group = one_in(2);
        const allow_record grant{to_group ? group : to.name, to_group,
                                 static_cast<uint32_t>(below(0x40))};
        const auto is_same = [&](const allow_record& each) {
            return each.name == grant.name && each.group == grant.group;
        };
        const bool withdraws = std::erase_if(who.grants, is_same) && one_in(2);
        tell(lib_string("%s grants %s %s", who.name, grant.name,
                        withdraws ? "nothing" : lib_string("%x", grant.rights)));
        if (!withdraws)
            who.grants.push_back(grant);
        changes(who);
    }
    void joins_or_leaves(colleague& who) {
        const std::string group = pick({"sales", "support"});
        const bool leaves = std::erase_if(
            who.groups, [&](const membership_record& each) { return each.name == group; });
        const bool actively = one_in(2), comes_back = leaves && one_in(2);
        tell(lib_string("%s %s %s%s", who.name, leaves ? "leaves" : "joins", group,
                        comes_back            ? " for a while"
                        : leaves || !actively ? ""
                                              : " actively"));
        if (!leaves || comes_back)
            who.groups.push_back({.name = group,
                                  .active = actively,
                                  .dyn = comes_back ? membership_record::dynamic::out
                                                    : membership_record::dynamic::none});
        changes(who);
    }
    void sets_presence(colleague& who) {
        who.activity = pick({"", "busy", "lunch"});
        who.note = pick({"", "back at 2"});
        tell(lib_string("%s is '%s', '%s'", who.name, who.activity, who.note));
        who.screen.client->ask("presence-update", {{"activity", who.activity}, {"note", who.note}});
    }

    void logs_in(colleague& who) {
        computer& at = who.screen;
        at = {std::make_unique<pbx_client_app>(rig_, who.name), std::make_unique<browser>(rig_)};
        at.web->log_in(who.name, lib_string("secret-%s", who.name));
        for (const colleague& other : people_)
            read_browser(
                at, at.web->say(lib_string(R"({"messageType":"SubscribeEndpoint","number":"%s"})",
                                           other.number)));
    }
    // The former computer stays logged in. A new login also shows calls that have begun before.
    void changes_computer(colleague& who) {
        std::swap(who.screen, who.other_screen);
        const bool new_login = !who.screen.client || one_in(2);
        tell(lib_string("%s %s the other computer", who.name, new_login ? "logs in at" : "uses"));
        if (!new_login)
            return;
        messages_arrive(network_);
        logs_in(who);
        read_client(who.screen, who.screen.client->updates());
        for (const colleague& other : people_)
            if (rights_of(who, other) & (pbx_right::dialog | pbx_right::ids) &&
                who.screen.calls[other.number].size() < talks_.of(other).size())
                wrong("a new client lacks a call",
                      lib_string("%s watches %s", who.name, other.name));
    }

    // The user's client requests the colleague's state.
    void looks_up(colleague& who, const colleague& other) {
        tell(lib_string("%s looks up %s", who.name, other.name));
        messages_arrive(network_);
        who.screen.client->ask("ep-request", {{"number", other.number}, {"name", ""}});
        const std::string updates = who.screen.client->updates();
        read_client(who.screen, updates);
        const size_t begin = std::min(updates.find("<ep-presence "), updates.size());
        const std::string found = updates.substr(begin, updates.find('>', begin) - begin);
        const uint32_t rights = rights_of(who, other);
        compare("search", who, other, presence_in(found, "phone-status"),
                visible_presence(other, rights));
        const bool sees_calls = rights & (pbx_right::dialog | pbx_right::on_the_phone);
        if (!found.empty() &&
            (value_of("has-calls", found) == "true") != (sees_calls && !talks_.of(other).empty()))
            wrong("a search shows other calls", found);
    }

    void uses_phone(colleague& who, colleague& other) {
        const std::vector<a_talk*> all = talks_.of(who);
        if (all.empty())
            return calls(who, other);
        a_talk& open = *all[below(all.size())];
        if (open.answered && open.caller.call && open.called.call && one_in(2))
            return one_in(2) ? transfers(who, open, other) : parks(who, open, other);
        if (open.answered || open.caller.who == &who || one_in(3))
            return hangs_up(open);
        tell(lib_string("%s answers", who.name));
        open.called.call->answer();
        open.answered = true;
    }
    // Returns the call at one of the user's phones. All of them ring.
    fake_call_ptr call_at(const colleague& who) {
        const fake_call_ptr first = who.phone.call(),
                            second = who.second_phone.on ? who.second_phone.call() : nullptr;
        for (const fake_call_ptr& each : {first, second})
            if (each)
                each->alert();
        return second && one_in(2) ? second : first;
    }
    void calls(colleague& who, colleague& other) {
        if (&who == &other || is_parked(other))
            return;
        tell(lib_string("%s calls %s", who.name, other.name));
        const fake_call_ptr out = who.phone.dial(other.number);
        messages_arrive(network_);
        talks_.push_back({{&who, out}, {&other, call_at(other)}});
    }
    void hangs_up(a_talk& open) {
        const a_talk ended = talks_.take(open);
        const a_talk::side by =
            ended.answered && ended.called.call && one_in(2) ? ended.called : ended.caller;
        tell(lib_string("%s hangs up", by.who->name));
        by.call->hang_up();
    }
    void transfers(colleague& who, a_talk& open, colleague& to) {
        if (!talks_.of(to).empty())
            return;
        a_talk former = talks_.take(open);
        const a_talk::side party = former.peer_of(who), own = former.of(who);
        tell(lib_string("%s transfers %s to %s", who.name, party.who->name, to.name));
        own.call->transfer_to(to.number);
        messages_arrive(network_);
        const fake_call_ptr in = call_at(to);
        if (!in)
            wrong("isn't called", to.name);
        in->answer();
        talks_.push_back({party, {&to, in}, true});
    }
    void parks(colleague& who, a_talk& open, colleague& at) {
        colleague& party = *open.peer_of(who).who;
        const auto is_parked_there = [&](a_talk* each) { return !each->of(at).call; };
        if (is_sip(who.kind) || &party == &at || talks_.of(party).size() > 1 ||
            std::ranges::any_of(talks_.of(at), is_parked_there))
            return;
        a_talk former = talks_.take(open);
        tell(lib_string("%s parks %s at %s", who.name, party.name, at.name));
        former.of(who).call->send_facility(fty_event_cp_park{
            .parked_to = sig_party::from_text(at.number), .park_position = UINT32_MAX});
        parked_by_[former.peer_of(who).call] = &who;
        talks_.push_back({former.peer_of(who), {&at, nullptr}, true});
    }
    static bool waits_for_pickup(const a_talk& each) { return !each.answered || !each.called.call; }
    void picks_up(colleague& who, colleague& from) {
        const auto at_phone = [&](a_talk* each) { return each->of(who).call != nullptr; };
        if (std::ranges::any_of(talks_.of(who), at_phone))
            return;
        const std::string with =
            pick({is_sip(who.kind) ? "client" : "phone", "client", "application"});
        tell(lib_string("%s's %s picks up from %s", who.name, with, from.name));
        if (a_talk* ringing = talks_.ringing_at(from); ringing && one_in(4)) {
            tell(lib_string("%s answers at the same moment", from.name));
            ringing->called.call->answer();
            ringing->answered = true;
        }
        if (with == "phone")
            ask_for_call_at(from.number, who.phone);
        else if (with == "client")
            who.screen.client->ask("contact-call-pickup",
                                   {{"contact", from.number}, {"id", std::to_string(below(8))}});
        else
            who.app->call("UserPickup", who.app->user + "<cn>" + from.name + "</cn>");
        const bool waits = talks_.first_where(
            [&](const a_talk& each) { return each.called.who == &from && waits_for_pickup(each); });
        const bool may = with == "application" ? &who == &from || is_active_peer(who, from)
                                               : may_pick_up(who, from);
        messages_arrive(network_);
        fake_call_ptr in = call_at(who);
        if (in && in->is_over()) // the caller has just hung up, or somebody else has answered
            in = {};
        if (in && !may)
            wrong("picks up without the right", who.name);
        if (!in && waits && may && with != "client")
            wrong("can't pick up", who.name);
        if (!in)
            return;
        in->answer();
        a_talk* taken = talks_.first_where(
            [](const a_talk& each) { return each.called.call && each.called.call->is_over(); });
        if (!taken) // no phone has rung for a parked call
            taken = talks_.first_where(
                [&](const a_talk& each) { return each.called.who == &from && !each.called.call; });
        tell(lib_string("%s talks with %s", who.name, taken->caller.who->name));
        taken->called = {&who, in};
        taken->answered = true;
    }

    static constexpr uint32_t default_rights = pbx_right::online | pbx_right::ids;
    client_rig rig_{"/_access-online /_access-ids"};
    std::optional<office_network> network_; // if phones have real stacks
    std::array<colleague, 4> people_{
        {{"anna", "10"}, {"bob", "20"}, {"carol", "30"}, {"dora", "40"}}};
    colleague secretary_{"eve", "50"};
    group_lamp indications_;
    talks<colleague, fake_call_ptr> talks_;
    std::map<fake_call_ptr, const colleague*> parked_by_;
};

const plays<viewers> known("viewers", {.stories = 400, .steps = 60});

} // namespace

} // namespace tarv_os
