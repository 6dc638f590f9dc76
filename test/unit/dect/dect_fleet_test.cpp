// Many handsets on several radios. Some handsets change, and a radio fails.
#include "common/dect/radio/handsets/dectlocalendpoint.h"
#include "common/pbx/users/pbx_user.h"
#include "common/pbx/users/user_registrations.h"
#include "common/pbx/users/user_table.h"
#include "test/unit/dect/dect_office.h"

namespace tarv_os {

namespace {

struct dect_fleet : dect_office {
    struct handset {
        std::string name, number, ipei;
        dect_device* at;
    };

    dect_fleet() : dect_office("", stacks::h323, nullptr, handset_search::everywhere) {
        for (unsigned i = 0; i < 24; ++i) {
            const handset& made = handsets.emplace_back(
                lib_string("user%u", i), lib_string("%u", 100 + i), lib_string("0000200000%02u", i),
                std::array{&kitchen, &lobby, &yard}[i % 3]);
            put_handset(made.name, made.number, made.ipei);
            made.at->subscribe(made.ipei);
            made.at->locate(made.ipei);
        }
    }

    size_t registered() const {
        return std::ranges::count_if(handsets, [&](const handset& each) {
            const pbx_user* user = pbx().users().find_user_by_cn(each.name);
            return user && user->registrations().count() == 1;
        });
    }

    // Returns the handsets that a radio should know according to the master.
    std::string known_to_master() const {
        std::string all;
        for (auto* each = users().handsets().next(""); each;
             each = users().handsets().next(each->ipei)) {
            dectlocalendpoint copy(0, each->ipei);
            copy.update(each->entry(), 0, "");
            all += copy.xml() + "\n";
        }
        return all;
    }

    void all_know_the_same(std::initializer_list<const dect_device*> radios) const {
        EXPECT_EQ(registered(), handsets.size());
        for (const dect_device* radio : radios)
            EXPECT_EQ(radio->known_handsets(), known_to_master());
    }

    void is_called(const handset& called) {
        agreeing_party& phone = dial(bob, called.number.c_str());
        const fake_call_ptr ringing = called.at->ringing(called.ipei);
        if (!ringing)
            fail("the handset doesn't ring");
        ringing->alert();
        ringing->answer();
        wait(50);
        EXPECT_TRUE(talk(*ringing, phone)) << called.name;
        ringing->hang_up();
        is_over(phone);
    }

    dect_device& lobby = add_radio(2);
    dect_device& yard = add_radio(3);
    std::vector<handset> handsets;
};

} // namespace

TEST(dect_fleet, handsets_of_a_failed_radio_return_at_other_radios) {
    dect_fleet rig;
    rig.all_know_the_same({&rig.kitchen, &rig.lobby, &rig.yard});
    for (const auto& each : std::span(rig.handsets).first(3))
        rig.is_called(each);

    agreeing_party& phone = rig.dial(rig.bob, "102"); // a call to a handset at the radio that fails
    const fake_call_ptr cut_off = rig.yard.ringing(rig.handsets[2].ipei);
    ASSERT_TRUE(cut_off);
    cut_off->answer();
    rig.wait(50);
    EXPECT_TRUE(rig.talk(*cut_off, phone));
    rig.net.unplug(rig.yard.addr());
    rig.is_over(phone);
    run_for(200 * ticks_per_second); // until the master notices the failure
    EXPECT_TRUE(cut_off->is_over());

    rig.put_entry("user0", {{"e164", "200"}});
    rig.put_entry("user1", {{"pbx", "<user/>"}}); // the user has no handset any more
    rig.handsets[0].number = "200";
    rig.handsets.erase(rig.handsets.begin() + 1);
    for (dect_fleet::handset& each : rig.handsets)
        if (each.at == &rig.yard) {
            each.at = &rig.lobby;
            rig.lobby.locate(each.ipei);
        }
    run_for(60 * ticks_per_second);
    rig.all_know_the_same({&rig.kitchen, &rig.lobby});
    for (const auto& each : std::span(rig.handsets).first(3))
        rig.is_called(each);

    rig.net.plug_in(rig.yard.addr());
    run_for(120 * ticks_per_second);
    rig.all_know_the_same({&rig.kitchen, &rig.lobby, &rig.yard});
}

// The master distributes a broadcast call to ten radios, which relay it to all other radios.
TEST(dect_fleet, a_call_is_relayed_from_radio_to_radio) {
    dect_office rig("", dect_master_rig::stacks::h323, nullptr, handset_search::everywhere);
    for (unsigned number = 11; number <= 20; ++number)
        rig.add_radio(number);
    dect_device& last = rig.add_radio(21);
    last.locate(dect_office::annas_handset);
    rig.wait(100);

    agreeing_party& phone = rig.dial(rig.bob, "10");
    const fake_call_ptr anna = last.ringing(dect_office::annas_handset);
    const fake_call_ptr elsewhere = rig.kitchen.ringing(dect_office::annas_handset);
    ASSERT_TRUE(anna && elsewhere);
    anna->alert();
    rig.wait(50);
    EXPECT_TRUE(elsewhere->is_over());
    anna->answer();
    rig.wait(50);
    EXPECT_TRUE(rig.talk(*anna, phone));

    rig.press(*anna, "R30");
    agreeing_party& carl = rig.answer(rig.carl);
    EXPECT_TRUE(rig.talk(*anna, carl));
    rig.press(*anna, "R4");
    EXPECT_TRUE(rig.talk(phone, carl));
    rig.hangs_up(phone);
    rig.is_over(carl);
}

} // namespace tarv_os
