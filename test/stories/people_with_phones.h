// People with phones on real stacks, with real audio. They call, hold, join and transfer each
// other. After each step the program checks who hears whom. Derived classes supply the phones and
// the network.
#pragma once

#include "test/stories/display.h"
#include "test/stories/shown_parties.h"
#include "test/stories/story.h"
#include "test/stories/talks.h"
#include "test/unit/system/desk_phone.h"

namespace tarv_os {

struct phone_user {
    const char *name, *number, *password = "";
    bool is_outside = false; // a phone outside the PBX can't transfer to a number
    // Withholds the number in each call. Nobody dials this number.
    bool is_secret = false;
    // A conference room, which answers immediately and has any number of calls.
    bool is_room = false;
    bool plays_music = false; // a source of music on hold
    bool holds_by_notice = false;
    bool has_sip = false;
    bool names_media_first = false; // before it rings
    bool is_of_other_maker = false; // has no lamps
    bool is_person() const { return !is_room && !plays_music; }
    bool is_dialled() const { return !is_secret && !plays_music; }
    std::unique_ptr<desk_phone> phone = {};
};

class people_with_phones : public story {
protected:
    using conversation = desk_phone::conversation;
    using a_talk = talk<phone_user, conversation*>;

    people_with_phones(unsigned seed, std::vector<phone_user> people)
        : story(seed), people_(std::move(people)) {}

    virtual std::string number_at(const phone_user&, const phone_user& other) const {
        return other.number;
    }
    // Returns true if `who` reaches the other person by dialling the number.
    virtual bool leads_to(std::string_view number, const phone_user& who,
                          const phone_user& other) const {
        return number == number_at(who, other);
    }
    // Returns true if the number leads to a group, whose number a caller sees until somebody
    // answers.
    virtual bool is_group(std::string_view) const { return false; }
    // Returns the person to whom calls of the other one are forwarded, or the other one.
    virtual phone_user& reached(phone_user& other) { return other; }
    // Enters what an announcement asks for before the call rings, such as the PIN of a conference.
    virtual void enters_pin(phone_user& /* caller */, conversation&,
                            const phone_user& /* called */) {}

    virtual void waits(uint32_t ticks) { run_for(ticks); }
    phone_user& somebody() {
        for (;;)
            if (phone_user& one = one_of(people_); one.is_person())
                return one;
    }

    // Returns true if a call rang for too long.
    bool gives_up_waiting() {
        for (a_talk& each : talks_)
            if (each.rings_too_long()) {
                hangs_up(*each.caller.who, each);
                return true;
            }
        return false;
    }
    bool any_phone_rings() const {
        return std::ranges::any_of(talks_, [](const a_talk& each) { return !each.answered; });
    }
    void time_passes() {
        const unsigned longest = any_phone_rings() ? 60 : one_in(8) ? 8000 : 120;
        const auto seconds = static_cast<uint32_t>(below(longest));
        tell(lib_string("%u s", seconds));
        waits(seconds * ticks_per_second);
    }

    // ---- Displays and audio

    virtual bool may_hear_on_hold(const a_talk::side& side, const a_talk::side& /* other */,
                                  const std::string& audio) const {
        return audio.empty() || (audio == std::string(1, music) && !side.who->is_room);
    }

    // Each call sends its own letter as audio for a while. Returns the letters that each call has
    // received.
    std::map<conversation*, std::string> received_audio() {
        constexpr int frames = 50, enough = 30;
        std::map<conversation*, std::string> heard;
        letters_.clear();
        for (phone_user& each : people_)
            for (conversation* open : each.phone->open_calls()) {
                const char letter =
                    each.plays_music ? music : static_cast<char>('a' + letters_.size());
                letters_[open] = letter;
                open->ear.played.clear();
                open->ear.to_send = std::string(frames, letter);
            }
        for (int frame = 0; frame < frames + 10; ++frame) {
            for (const auto& [call, letter] : letters_)
                call->ear.tick();
            waits(1);
        }
        for (const auto& [listener, own] : letters_)
            for (char letter = music; letter <= 'z'; ++letter)
                if (std::ranges::count(listener->ear.played, letter) > enough)
                    heard[listener] += letter;
        return heard;
    }
    void check() {
        secret_.follow(talks_);
        for (phone_user& each : people_)
            if (each.is_person())
                for (conversation* open : each.phone->open_calls())
                    check_parties(each, *open);
        std::map<conversation*, std::string> heard = received_audio();
        for (const a_talk& each : talks_)
            for (const auto& [side, other] :
                 {std::pair(each.caller, each.called), std::pair(each.called, each.caller)}) {
                const std::string names = lib_string("%s with %s", side.who->name, other.who->name);
                if (side.call->over)
                    wrong("a call has ended", names);
                if (!each.answered)
                    continue;
                if (side.who->is_person())
                    check_display(side, other);
                const std::string& audio = heard[side.call];
                if (each.is_held() && !may_hear_on_hold(side, other, audio))
                    wrong(side.who->is_room ? "a conference hears who holds"
                                            : "isn't silent on hold",
                          names + " hears '" + audio + "'");
                if (!each.is_held() && side.call->is_held)
                    wrong("believes to be held", names);
                if (!each.is_held() && audio != std::string(1, letters_[other.call]))
                    wrong("don't hear each other", names + " hears '" + audio + "'");
            }
    }
    // Dialling the number that a phone shows leads to the other party. It shows none if that party
    // withholds it. A name, if there is one, is that party's or, for a call to outside, the line's.
    void check_display(const a_talk::side& at, const a_talk::side& other) {
        const auto [number, name, is_held] = display_of(*at.call, dialled_[at.call]);
        const std::string names = lib_string("%s with %s", at.who->name, other.who->name);
        if (secret_.contains(other.call) ? !number.empty() : !leads_to(number, *at.who, *other.who))
            wrong("a phone shows a wrong number", lib_string("%s: '%s'", names, number));
        if (!name.empty() && !other.who->is_room && name != "Line" &&
            !str::equal_nocase(name, other.who->name))
            wrong("a phone shows a wrong name", lib_string("%s: '%s'", names, name));
    }
    // Each number that a phone or a lamp shows leads to somebody: if there is a name, to that
    // person. The person whose number is always withheld isn't named to others.
    void check_parties(const phone_user& at, conversation& of) {
        for (event& e : of.events)
            for (const shown_party& shown : shown_parties(e)) {
                const auto has_that_name = [&](const phone_user& each) {
                    return str::equal_nocase(shown.name, each.name);
                };
                const bool is_named = std::ranges::any_of(people_, has_that_name);
                const bool leads = std::ranges::any_of(people_, [&](const phone_user& each) {
                    return (!is_named || has_that_name(each)) && leads_to(shown.number, at, each);
                });
                const bool may_be_any =
                    of.is_lamp && (dials_slowly_ || lamps_show_any_number_) && !is_named;
                if (!shown.number.empty() && !leads && !may_be_any && !is_group(shown.number))
                    wrong("a number leads elsewhere: " + shown.where,
                          lib_string("%s sees %s as %s", at.name, shown.name, shown.number));
                for (const phone_user& each : people_)
                    if (each.is_secret && !at.is_secret &&
                        (shown.mentions(each.name) || shown.mentions(each.number)))
                        wrong("a withheld party is named: " + shown.where, at.name);
            }
    }
    // After an outage, each phone must have been told that its lost call has ended, unless it has
    // restarted or its call was never answered. Then all unanswered calls are given up, too.
    void outage_ends(auto is_lost, auto has_restarted) {
        std::set<conversation*> remaining;
        talks_.remove_if([&](const a_talk& each) {
            const bool lost = is_lost(each);
            const bool caller_knows = each.caller.call->over || !each.answered ||
                                      has_restarted(*each.caller.who),
                       called_knows = each.called.call->over || has_restarted(*each.called.who);
            if (lost && !(caller_knows && called_knows))
                wrong("a lost call doesn't end", each.names());
            if (lost || !each.answered)
                return true;
            remaining.insert({each.caller.call, each.called.call});
            return false;
        });
        for (phone_user& each : people_) {
            while (each.phone->offers()) // somebody is called back
                each.phone->ring();
            for (conversation* open : each.phone->open_calls())
                if (!remaining.contains(open) && each.is_person())
                    each.phone->hang_up(*open);
        }
        waits(100);
    }
    void everybody_calls_again() {
        while (!talks_.empty())
            hangs_up(*talks_.front().caller.who, talks_.front());
        for (phone_user& each : people_)
            if (each.phone->offers() || !each.phone->open_calls().empty())
                wrong("a call is left", each.name);
        std::vector<phone_user*> callers;
        for (phone_user& each : people_)
            if (each.is_person())
                callers.push_back(&each);
        for (size_t at = 0; at < callers.size(); ++at) {
            phone_user* const next = callers[(at + 1) % callers.size()];
            calls(*callers[at], next->is_secret ? *callers[0] : *next);
            answers(talks_.front());
            check();
            hangs_up(*callers[at], talks_.front());
        }
    }

    // ---- Actions

    void acts(phone_user& who) {
        a_talk *active = talks_.active(who), *held = talks_.held_by(who),
               *ringing = talks_.ringing_at(who);
        const bool is_held = active && active->peer_of(who).holds;
        if (ringing && one_in(2) && !(active && (held || !active->answered || is_held)))
            return answers(*ringing);
        if (ringing && one_in(6))
            return declines(*ringing);
        if (!active && !ringing && talks_.of(who).size() < 2 && one_in(2))
            return calls_somebody(who);
        if (active && !active->answered && held && held->answered && one_in(2))
            return sends_to_ringing(who, *held, *active);
        if (is_held || (active && !active->answered)) {
            if (one_in(4))
                hangs_up(who, *active);
            else if (is_held && who.is_person())
                holds(who, *active);
        } else if (active && held) {
            if (held->answered && one_in(2))
                return joins(who, *held, *active);
            holds(who, *active);
            retrieves(who, *held);
        } else if (held && one_in(2)) {
            retrieves(who, *held);
        } else if (active && !ringing && one_in(3)) {
            holds(who, *active);
        } else if (active && !who.is_outside && one_in(4)) {
            transfers_to(who, *active, one_of(people_));
        } else if (active && one_in(4)) {
            hangs_up(who, *active);
        }
    }
    void calls_somebody(phone_user& who) {
        phone_user &other = one_of(people_), &at = reached(other);
        const a_talk* active = talks_.active(at);
        const size_t has = at.is_room ? 0 : talks_.of(at).size();
        if (&other != &who && &at != &who && other.is_dialled() &&
            (!has || (has < 2 && active && active->answered)))
            calls(who, other);
    }
    void calls(phone_user& who, phone_user& other) {
        const bool is_secret = who.is_secret || one_in(5);
        tell(lib_string("%s calls %s%s", who.name, other.name, is_secret ? " secretly" : ""));
        const std::string number = number_at(who, other);
        const std::string own =
            (is_secret ? "R" : "") + std::string(who.is_outside ? who.number + 1 : "");
        conversation& out = dials(who, number, own);
        if (is_secret)
            secret_.insert(&out);
        phone_user& at = reached(other);
        enters_pin(who, out, at);
        talks_.push_back({{&who, &out}, {&at, &rings_at(at)}});
        if (at.is_room)
            answers(talks_.back());
        waits(50);
    }
    conversation& dials(phone_user& who, const std::string& number, const std::string& own) {
        conversation& out = dials_slowly_ ? who.phone->lift_handset(own.c_str())
                                          : who.phone->dial(number, own.c_str());
        dialled_[&out] = number;
        if (dials_slowly_)
            for (const char& digit : number) {
                waits(50);
                who.phone->type(out, {&digit, 1});
            }
        return out;
    }
    conversation& rings_at(phone_user& called) {
        for (int ticks = 0; !called.phone->offers(); ++ticks) {
            if (ticks == 500)
                wrong("isn't called", called.name);
            waits(1);
        }
        event first = sig_event_alert{};
        if (called.names_media_first)
            first = sig_event_call_proc{.media = called.phone->own_media(channels_command::select)};
        conversation& ringing = called.phone->ring(std::move(first));
        if (called.names_media_first) {
            waits(10);
            ringing.handle.send(sig_event_alert{});
            serial_queue_run();
        }
        if (one_in(2)) {
            tell(lib_string("%s's phone names its media while it rings", called.name));
            called.phone->name_media(ringing);
        }
        return ringing;
    }
    void answers(a_talk& ringing) {
        phone_user& who = *ringing.called.who;
        if (a_talk* active = talks_.active(who); active && !who.is_room)
            holds(who, *active);
        tell(lib_string("%s answers %s", who.name, ringing.caller.who->name));
        who.phone->pick_up(*ringing.called.call);
        ringing.answered = true;
        callbacks_.erase(ringing.caller.call);
        waits(is_slow_ ? 400 : 150);
        if (const auto sender = senders_.extract(ringing.caller.call);
            sender && !sender.mapped().call->over)
            wrong("who sent him on isn't released", ringing.names());
    }
    void holds(phone_user& who, a_talk& active) {
        tell(lib_string("%s holds %s", who.name, active.peer_of(who).who->name));
        using kind = desk_phone::hold_kind;
        who.phone->hold(*active.of(who).call,
                        who.holds_by_notice ? kind::notified : kind::requested);
        active.of(who).holds = true;
        waits(100);
    }
    // Two people act at the same moment: neither phone knows yet what the other one does.
    void both_act(a_talk& one) {
        const a_talk::side first = one_in(2) ? one.caller : one.called,
                           second = one.peer_of(*first.who);
        phone_user &a = *first.who, &b = *second.who;
        if (!a.is_person() || !b.is_person() || one.is_held())
            return;
        const auto both = [&](const char* what) {
            tell(lib_string("%s and %s at the same moment: %s", a.name, b.name, what));
        };
        if (!one.answered) {
            both("one answers, the other gives up");
            const bool is_first = one_in(2);
            if (is_first)
                one.caller.who->phone->hang_up(*one.caller.call);
            one.called.who->phone->pick_up(*one.called.call);
            if (!is_first)
                one.caller.who->phone->hang_up(*one.caller.call);
            return must_be_over(one);
        }
        phone_user& target = one_of(people_);
        const bool may_send = !a.is_outside && target.is_person() && target.is_dialled() &&
                              &reached(target) == &target && !one.has(target) &&
                              talks_.of(target).empty();
        switch (below(may_send ? 4 : 2)) {
        case 0:
            both("hang up");
            a.phone->hang_up(*first.call);
            b.phone->hang_up(*second.call);
            return must_be_over(one);
        case 1:
            both("one holds, the other hangs up");
            a.phone->hold(*first.call);
            b.phone->hang_up(*second.call);
            return must_be_over(one);
        case 2:
            both("one transfers, the other hangs up");
            a.phone->transfer(*first.call, number_at(a, target).c_str());
            b.phone->hang_up(*second.call);
            waits(100);
            while (target.phone->offers())
                target.phone->ring();
            waits(100);
            a.phone->hang_up(*first.call);
            must_be_over(one);
            if (!target.phone->open_calls().empty())
                wrong("rings for nobody", target.name);
            return;
        default:
            both("one transfers, the other holds");
            a.phone->transfer(*first.call, number_at(a, target).c_str());
            b.phone->hold(*second.call);
            a_talk sent = talks_.take(one);
            talks_.push_back({second, {&target, &rings_at(target)}});
            talks_.back().caller.holds = true;
            talks_.back().loops = sent.loops;
            senders_[second.call] = first;
            waits(200);
            answers(talks_.back());
            waits(200);
            retrieves(b, talks_.back());
            waits(200);
        }
    }
    void must_be_over(a_talk& one) {
        const a_talk ended = talks_.take(one);
        waits(300);
        if (!ended.caller.call->over || !ended.called.call->over)
            wrong("a call doesn't end", ended.names());
    }
    virtual void retrieves(phone_user& who, a_talk& held) {
        tell(lib_string("%s retrieves %s", who.name, held.peer_of(who).who->name));
        who.phone->retrieve(*held.of(who).call);
        held.of(who).holds = false;
        waits(100);
    }
    void joins(phone_user& who, a_talk& held, a_talk& active) {
        phone_user &first = *held.peer_of(who).who, &second = *active.peer_of(who).who;
        // Through a relay, a conference doesn't learn that the new party holds it.
        if (&first == &second || (second.is_room && (first.is_room || held.peer_of(who).holds)))
            return;
        tell(lib_string("%s joins %s and %s", who.name, first.name, second.name));
        a_talk one = talks_.take(held), other = talks_.take(active);
        conversation &mine = *one.of(who).call, &mine_too = *other.of(who).call;
        who.phone->transfer(mine, mine_too);
        waits(200);
        if (!mine.over || !mine_too.over)
            wrong("who joined two isn't released", who.name);
        talks_.push_back({one.peer_of(who), other.peer_of(who), true});
        talks_.back().loops = one.loops + other.loops + (who.is_outside ? 1 : 0);
    }
    void transfers_to(phone_user& who, a_talk& active, phone_user& dialled) {
        phone_user& target = reached(dialled);
        if (active.has(target) || active.has(dialled) || !dialled.is_dialled() ||
            (!target.is_room && !talks_.of(target).empty()) ||
            (active.peer_of(who).who->is_room && target.is_room))
            return;
        a_talk sent = talks_.take(active);
        tell(lib_string("%s sends %s to %s", who.name, sent.peer_of(who).who->name, target.name));
        who.phone->transfer(*sent.of(who).call, number_at(who, dialled).c_str());
        const a_talk::side& party = sent.peer_of(who);
        enters_pin(*party.who, *party.call, target);
        talks_.push_back({party, {&target, &rings_at(target)}});
        talks_.back().loops = sent.loops;
        senders_[party.call] = sent.of(who);
        if (!target.is_room && one_in(2))
            leaves_before_answer(sent.peer_of(who).call);
        waits(200);
        if (target.is_room)
            answers(talks_.back());
    }
    void leaves_before_answer(conversation* transferred) {
        const a_talk::side sender = senders_.extract(transferred).mapped();
        tell(lib_string("%s hangs up before the answer", sender.who->name));
        sender.who->phone->hang_up(*sender.call);
        callbacks_[transferred] = sender.who;
    }
    void sends_to_ringing(phone_user& who, a_talk& held, a_talk& ringing) {
        phone_user &party = *held.peer_of(who).who, &target = *ringing.called.who;
        const std::string& number = dialled_[ringing.caller.call];
        if (&party == &target || who.is_outside || !party.is_person() ||
            senders_.contains(ringing.caller.call) ||
            (who.has_sip &&
             (callbacks_.contains(ringing.caller.call) || !leads_to(number, who, target))))
            return;
        tell(lib_string("%s sends %s to %s, whose phone rings", who.name, party.name, target.name));
        a_talk one = talks_.take(held);
        const a_talk other = talks_.take(ringing);
        conversation &mine = *one.of(who).call, &mine_too = *other.caller.call;
        if (who.has_sip) // can't identify a call that still rings
            who.phone->transfer(mine, number.c_str());
        else
            who.phone->transfer(mine, mine_too);
        talks_.push_back({one.peer_of(who), other.called});
        talks_.back().since = other.since;
        talks_.back().loops = one.loops + other.loops;
        callbacks_[talks_.back().caller.call] = &who;
        waits(200);
        if (!mine.over || !mine_too.over)
            wrong("who sent a party to a ringing phone isn't released", who.name);
    }
    // A transferred party returns to the person who has transferred them.
    void declines(a_talk& ringing) {
        const auto back = callbacks_.find(ringing.caller.call);
        if (back != callbacks_.end() && talks_.ringing_at(*back->second))
            return; // the PBX calls a person back for one party at a time
        const a_talk refused = talks_.take(ringing);
        const a_talk::side &party = refused.caller, &at = refused.called;
        tell(lib_string("%s declines %s", at.who->name, party.who->name));
        at.who->phone->hang_up(*at.call);
        const auto returns_to = [&](const a_talk::side& user, bool answered) {
            talks_.push_back({party, user, answered});
            talks_.back().loops = refused.loops;
        };
        if (const auto sender = senders_.extract(party.call);
            sender && !sender.mapped().who->is_outside) // otherwise the relay ends the call
            returns_to(sender.mapped(), true);
        else if (back != callbacks_.end())
            returns_to({back->second, &rings_at(*back->second)}, false);
        callbacks_.erase(party.call);
        waits(200);
    }
    void hangs_up(phone_user& who, a_talk& active) {
        a_talk ended = talks_.take(active);
        const a_talk::side& other = ended.peer_of(who);
        tell(lib_string("%s hangs up on %s", who.name, other.who->name));
        if (one_in(4)) { // at the same moment
            tell(
                lib_string("%s %s", other.who->name, ended.answered ? "hangs up, too" : "answers"));
            if (ended.answered)
                other.who->phone->hang_up(*other.call);
            else if (&other == &ended.called)
                other.who->phone->pick_up(*other.call);
        }
        who.phone->hang_up(*ended.of(who).call);
        waits(100);
        for (phone_user& each : people_) // the person who had transferred this caller hangs up, too
            for (conversation* open : each.phone->open_calls())
                if (senders_.contains(ended.caller.call) &&
                    open == senders_[ended.caller.call].call)
                    each.phone->hang_up(*open);
        waits(50);
        if (!ended.caller.call->over || !ended.called.call->over)
            wrong("a call doesn't end", ended.names());
    }

    static constexpr char music = '`';   // letter that stands for music; precedes 'a'
    bool dials_slowly_ = false;          // all dial digit by digit
    bool lamps_show_any_number_ = false; // also wrong ones, or those of a group's members
    // In a slow network, media may begin some seconds after the answer.
    bool is_slow_ = false;
    std::vector<phone_user> people_;
    std::map<conversation*, char> letters_;
    talks<phone_user, conversation*> talks_;
    // For each transferred call, the person who transferred it, with the former call.
    std::map<conversation*, a_talk::side> senders_;
    // For each transferred party whose new call rings, the person who has transferred them and hung
    // up. The PBX calls this person back if the new call is declined.
    std::map<conversation*, phone_user*> callbacks_;
    std::map<conversation*, std::string> dialled_;
    secret_calls<phone_user, conversation*> secret_;
};

} // namespace tarv_os
