// Users who watch each other's presence and calls with client programs and the keys of their
// phones. They grant and withdraw rights, join and leave groups, and call. All see exactly what
// their rights allow, and nobody picks up a call without the right to do so.
#include "common/pbx/users/pbx_user.h"
#include "test/stories/colleagues.h"
#include "test/stories/display.h"
#include "test/stories/story.h"
#include "test/stories/talks.h"

#include <ranges>

namespace tarv_os {

namespace {

struct colleague {
    const char *name, *number;
    pbx_phone phone = {};
    std::unique_ptr<pbx_client_app> client = {};
    std::vector<allow_record> grants = {};
    std::vector<membership_record> groups = {};
    std::string activity = {}, note = {};
    // The state of each colleague as the client and the phone's keys show it, by number.
    std::map<std::string, std::string> presence = {};
    // The party of each call by the call's id, until it was checked.
    std::map<std::string, std::map<std::string, std::string>> calls = {};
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
        for (colleague& each : people_) {
            each.client = std::make_unique<pbx_client_app>(rig_, each.name);
            for (const colleague& other : people_) {
                each.lamps[other.number].call =
                    each.phone.request(other.number, fty_event_dialog_info_subscribe{});
                each.presence_keys[other.number] =
                    each.phone.request(other.number, fty_event_presence_subscribe{});
            }
        }
    }

    void step() override {
        colleague &who = one_of(people_), &other = one_of(people_);
        if (one_in(4))
            grants(who, other);
        else if (one_in(8))
            joins_or_leaves(who);
        else if (one_in(8))
            sets_presence(who);
        else if (const auto ringing = std::ranges::find(talks_, false, &a_talk::answered);
                 one_in(4))
            picks_up(who, ringing == talks_.end() ? other : *ringing->called.who);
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
    static bool are_peers(const colleague& who, const colleague& other, bool actively = false) {
        return std::ranges::any_of(who.groups, [&](const membership_record& each) {
            return (each.active || !actively) && is_in(who, each.name) && is_in(other, each.name);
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
               are_peers(who, from, true);
    }

    // ---- Displays of clients and phones

    void read_client(colleague& of) {
        static const std::regex element("<([a-z]+)-contact-(presence|call)( [^>]*)/>");
        const std::string updates = of.client->updates();
        for (std::sregex_iterator at(updates.begin(), updates.end(), element), end; at != end;
             ++at) {
            const std::string kind = (*at)[1], attributes = (*at)[3];
            if ((*at)[2] == "presence") {
                of.presence[value_of("id", attributes)] = value_of("phone-status", attributes) +
                                                          " " + value_of("activity", attributes) +
                                                          " " + value_of("note", attributes);
                continue;
            }
            std::map<std::string, std::string>& calls = of.calls[value_of("contact", attributes)];
            if (kind == "remove")
                calls.erase(value_of("id", attributes));
            else
                calls[value_of("id", attributes)] = value_of("number", attributes);
        }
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
        serial_queue_run();
        for (colleague& watcher : people_) {
            read_client(watcher);
            for (const colleague& other : people_) {
                const uint32_t rights = rights_of(watcher, other);
                check_presence(watcher, other, rights);
                check_calls(watcher, other, rights);
            }
        }
    }
    void check_presence(colleague& watcher, const colleague& other, uint32_t rights) {
        const auto if_allowed = [&](uint32_t right, const std::string& text) {
            return rights & right ? text : "";
        };
        const bool talks = rights & pbx_right::on_the_phone && talks_.active(other);
        const auto presence_with = [&](const std::string& activity) {
            return if_allowed(pbx_right::online, "open") + " " + activity + " " +
                   if_allowed(pbx_right::note, other.note);
        };
        // A phone shows that a user is on the phone without the right to see other activities.
        const std::string own = if_allowed(pbx_right::activity, other.activity),
                          activity = own.empty() && talks ? "on-the-phone" : own;
        const auto compare = [&](const char* device, const std::string& shown,
                                 const std::string& expected) {
            if (shown != expected)
                wrong(lib_string("a %s shows another presence", device),
                      lib_string("%s sees %s as '%s', not '%s'", watcher.name, other.name, shown,
                                 expected));
        };
        compare("phone", presence_at(*watcher.presence_keys[other.number]),
                presence_with(activity));
        compare("client",
                watcher.presence.contains(other.number) ? watcher.presence[other.number] : "  ",
                presence_with(if_allowed(pbx_right::activity, activity)));
    }
    void check_calls(colleague& watcher, const colleague& other, uint32_t rights) {
        const std::string names = lib_string("%s watches %s", watcher.name, other.name);
        std::vector<std::string> expected, lit;
        if (rights & (pbx_right::dialog | pbx_right::ids | pbx_right::on_the_phone))
            for (a_talk* each : talks_.of(other))
                expected.push_back(rights & pbx_right::ids ? each->peer_of(other).who->number : "");
        group_lamp& lamp = watcher.lamps[other.number];
        lamp.read();
        for (const auto& [id, party] : lamp.on)
            lit.push_back(party);
        std::ranges::sort(expected);
        std::ranges::sort(lit);
        if (lit != expected)
            wrong("a lamp shows another call", names);
        // A client shows only calls that have begun since its user got the right.
        auto& calls = watcher.calls[other.number];
        if (calls.size() > expected.size() ||
            (!calls.empty() && !(rights & (pbx_right::dialog | pbx_right::ids))))
            wrong("a client shows a call without the right", names);
        for (auto& [id, party] : calls)
            if (!std::exchange(party, "").empty() && !(rights & pbx_right::ids))
                wrong("a client shows a party without the right", names);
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
        who.client->ask("presence-update", {{"activity", who.activity}, {"note", who.note}});
    }

    void uses_phone(colleague& who, colleague& other) {
        const std::vector<a_talk*> all = talks_.of(who);
        if (all.empty())
            return calls(who, other);
        a_talk& open = *all[below(all.size())];
        if (open.answered || open.caller.who == &who || one_in(3))
            return hangs_up(open);
        tell(lib_string("%s answers", who.name));
        open.called.call->answer();
        open.answered = true;
    }
    void calls(colleague& who, colleague& other) {
        if (&who == &other)
            return;
        tell(lib_string("%s calls %s", who.name, other.name));
        const fake_call_ptr out = who.phone.dial(other.number), in = other.phone.call();
        in->alert();
        talks_.push_back({{&who, out}, {&other, in}});
    }
    void hangs_up(a_talk& open) {
        const a_talk ended = talks_.take(open);
        tell(lib_string("%s hangs up", ended.caller.who->name));
        ended.caller.call->hang_up();
    }
    void picks_up(colleague& who, colleague& from) {
        if (&who == &from || !talks_.of(who).empty())
            return;
        const bool by_client = one_in(2);
        tell(
            lib_string("%s%s picks up from %s", who.name, by_client ? "'s client" : "", from.name));
        if (by_client)
            who.client->ask("contact-call-pickup",
                            {{"contact", from.number}, {"id", std::to_string(below(8))}});
        else
            ask_for_call_at(from.number, who.phone);
        a_talk* const ringing = talks_.ringing_at(from);
        const bool may = may_pick_up(who, from);
        const fake_call_ptr in = who.phone.call();
        if (in && !may)
            wrong("picks up without the right", who.name);
        if (!in && ringing && may && !by_client)
            wrong("can't pick up", who.name);
        if (!in)
            return;
        in->answer();
        for (a_talk& each : talks_)
            if (each.called.call->is_over()) {
                tell(lib_string("%s talks with %s", who.name, each.caller.who->name));
                each.called = {&who, in};
                each.answered = true;
            }
    }
    static constexpr uint32_t default_rights = pbx_right::online | pbx_right::ids;
    client_rig rig_{"/_access-online /_access-ids"};
    std::array<colleague, 4> people_{
        {{"anna", "10"}, {"bob", "20"}, {"carol", "30"}, {"dora", "40"}}};
    talks<colleague, fake_call_ptr> talks_;
};

const plays<viewers> known("viewers", {.stories = 400, .steps = 60});

} // namespace

} // namespace tarv_os
