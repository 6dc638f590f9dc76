#include "common/voip/fty_event.h"
#include "common/voip/signaling.h"
#include "test/unit/debug_recorder.h"

#include <gtest/gtest.h>

using namespace tarv_os;

static std::vector<event> two_facilities() {
    std::vector<event> made;
    made.emplace_back(fty_event_mwi_activate{.time_stamp = "now", .number = 3});
    made.emplace_back(fty_event_hold_notify{});
    return made;
}

TEST(facility_list, is_copied_with_its_event) {
    const event sent = sig_event_facility{.facilities = event_to_packet(two_facilities())};
    event copy = sent.clone();
    packet& first = copy.as<sig_event_facility>()->facilities[0];
    first.held_event()->as<fty_event_mwi_activate>()->time_stamp = "later";
    first.held_event()->as<fty_event_mwi_activate>()->number = 4;

    const packet_list& facilities = sent.as<sig_event_facility>()->facilities;
    ASSERT_EQ(facilities.size(), 2u);
    const auto* mwi = facilities[0].held_event()->as<fty_event_mwi_activate>();
    EXPECT_EQ(mwi->time_stamp, "now");
    EXPECT_EQ(mwi->number, 3);
}

TEST(facility_list, skips_packets_of_other_entities) {
    packet_list list = event_to_packet(two_facilities());
    packet of_a_stack("apdu");
    of_a_stack.set_sort_key(1);
    list.add(of_a_stack);
    const std::vector<event> facilities = fty_packets_to_events(list);
    ASSERT_EQ(facilities.size(), 2u);
    EXPECT_TRUE(facilities[1].is<fty_event_hold_notify>());
}

struct test_signaling final : signaling {
    using signaling::signaling;
    voip_protocol get_prot() override { return voip_protocol::none; }
    call* create_call(serial&, context_t, uint32_t, const char*, bool) override { return nullptr; }
};

TEST(local_facility_entity, keeps_events_as_they_are) {
    debug_recorder recorder;
    serial user("USER");
    test_signaling line("LINE");
    EXPECT_EQ(get_interface<signaling>(line), &line);
    EXPECT_FALSE(get_interface<voip_provider>(line));

    const auto entity = line.create_facility_entity(user, 7, 1, "FTY", true);
    EXPECT_EQ(entity->user(), &user);
    EXPECT_EQ(entity->user_context(), 7u);
    EXPECT_TRUE(entity->accepts(4));
    EXPECT_FALSE(entity->accepts(1));

    packet_list list = entity->encode_list(two_facilities());
    packet of_a_stack("apdu");
    of_a_stack.set_sort_key(1);
    list.add(of_a_stack);
    const std::vector<event> decoded = entity->decode_list(list);
    ASSERT_EQ(decoded.size(), 2u);
    EXPECT_EQ(decoded[0].as<fty_event_mwi_activate>()->time_stamp, "now");
    EXPECT_EQ(recorder.blocks,
              (std::vector<std::string>{"FTY_MWI_ACTIVATE number=3", "FTY_HOLD_NOTIFY",
                                        "FTY_MWI_ACTIVATE number=3", "FTY_HOLD_NOTIFY"}));
    EXPECT_EQ(fty_list_convert(list, *entity, *entity).size(), 2u);
}

TEST(fty_event, traces) {
    const struct {
        event e;
        const char* text;
    } cases[] = {
        {fty_event_ct_initiate{.id = 0x31}, "FTY_CT_INITIATE id=31"},
        {fty_event_ci_request{.kind = 2, .level = 3}, "FTY_CI_REQUEST type=2 level=3"},
        {fty_event_presence_notify{.dnd = true}, "FTY_PRESENCE_NOTIFY (dnd)"},
        {fty_event_tarvelonics_message{.priority = 1, .kind = 2},
         "FTY_TARVELONICS_MESSAGE type=2,prio=1"},
        {fty_event_interception_activate{.e164 = "12", .info = "x", .code = 0x1a},
         "FTY_INTERCEPTION_ACTIVATE e164=12 code=0x1a td=x"},
        {fty_event_interception_activate{.e164 = "12", .info = "x"},
         "FTY_INTERCEPTION_ACTIVATE e164=12 txt=x"},
        {fty_event_charge{}, "event type = f58"},
    };
    for (const auto& [e, text] : cases) {
        trace_text out(100);
        e.trace(out);
        EXPECT_EQ(out.str(), text);
    }
}

TEST(fty_event, an_interrogation_result_has_at_most_eight_entries) {
    fty_event_diversion_interrogate_result result;
    for (uint16_t i = 0; i < 9; ++i)
        result.add_entry({.procedure = i});
    ASSERT_EQ(result.entries.size(), 8u);
    EXPECT_EQ(result.entries.back().procedure, 7);
}

TEST(fty_party, has_no_number_without_digits) {
    EXPECT_FALSE(fty_party::from_text("R", "", nullptr).number);
    const fty_party party = fty_party::from_text("12", "Anna", "sip:anna");
    EXPECT_EQ(party.number.digits(), "12");
    EXPECT_EQ(party.name.utf8(), "Anna");
    EXPECT_EQ(party.id, "sip:anna");
}

TEST(presence, names_match_exactly) {
    EXPECT_EQ(presence_status_from_name("closed"), presence::closed);
    EXPECT_EQ(presence_status_from_name("Open"), presence::unset);
    EXPECT_EQ(presence_status_from_name(nullptr), presence::unset);
    EXPECT_EQ(presence_status_name(2), nullptr);
    for (uint32_t activity = presence::none; activity <= presence::dnd; ++activity)
        EXPECT_EQ(presence_activity_from_name(presence_activity_name(activity)), activity);
    EXPECT_STREQ(presence_activity_name(presence::on_the_phone), "on-the-phone");
    EXPECT_EQ(presence_activity_name(29), nullptr);
    EXPECT_EQ(presence_activity_from_name("Busy"), presence::none);
}

TEST(charge, amounts) {
    const char* const texts[] = {"1.234",    "12.34",     "123.4",      "1234.00",
                                 "12340.00", "123400.00", "1234000.00", ""};
    for (unsigned multiplier = 0; multiplier < std::size(texts); ++multiplier)
        EXPECT_EQ(charge_amount_text(1234, multiplier), texts[multiplier]);
    EXPECT_EQ(charge_amount_text(UINT32_MAX, 6), "4294967295000.00");
}
