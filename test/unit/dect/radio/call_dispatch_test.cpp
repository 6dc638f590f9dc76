// Calls that reach a radio, from the air and from its masters.
#include "test/unit/rig/dect_radio_rig.h"
#include "test/unit/rig/disorder.h"
#include "test/unit/rig/fake_forwarder.h"

namespace tarv_os {

static const std::string anna = "000010000011";

struct dect_calls_rig : dect_radio_rig {
    fake_forwarder forwarder;

    explicit dect_calls_rig(const std::string& options = one_master) : dect_radio_rig(options) {
        if (options != one_master)
            return;
        master().come_up();
        master().say(users_message(users_sys_config{packet("<dect sys-id='1'/>")}));
        add_handset({.ipei = anna, .e164 = "11"});
    }
    static sig_event_setup setup(std::string_view called, bool media = true) {
        sig_event_setup made;
        if (!called.empty())
            made.cdpn = party_number(party_number::unknown, called);
        made.media.channel = media ? -1 : 0;
        return made;
    }
    sig_event_setup from_handset(std::string_view called, bool media = true) const {
        sig_event_setup made = setup(called, media);
        made.reference = handset(anna).reference;
        return made;
    }
    std::string calls() {
        const std::string all = command("xml-calls");
        const size_t at = all.find("<calls");
        return at == all.npos ? "" : all.substr(at);
    }
};

TEST(dect_call_dispatch, a_handset_calls_and_is_called) {
    dect_calls_rig rig;
    const fake_call_ptr handset = rig.air().offer(rig.from_handset("12"));
    ASSERT_TRUE(handset);
    const fake_call_ptr out = rig.master().signaling.take_call();
    ASSERT_TRUE(out);
    EXPECT_EQ(out->setup().cgpn.digits(), anna);
    EXPECT_EQ(out->setup().cdpn.digits(), "12");
    out->alert();
    out->answer();
    EXPECT_EQ(handset->heard(), "SIG_ALERT SIG_CONN");
    EXPECT_EQ(rig.calls(), "<calls>\r\n"
                           "    <call ipei=\"000010000011\" dir=\"&gt;\" radio=\"true\">\r\n"
                           "      <dect state=\"Connected\" coder=\"G729A\">\r\n"
                           "        <local/>\r\n"
                           "      </dect>\r\n"
                           "      <master-call dir=\"&gt;\" e164=\"12\" state=\"Connected\"/>\r\n"
                           "    </call>\r\n"
                           "  </calls>\r\n</info>");
    handset->hang_up();
    EXPECT_TRUE(out->is_over());
    EXPECT_EQ(rig.calls(), "");
    EXPECT_EQ(rig.radio().streams.in_use(), 0u);

    const fake_call_ptr in = rig.master().signaling.offer(dect_calls_rig::setup(anna));
    ASSERT_TRUE(in);
    const fake_call_ptr ringing = rig.air().take_call(rig.handset(anna).reference);
    ASSERT_TRUE(ringing);
    ringing->alert();
    ringing->answer();
    EXPECT_EQ(in->heard(), "SIG_ALERT SIG_CONN");
    in->hang_up();
    run_for(1000); // the handset hears the tone for a while
    EXPECT_TRUE(ringing->is_over());
    EXPECT_EQ(rig.calls(), "");
    EXPECT_EQ(rig.radio().streams.in_use(), 0u);
}

TEST(dect_call_dispatch, refuses_what_belongs_to_nobody) {
    dect_calls_rig rig;
    const auto from_master = [&](std::string_view called, bool media) {
        const bool taken = !!rig.master().signaling.offer(dect_calls_rig::setup(called, media));
        return taken ? 0 : rig.master().signaling.refusal.value();
    };
    EXPECT_EQ(from_master("000010000099", true), 87);
    EXPECT_EQ(from_master("000010000099", false), 87);
    EXPECT_EQ(from_master("11", true), 87);
    EXPECT_EQ(from_master("*", true), 0);
    EXPECT_EQ(from_master(anna, false), 0);

    sig_event_setup stranger = dect_calls_rig::setup("12");
    EXPECT_FALSE(rig.air().offer(std::move(stranger)));
    EXPECT_EQ(rig.air().refusal.value(), 87);
}

} // namespace tarv_os
