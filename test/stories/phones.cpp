// SIP and H.323 phones at a PBX and one behind a gateway, on real stacks with real sound. In some
// stories the network fails.
#include "test/stories/story.h"
#include "test/stories/talks.h"
#include "test/unit/system/outside_line.h"

namespace tarv_os {

namespace {

struct phone_user {
    const char *name, *number, *password;
    std::unique_ptr<desk_phone> phone;
    bool is_outside = false;
    bool has_sip = true;
};

class phones : public story {
public:
    using conversation = desk_phone::conversation;
    using a_talk = talk<phone_user, conversation*>;

    explicit phones(unsigned seed) : story(seed) {
        run_for(10 * ticks_per_second);
        for (phone_user& each : people_)
            if (!each.is_outside)
                give_phone(each);
        line_.emplace(rig_);
        people_.back().phone.reset(new desk_phone(line_->add_phone()));
        run_for(60 * ticks_per_second);
        line_->forget_records();
        alive_before_ = rig_.alive();
    }

    void step() override {
        for (a_talk& each : talks_)
            if (each.rings_too_long())
                return hangs_up(*each.caller.who, each);
        if (network_fails_ && !somebody_rings() && one_in(6))
            network_fails();
        else if (one_in(12))
            time_passes();
        else
            acts(one_of(people_));
        check();
    }

    void end() override {
        while (!talks_.empty())
            hangs_up(*talks_.front().caller.who, talks_.front());
        for (phone_user& each : people_)
            if (each.phone->offers() || !each.phone->open_calls().empty())
                wrong("a call is left", each.name);
        for (size_t caller = 0; caller < people_.size(); ++caller) {
            calls(people_[caller], people_[(caller + 1) % people_.size()]);
            answers(talks_.front());
            check();
            hangs_up(people_[caller], talks_.front());
        }
        run_for(600 * ticks_per_second);
        line_->forget_records();
        if (const std::string alive = rig_.alive(); alive != alive_before_)
            wrong("objects are left", alive_before_ + " => " + alive);
    }

private:
    void give_phone(phone_user& who) {
        who.has_sip = one_in(2);
        const networked_device& device = one_in(2) ? rig_.first : rig_.second;
        struct protection {
            uint8_t keying;
            const char* name;
        };
        const auto [keying, name] = pick<protection>({{srtp_keying::no_srtp, ""},
                                                      {srtp_keying::sdes, " with keys"},
                                                      {srtp_keying::dtls, " with DTLS"}});
        who.phone.reset(new desk_phone(
            rig_.add_phone(device, who.has_sip ? phone_stack::sip : phone_stack::h323, who.name,
                           who.password, keying)));
        tell(lib_string("%s has %s%s%s", who.name, who.has_sip ? "SIP" : "H.323", name,
                        &device == &rig_.first ? "" : ", in the PBX's device"));
    }

    // ---- What they see and hear

    void check() {
        for (a_talk& each : talks_) {
            conversation &caller = *each.caller.call, &called = *each.called.call;
            if (caller.over || called.over)
                wrong("a call has ended", (caller.over ? each.caller : each.called).who->name +
                                              (" of " + each.names()));
            if (!each.answered)
                continue;
            if (each.is_held()) {
                if (!desk_phone::is_silent(caller, called))
                    wrong("isn't silent on hold", each.names());
            } else if (caller.is_held || called.is_held) {
                wrong("believes to be held", each.names());
            } else if (!desk_phone::talk(caller, called)) {
                wrong("don't hear each other", each.names());
            }
        }
    }

    // ---- What they do

    void acts(phone_user& who) {
        a_talk *active = talks_.active(who), *held = talks_.held_by(who),
               *ringing = talks_.ringing_at(who);
        const bool is_held = active && active->beyond(who).holds;
        if (ringing && one_in(2) && !(active && (held || !active->answered || is_held)))
            return answers(*ringing);
        if (!active && !ringing && talks_.of(who).size() < 2 && one_in(2))
            return calls_somebody(who);
        a_talk* const only = talks_.of(who).size() == 1 ? talks_.of(who).front() : nullptr;
        if (who.is_outside && only && only->answered && !only->beyond(who).holds && one_in(3))
            return sends_outside(who, *only);
        if (is_held || (active && !active->answered)) {
            if (one_in(4))
                hangs_up(who, *active);
        } else if (active && held) {
            if (one_in(2))
                return transfers(who, *held, *active);
            holds(who, *active);
            retrieves(who, *held);
        } else if (held && !who.is_outside && !held->beyond(who).holds && one_in(4)) {
            sends_on(who, *held, one_of(people_));
        } else if (held && one_in(2)) {
            retrieves(who, *held);
        } else if (active && !ringing && one_in(3)) {
            one_in(2) ? holds(who, *active) : holds_for_a_moment(who, *active);
        } else if (active && !who.is_outside && one_in(4)) {
            sends_on(who, *active, one_of(people_));
        } else if (active && one_in(4)) {
            hangs_up(who, *active);
        }
    }
    void calls_somebody(phone_user& who) {
        phone_user& other = one_of(people_);
        const a_talk* active = talks_.active(other);
        if (&other == &who || talks_.of(other).size() > 1 ||
            (!talks_.of(other).empty() && !(active && active->answered)))
            return;
        calls(who, other);
    }
    void calls(phone_user& who, phone_user& other) {
        tell(lib_string("%s calls %s", who.name, other.name));
        conversation& out = who.phone->dial(other.number);
        talks_.push_back({{&who, &out}, {&other, &rings_at(other)}});
        run_for(50);
    }
    conversation& rings_at(phone_user& called) {
        for (int ticks = 0; !called.phone->offers(); ++ticks) {
            if (ticks == 500)
                wrong("isn't called", called.name);
            run_for(1);
        }
        return called.phone->ring();
    }
    void answers(a_talk& ringing) {
        phone_user& who = *ringing.called.who;
        if (a_talk* active = talks_.active(who))
            holds(who, *active);
        tell(lib_string("%s answers %s", who.name, ringing.caller.who->name));
        who.phone->pick_up(*ringing.called.call);
        ringing.answered = true;
        run_for(150);
        if (const auto sender = senders_.extract(ringing.caller.call);
            sender && !sender.mapped()->over)
            wrong("who sent him on isn't released", ringing.names());
    }
    void holds(phone_user& who, a_talk& active) {
        tell(lib_string("%s holds %s", who.name, active.beyond(who).who->name));
        who.phone->hold(*active.of(who).call, &who == notifier_ ? desk_phone::hold_kind::told
                                                                : desk_phone::hold_kind::asked);
        active.of(who).holds = true;
        run_for(100);
    }
    void holds_for_a_moment(phone_user& who, a_talk& active) {
        tell(lib_string("%s holds %s for a moment, again and again", who.name,
                        active.beyond(who).who->name));
        for (size_t times = 1 + below(3); times; --times) {
            who.phone->hold(*active.of(who).call);
            run_for(pick({0, 1, 3, 10, 30}));
            who.phone->retrieve(*active.of(who).call);
            run_for(pick({0, 1, 3, 10, 30}));
        }
        run_for(400);
    }
    void retrieves(phone_user& who, a_talk& held) {
        tell(lib_string("%s retrieves %s", who.name, held.beyond(who).who->name));
        who.phone->retrieve(*held.of(who).call);
        held.of(who).holds = false;
        run_for(100);
    }
    void transfers(phone_user& who, a_talk& held, a_talk& active) {
        phone_user &first = *held.beyond(who).who, &second = *active.beyond(who).who;
        if (held.beyond(who).holds || &first == &second)
            return;
        tell(lib_string("%s joins %s and %s", who.name, first.name, second.name));
        a_talk one = talks_.take(held), other = talks_.take(active);
        conversation &mine = *one.of(who).call, &mine_too = *other.of(who).call;
        who.phone->transfer(mine, mine_too);
        run_for(200);
        if (!mine.over || !mine_too.over)
            wrong("who joined two isn't released", who.name);
        talks_.push_back({one.beyond(who), other.beyond(who), true});
    }
    void sends_on(phone_user& who, a_talk& active, phone_user& target) {
        if (active.has(target) || !talks_.of(target).empty())
            return;
        a_talk sent = talks_.take(active);
        tell(lib_string("%s sends %s to %s", who.name, sent.beyond(who).who->name, target.name));
        who.phone->transfer(*sent.of(who).call, target.number);
        talks_.push_back({sent.beyond(who), {&target, &rings_at(target)}});
        senders_[sent.beyond(who).call] = sent.of(who).call;
        run_for(200);
    }
    // To a number of his carrier, whose only phone is his.
    void sends_outside(phone_user& who, a_talk& one) {
        a_talk sent = talks_.take(one);
        tell(lib_string("%s sends %s to somebody outside", who.name, sent.beyond(who).who->name));
        who.phone->transfer(*sent.of(who).call, "778");
        talks_.push_back({sent.beyond(who), {&who, &rings_at(who)}});
        senders_[sent.beyond(who).call] = sent.of(who).call;
        run_for(200);
    }
    void hangs_up(phone_user& who, a_talk& active) {
        a_talk ended = talks_.take(active);
        tell(lib_string("%s hangs up on %s", who.name, ended.beyond(who).who->name));
        who.phone->hang_up(*ended.of(who).call);
        run_for(100);
        for (phone_user& each : people_) // the caller whom he had sent on has left
            for (conversation* open : each.phone->open_calls())
                if (senders_.contains(ended.caller.call) && open == senders_[ended.caller.call])
                    each.phone->hang_up(*open);
        run_for(50);
        if (!ended.caller.call->over || !ended.called.call->over)
            wrong("a call doesn't end", ended.names());
    }

    // ---- What happens to them

    bool somebody_rings() const {
        return std::ranges::any_of(talks_, [](const a_talk& each) { return !each.answered; });
    }
    void time_passes() {
        const auto seconds = static_cast<uint32_t>(below(somebody_rings() ? 15 : 120));
        tell(lib_string("%u s", seconds));
        run_for(seconds * ticks_per_second);
    }
    void network_fails() {
        const auto seconds = static_cast<uint32_t>(below(15));
        switch (below(3)) {
        case 0:
            tell(lib_string("no cable for %u s", seconds));
            rig_.cable.pull();
            run_for(seconds * ticks_per_second);
            rig_.cable.put_back();
            break;
        case 1:
            tell(lib_string("all frames are lost for %u s", seconds));
            rig_.cable.fate = [] { return datagram_fate::lost; };
            run_for(seconds * ticks_per_second);
            break;
        default:
            tell("a bad cable for 10 s");
            rig_.cable.fate = [this] {
                return one_in(20) ? pick({datagram_fate::lost, datagram_fate::doubled,
                                          datagram_fate::overtaken})
                                  : datagram_fate::arrives;
            };
            run_for(10 * ticks_per_second);
        }
        rig_.cable.fate = {};
        run_for(10 * ticks_per_second);
    }

    const bool network_fails_ = one_in(3);
    // A session that isn't refreshed in time ends, so there is no such limit in a bad network.
    const std::string sip_options_ =
        std::string(one_in(3) ? "TCP " : "") + (network_fails_ ? "" : "/session-expires 90");
    two_devices rig_{ip_version::ip4, sip_options_.c_str()};
    std::optional<outside_line> line_;
    std::array<phone_user, 4> people_{{{"anna", "10", "hers"},
                                       {"bob", "20", "his"},
                                       {"carl", "30", "own"},
                                       {"a stranger", "0777", "", nullptr, true}}};
    phone_user* const notifier_ = &one_of(people_); // holds by a notice
    talks<phone_user, conversation*> talks_;
    std::map<conversation*, conversation*> senders_; // who sent that caller on
    std::string alive_before_;
};

const plays<phones> known("phones", {.stories = 400, .steps = 80});

} // namespace

} // namespace tarv_os
