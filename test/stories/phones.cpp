// SIP and H.323 phones at a PBX, and one behind a gateway, on real stacks with real audio. The PBX
// also places calls itself. In some stories the network fails.
#include "common/pbx/client/calls/client_makecall.h"
#include "common/pbx/legs/facility_list.h"
#include "common/pbx/routing/automatic/pbx_automatic_call.h"
#include "common/pbx/users/user_registrations.h"
#include "common/pbx/users/user_table.h"
#include "test/stories/people_with_phones.h"
#include "test/stories/phone_codecs.h"
#include "test/unit/system/outside_line.h"

namespace tarv_os {

namespace {

class phones : public people_with_phones {
public:
    explicit phones(unsigned seed)
        : people_with_phones(seed, make_people()), habits_(seed + 2), codecs_(seed) {
        one_of(people_).holds_by_notice = true;
        run_for(10 * ticks_per_second);
        for (phone_user& each : people_)
            if (!each.is_outside)
                give_phone(each);
        line_.emplace(rig_);
        people_.back().phone.reset(new desk_phone(line_->add_phone()));
        tell("a stranger has a phone outside");
        people_.back().phone->codecs = codecs_.next();
        run_for(60 * ticks_per_second);
        line_->forget_records();
        alive_before_ = rig_.alive();
        is_slow_ = habits_.one_in(2);
        if (is_slow_) {
            rig_.cable.delay = 1 + below(5);
            tell(lib_string("messages between the devices need %u ms", 20 * rig_.cable.delay));
        }
    }
    ~phones() override { people_.clear(); }

    void step() override {
        if (gives_up_waiting())
            return;
        if (network_fails_ && !any_phone_rings() && one_in(6) &&
            the_kernel().ticks() - repaired_at_ > 60 * ticks_per_second)
            network_fails();
        else if (one_in(12))
            time_passes();
        else if (!talks_.empty() && habits_.one_in(8))
            both_act(one_of(talks_));
        else
            does_something(one_of(people_));
        check();
    }

    void end() override {
        const bool loses_power = habits_.one_in(3);
        if (loses_power)
            power_fails();
        everybody_calls_again();
        run_for(600 * ticks_per_second);
        if (loses_power)
            return; // the objects of the old device remain
        line_->forget_records();
        std::string alive = rig_.alive();
        for (int looks = 0; looks < 10 && alive != alive_before_; ++looks) {
            run_for(5 * ticks_per_second); // a phone may just be registering again
            alive = living_objects(rig_.kernel);
        }
        if (alive != alive_before_)
            wrong("objects are left", alive_before_ + " => " + alive);
    }

private:
    static std::vector<phone_user> make_people() {
        std::vector<phone_user> people;
        people.push_back({"anna", "10", "hers"});
        people.push_back({"bob", "20", "his"});
        people.push_back({"carl", "30", "own"});
        people.push_back({.name = "a stranger", .number = "0777", .is_outside = true});
        return people;
    }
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
        tell(lib_string("%s has %s%s%s", who.name, who.has_sip ? "SIP" : "H.323", name,
                        &device == &rig_.first ? "" : ", in the PBX's device"));
        const auto plugs_in = [this, &who, &device, keying, codecs = codecs_.next()] {
            who.phone.reset(new desk_phone(
                rig_.add_phone(device, who.has_sip ? phone_stack::sip : phone_stack::h323, who.name,
                               who.password, keying)));
            who.phone->codecs = codecs;
        };
        plugs_in();
        if (&device == &rig_.first)
            plugs_in_again_[&who] = plugs_in;
    }

    // The phone outside has two numbers, 777 and 778. If it joins two calls, both users see each
    // other's number as it is known outside, after the 0 that leads there. Each further time adds
    // another 0.
    bool leads_to(std::string_view number, const phone_user& who,
                  const phone_user& other) const override {
        const std::string_view outside = who.is_outside ? "77" : "077";
        const auto leads = [&](std::string_view dialled) {
            return (other.is_outside && dialled.starts_with(outside)) ||
                   people_with_phones::leads_to(dialled, who, other);
        };
        while (!leads(number) && number.starts_with('0'))
            number.remove_prefix(1);
        return leads(number);
    }

    // ---- Further actions

    void does_something(phone_user& who) {
        const std::vector<a_talk*> talks = talks_.of(who);
        phone_user& other = one_of(people_);
        if (talks.empty() && talks_.of(other).empty() && &who != &other && !who.is_outside &&
            one_in(6))
            return one_in(2) ? wakes(who, other) : orders_call(who, other);
        if (talks.size() != 1 || !talks[0]->answered || talks[0]->peer_of(who).holds || !one_in(6))
            return acts(who);
        if (who.is_outside)
            transfers_outside(who, *talks[0]);
        else if (talks[0]->of(who).holds)
            transfers_to(who, *talks[0], one_of(people_));
        else
            holds_for_a_moment(who, *talks[0]);
    }
    pbx_user& user_of(const phone_user& who) {
        return *rig_.pbx().pbx().users().find_user_by_h323(who.name);
    }
    // The PBX calls `who`, and then connects the other person.
    void wakes(phone_user& who, phone_user& other) {
        tell(lib_string("%s is woken, and connected with %s", who.name, other.name));
        const std::string number = number_at(who, other);
        place_automatic_call(user_of(who), {.target = {.e164 = number}});
        conversation& woken = rings_at(who);
        who.phone->pick_up(woken);
        dialled_[&woken] = number;
        talks_.push_back({{&who, &woken}, {&other, &rings_at(other)}});
        run_for(50);
    }
    // A client tells the phone of `who` to call the other person.
    void orders_call(phone_user& who, phone_user& other) {
        tell(lib_string("a client lets the phone of %s call %s", who.name, other.name));
        const std::string number = number_at(who, other);
        pbx_client_makecall::place(*user_of(who).registrations().first(),
                                   sig_party::from_text(number));
        conversation& order = rings_at(who);
        who.phone->pick_up(order);
        run_for(50);
        const auto is_order = [&](const event& e) {
            const auto* told = e.as<sig_event_facility>();
            const std::vector<event> all =
                told ? fty_packets_to_events(told->facilities) : std::vector<event>();
            const auto* ordered = find_facility<fty_event_ct_initiate>(all);
            return ordered && ordered->rerouting.digits() == number;
        };
        if (!std::ranges::any_of(order.events, is_order))
            wrong("isn't told whom to call", who.name);
        calls(who, other);
        order.handle.send(sig_event_facility{
            .facilities = order.handle.encode(event_list(fty_event_ct_initiate_result{}))});
        run_for(50);
        if (!order.over)
            wrong("an order doesn't end", who.name);
    }
    void holds_for_a_moment(phone_user& who, a_talk& active) {
        tell(lib_string("%s holds %s for a moment, again and again", who.name,
                        active.peer_of(who).who->name));
        for (size_t times = 1 + below(3); times; --times) {
            who.phone->hold(*active.of(who).call);
            run_for(pick({0, 1, 3, 10, 30}));
            who.phone->retrieve(*active.of(who).call);
            run_for(pick({0, 1, 3, 10, 30}));
        }
        run_for(400);
    }
    // Transfers a party to the phone outside. That phone belongs to `who`, like the one that
    // transfers.
    void transfers_outside(phone_user& who, a_talk& one) {
        a_talk sent = talks_.take(one);
        tell(lib_string("%s sends %s to somebody outside", who.name, sent.peer_of(who).who->name));
        who.phone->transfer(*sent.of(who).call, "778");
        talks_.push_back({sent.peer_of(who), {&who, &rings_at(who)}});
        talks_.back().loops = sent.loops;
        senders_[sent.peer_of(who).call] = sent.of(who);
        secret_.has_other_number(who, sent.peer_of(who).call);
        run_for(200);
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
                return one_in(20) ? pick({datagram_fate::lost, datagram_fate::duplicated,
                                          datagram_fate::reordered})
                                  : datagram_fate::arrives;
            };
            run_for(10 * ticks_per_second);
        }
        rig_.cable.fate = {};
        repaired_at_ = the_kernel().ticks();
        run_for(10 * ticks_per_second);
    }

    // The device with the gateway and some of the phones restarts. The other phones must learn that
    // their calls with these have ended.
    void power_fails() {
        tell("the first device restarts");
        rig_.restart(rig_.first);
        run_for(30 * ticks_per_second);
        for (const auto& [who, plugs_in] : plugs_in_again_) {
            lost_.push_back(std::move(who->phone));
            plugs_in();
        }
        line_->start(); // last, as at first, so that each registration gets its old port again
        // Other phones may need minutes to notice that their calls have ended.
        run_for((talks_.empty() ? 60 : 300) * ticks_per_second);
        const auto has_restarted = [&](phone_user& who) {
            return who.is_outside || plugs_in_again_.contains(&who);
        };
        outage_ends(
            [&](const a_talk& each) {
                return each.loops || has_restarted(*each.caller.who) ||
                       has_restarted(*each.called.who);
            },
            has_restarted);
    }

    chance habits_; // draws what the story doesn't tell
    phone_codecs codecs_;
    const bool network_fails_ = one_in(3);
    uint32_t repaired_at_ = 0; // when the network worked again
    // Sessions that aren't refreshed in time end, so stories in which the network fails have no
    // session timer.
    const std::string sip_options_ = std::string(one_in(3) ? "TCP " : "") +
                                     (habits_.one_in(3) ? "/ice-disabled " : "") +
                                     (network_fails_ ? "" : "/session-expires 90");
    two_devices rig_{ip_version::ip4, sip_options_.c_str()};
    std::optional<outside_line> line_;
    std::map<phone_user*, std::function<void()>> plugs_in_again_; // for phones in the first device
    // The same phones before the restart, with the calls that they had.
    std::vector<std::unique_ptr<desk_phone>> lost_;
    std::string alive_before_;
};

const plays<phones> known("phones", {.stories = 400, .steps = 80});

} // namespace

} // namespace tarv_os
