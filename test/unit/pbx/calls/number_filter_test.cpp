// Every user has a number filter, and all try to get past it.
#include "common/pbx/routing/pbx_mobility_api.h"
#include "common/pbx/routing/transfer.h"
#include "test/unit/pbx/calls/office.h"
#include "test/unit/rig/phones_at_random.h"

using namespace tarv_os;

namespace {

// The filter bars all numbers that begin with 00, and 0 is the line. So no number that the line is
// asked to call may begin with 0.
class barred_people final : phones_at_random {
public:
    explicit barred_people(unsigned seed) : phones_at_random(seed) {
        office_.define_filter();
        put("line", "0", "root", "<pseudo type='trunk'/>");
        put("north", "7", "root", "<pseudo type='loc' esc='0'/>");
        put("mobiles", "8", "root", "<pseudo type='mobility'/>");
        put("emil", "4", "north", "<fork e164='0171'/>");
        put("bob", "20", "root", "<fork e164='0171' mobility='mobiles' hw='cell'/>");
        put("carol", "11", "root", "<cd type='cfu'><ep e164='0'/></cd>");
        put("anna", "10", "root", "<cd type='cfb'><ep e164='0' h323='0900'/></cd>");
        for (const char* name : {"line", "emil"})
            phones_.push_back(office_.register_phone(name));
    }

    void step() {
        const std::vector<fake_call_ptr> calls = office_.phones().open_calls();
        if (calls.size() < 3 || one_in(8))
            dial();
        else
            act(one_of(calls));
        office_.play_tones();
        run_for(pick({0, 0, 75}));
        while (const fake_call_ptr outside = phones_[line].call())
            outside_.push_back(outside);
        for (const fake_call_ptr& outside : outside_)
            EXPECT_FALSE(dialled_on(*outside).starts_with('0')) << dialled_on(*outside);
    }
    void wind_up() {
        all_hang_up(office_);
        run_for(4 * ticks_per_second); // a mobile with a waiting call is called back after 3 s
    }

private:
    void put(const char* name, const char* number, const char* node, const char* value) {
        office_.put_entry(name, {{"h323", name},
                                 {"e164", number},
                                 {"node", node},
                                 {"pbx", "<user filter='local' cd-filter='local'/>"},
                                 {"pbx", value}});
    }

    std::string number() {
        std::string digits = pick({"", "0", "7", "8", "10", "11", "20", "74"});
        while (one_in(2))
            digits += pick({"0", "0", "7", "9"});
        return digits;
    }

    void dial() {
        sig_event_setup setup = pbx_phone::setup_to(one_in(8) ? "line" : number());
        setup.sending_complete = one_in(2);
        if (one_in(8))
            setup.dest_email = ucs2_text::from_utf8("0900");
        one_of(phones_).dial(std::move(setup));
        if (one_in(4))
            phones_[line].dial("8", "171"); // Bob's mobile
    }

    void act(const fake_call_ptr& call) {
        const bool called = !call->events.empty() && call->events[0].is<sig_event_setup>();
        const sig_party target{party_number::from_text(number())};
        pbx_user& user = office_.user(pick({"anna", "bob", "emil"}));
        switch (below(9)) {
        case 0:
            return call->hang_up(pick({cause_normal, cause_user_busy}));
        case 1:
            std::erase(outside_, call); // what follows the answer is part of the conversation
            return called ? call->answer() : void();
        case 2:
            return call->transfer_to(target.number.digits());
        case 3:
            return call->send_facility(fty_event_diversion_callreroute{.called = {target.number}});
        case 4:
            if (const auto legs = user.calls().legs(); !legs.empty())
                if (pbx_connector_api* party = legs.back()->links().peer_or_caller())
                    redirect(*party, user, target);
            return serial_queue_run();
        case 5:
            device_call(office_.user("bob"), "cell", {.cdpn = target.number});
            return serial_queue_run();
        case 6:
            for (const char key : one_in(2) ? "0" : pick({"", "**"}) + number())
                call->press(key);
            return;
        default:
            return call->send(sig_event_info{.cdpn = party_number::from_text(pick({"0", "9"}))});
        }
    }

    static std::string dialled_on(const fake_call& outside) {
        std::string digits(outside.setup().cdpn.digits());
        for (const event& e : outside.events)
            if (const auto* info = e.as<sig_event_info>())
                digits += info->cdpn.digits();
        return digits.empty() ? outside.setup().dest_email.utf8() : digits;
    }

    static constexpr size_t line = 3;
    office office_;
    std::vector<pbx_phone> phones_{office_.anna, office_.bob, office_.carol};
    std::vector<fake_call_ptr> outside_; // calls to the line that it hasn't answered
};

} // namespace

TEST(pbx_number_filter, holds_whatever_people_do) {
    play_at_random<barred_people>(300, 40, {"pbx_connector"});
}
