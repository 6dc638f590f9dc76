#include "common/protocol/sip/body/sip_dialog_ids.h"
#include "common/protocol/sip/body/sip_dialog_info.h"
#include "common/protocol/sip/body/sip_gpi_ctx.h"
#include "test/unit/no_script.h"

#include <gtest/gtest.h>

namespace tarv_os {
namespace {

constexpr call_identifier some_id{0xab, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15};

// All tests share the table of ids, so each test uses its own dialog names and subscriptions.
class sip_dialog_info : public testing::Test {
protected:
    sip_dialog_info() { first_lamp += 2; }

    static call_identifier notified(const char* attributes, const char* state = "early",
                                    context_t subscription = first_lamp) {
        dialog_info info(subscription);
        EXPECT_TRUE(info.decode(
            lib_string("<dialog-info><dialog %s><state>%s</state></dialog></dialog-info>",
                       attributes, state)));
        return info.dialog_id;
    }

    static inline context_t first_lamp = 0;
    no_script engine;
};

TEST_F(sip_dialog_info, reads_the_first_dialog) {
    dialog_info info(first_lamp);
    ASSERT_TRUE(info.decode(
        "<dialog-info state='full'><dialog id='7' call-id='c' local-tag='' remote-tag='r' "
        "direction='Recipient' h450-call-id='ab0102030405060708090a0b0c0d0e0f' "
        "h450-call-type='010' h450-park-position='0'><state>Confirmed</state>"
        "<local><identity display='A &amp; B'>sip:a&amp;b@h</identity></local>"
        "<remote><identity>sip:c@h</identity></remote></dialog><dialog id='8'/></dialog-info>"));
    EXPECT_TRUE(info.full && info.recipient);
    EXPECT_EQ(info.state, dialog_info_state::confirmed);
    EXPECT_EQ(info.dialog_id, some_id);
    EXPECT_TRUE(info.id == "7" && info.call_id == "c" && !info.local_tag && info.remote_tag == "r");
    EXPECT_TRUE(info.local_identity == "sip:a&b@h" && info.local_display == "A & B");
    EXPECT_TRUE(info.remote_identity == "sip:c@h" && !info.remote_display);
    EXPECT_EQ(info.h450.call_type, 10);
    EXPECT_EQ(info.h450.call_state, -1);
    EXPECT_EQ(info.h450.park_position, 0);
}

TEST_F(sip_dialog_info, missing_or_unknown_values_give_no_state) {
    const std::pair<const char*, bool> cases[] = {
        {"", false},
        {"<dialog-info/>", false},
        {"<other><dialog/></other>", false},
        {"<dialog-info><dialog><state>early</state></dialog>", false},
        {"<dialog-info state='Full'><dialog/></dialog-info>", true},
        {"<dialog-info><dialog><state>late</state><local/></dialog></dialog-info>", true},
    };
    for (const auto& [body, has_dialog] : cases) {
        dialog_info info(first_lamp);
        EXPECT_EQ(info.decode(body), has_dialog) << body;
        EXPECT_EQ(info.state, dialog_info_state::none) << body;
        EXPECT_FALSE(info.full) << body;
    }
}

TEST_F(sip_dialog_info, a_dialog_keeps_its_id_until_it_is_terminated) {
    const call_identifier first = notified("call-id='k' local-tag='a' remote-tag='b'");
    const call_identifier fork = notified("call-id='k' local-tag='a' remote-tag='f'");
    EXPECT_NE(fork, first);
    EXPECT_EQ(notified("call-id='k' local-tag='a'"), first);
    EXPECT_EQ(notified("remote-tag='f'"), fork);
    EXPECT_NE(notified("id='0000'", "terminated", first_lamp + 1), first);
    EXPECT_EQ(dialog_id_reference(first, early_only::no), "k;to-tag=a;from-tag=b");

    EXPECT_EQ(notified("call-id='k' local-tag='a' remote-tag='b'", "terminated"), first);
    EXPECT_EQ(notified("call-id='k'"), fork);
    EXPECT_NE(notified("call-id='k' local-tag='a' remote-tag='b'"), first);
    EXPECT_EQ(dialog_id_reference(some_id, early_only::yes),
              "ab0102030405060708090a0b0c0d0e0f;early-only");
}

TEST_F(sip_dialog_info, a_name_may_follow_later) {
    const call_identifier id = notified("", "trying");
    EXPECT_EQ(notified("call-id='made'", "trying"), id);
    EXPECT_EQ(notified("call-id='made' local-tag='a' remote-tag='b'"), id);
    EXPECT_NE(notified("call-id='made' local-tag='a' remote-tag='fork'"), id);
    EXPECT_EQ(notified("", "terminated"), id);
}

TEST_F(sip_dialog_info, a_server_may_name_calls_only_while_they_ring) {
    const call_identifier id = notified("call-id='answered'");
    EXPECT_EQ(notified("", "confirmed"), id);
    EXPECT_EQ(notified("call-id='waiting'"), id);
    EXPECT_EQ(notified("", "terminated"), id);
}

TEST_F(sip_dialog_info, each_subscription_ends_its_dialog) {
    const context_t second_lamp = first_lamp + 1;
    const call_identifier id = notified("call-id='shared'");
    EXPECT_EQ(notified("call-id='shared'", "early", second_lamp), id);
    EXPECT_EQ(notified("call-id='shared'", "terminated"), id);
    EXPECT_EQ(notified("call-id='shared'", "terminated", second_lamp), id);
    EXPECT_NE(notified("call-id='shared'"), id);
}

TEST_F(sip_dialog_info, long_names_are_truncated_and_found_again) {
    const std::string call_id(490, 'c');
    const call_identifier id = dialog_id_lookup(first_lamp, {call_id, "local", "remote"});
    EXPECT_EQ(dialog_id_lookup(first_lamp, {call_id, "local", "remote"}), id);
    EXPECT_EQ(dialog_id_reference(id, early_only::yes),
              call_id + ";to-tag=loc;from-tag=;early-only");
}

TEST_F(sip_dialog_info, dialogs_that_never_end_displace_the_oldest) {
    const call_identifier oldest = dialog_id_lookup(first_lamp, {"oldest"});
    for (size_t i = 1; i < max_dialog_ids; ++i)
        dialog_id_lookup(first_lamp, {std::to_string(i)});
    EXPECT_EQ(dialog_id_lookup(first_lamp, {"oldest"}), oldest);
    dialog_id_lookup(first_lamp, {"one more"});
    EXPECT_NE(dialog_id_lookup(first_lamp, {"oldest"}), oldest);
}

TEST_F(sip_dialog_info, writes_only_given_values) {
    EXPECT_EQ(dialog_info_encode({.version = 3,
                                  .entity = "sip:e@h",
                                  .id = 9,
                                  .state = dialog_info_state::early,
                                  .local_tag = "l",
                                  .remote_tag = "r",
                                  .local_identity = "sip:a&b@h",
                                  .remote_identity = "sip:c@h"}),
              "<?xml version=\"1.0\"?>\r\n"
              R"(<dialog-info xmlns="urn:ietf:params:xml:ns:dialog-info" state="partial" )"
              R"(version="3" entity="sip:e@h">)"
              R"(<dialog id="9" direction="initiator" local-tag="l" remote-tag="r">)"
              R"(<state>early</state>)"
              R"(<local><identity>sip:a&amp;b@h</identity><target uri="sip:a&amp;b@h"/></local>)"
              R"(<remote><identity>sip:c@h</identity><target uri="sip:c@h"/></remote>)"
              R"(</dialog></dialog-info>)");
}

TEST_F(sip_dialog_info, a_group_indication_takes_its_state_from_the_call) {
    sip_gpi_ctx entry(some_id);
    entry.recipient = true;
    entry.call_type = 1;
    entry.local = sig_party::from_text("12");
    entry.remote = sig_party::from_text("bob");
    const std::pair<int, const char*> cases[] = {
        {0, "terminated"}, {1, "early"},      {132, "early"},
        {5, "confirmed"},  {21, "confirmed"}, {6, "terminated"},
    };
    for (const auto& [call_state, state] : cases) {
        entry.call_state = call_state;
        EXPECT_EQ(entry.encode_dialog_info(2, "sip:e@h", "h"),
                  lib_string("<?xml version=\"1.0\"?>\r\n"
                             R"(<dialog-info xmlns="urn:ietf:params:xml:ns:dialog-info" )"
                             R"(state="partial" version="2" entity="sip:e@h"><dialog id="%u" )"
                             R"(direction="recipient" call-id="ab0102030405060708090a0b0c0d0e0f" )"
                             R"(h450-call-id="ab0102030405060708090a0b0c0d0e0f" )"
                             R"(h450-call-type="1" h450-call-state="%i" h450-park-position="0">)"
                             R"(<state>%s</state><local><identity>sip:12@h;user=phone</identity>)"
                             R"(<target uri="sip:12@h;user=phone"/></local><remote>)"
                             R"(<identity>sip:bob@h</identity><target uri="sip:bob@h"/></remote>)"
                             "</dialog></dialog-info>\r\n",
                             entry.sequence, call_state, state));
    }
    EXPECT_EQ(entry.encode_dialog_info(2, std::string(4000, 'e'), "h"), "");
    EXPECT_EQ(sip_gpi_ctx(some_id).sequence, entry.sequence + 1);
}

} // namespace
} // namespace tarv_os
