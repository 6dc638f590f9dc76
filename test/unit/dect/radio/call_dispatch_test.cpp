// Calls that reach a radio, from the air and from its masters.
#include "test/unit/debug_recorder.h"
#include "test/unit/expect_has.h"
#include "test/unit/rig/dect/dect_radio_rig.h"
#include "test/unit/rig/dect/fake_forwarder.h"
#include "test/unit/rig/disorder.h"

namespace tarv_os {

static const std::string annas_handset = "000010000011";

struct dect_calls_rig : dect_radio_rig {
    fake_forwarder forwarder;

    explicit dect_calls_rig(const std::string& options = one_master) : dect_radio_rig(options) {
        if (options != one_master)
            return;
        master().come_up();
        master().send(users_message(users_sys_config{packet("<dect sys-id='1'/>")}));
        add_handset({.ipei = annas_handset, .e164 = "11"});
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
        made.reference = handset(annas_handset).reference;
        return made;
    }
    fake_call_ptr offer_from_master(std::string_view called, event facility = {},
                                    bool media = true) const {
        sig_event_setup made = setup(called, media);
        if (facility)
            made.facilities = event_to_packet(event_list(std::move(facility)));
        return master().signaling.offer(std::move(made));
    }
    fake_call_ptr offer_from_handset(std::string_view called, event facility) const {
        sig_event_setup made = from_handset(called);
        made.facilities = event_to_packet(event_list(std::move(facility)));
        return air().offer(std::move(made));
    }
    void expect_nothing_left() const {
        for (const char* name : {"dectradio_call", "dectradio_dectcall", "dectradio_mastercall",
                                 "dectradio_ho_in", "dectradio_ho_out", "dectradio_fty_call"})
            EXPECT_TRUE(mem_client_count_is(name, 0)) << name;
        EXPECT_TRUE(forwarder.open.empty());
        EXPECT_EQ(radio().streams.in_use(), 0u);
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
    EXPECT_EQ(out->setup().cgpn.digits(), annas_handset);
    EXPECT_EQ(out->setup().cdpn.digits(), "12");
    out->alert();
    out->answer();
    EXPECT_EQ(handset->received(), "SIG_ALERT SIG_CONN");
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

    const fake_call_ptr in = rig.master().signaling.offer(dect_calls_rig::setup(annas_handset));
    ASSERT_TRUE(in);
    const fake_call_ptr ringing = rig.air().take_call(rig.handset(annas_handset).reference);
    ASSERT_TRUE(ringing);
    ringing->alert();
    ringing->answer();
    EXPECT_EQ(in->received(), "SIG_ALERT SIG_CONN");
    in->hang_up();
    run_for(1000); // the handset plays the busy tone for a while
    EXPECT_TRUE(ringing->is_over());
    EXPECT_EQ(rig.calls(), "");
    EXPECT_EQ(rig.radio().streams.in_use(), 0u);
}

// An air side that is busy already would refuse the call.
TEST(dect_call_dispatch, the_call_that_takes_the_last_stream_arrives_before_the_busy_notice) {
    dect_calls_rig rig;
    rig.update(std::string(dect_calls_rig::one_master) + " /max-rtp-streams 1 /trace");
    debug_recorder debug;
    rig.offer_from_master(annas_handset);
    std::string order;
    for (const std::string& event : debug.blocks)
        for (const char* name : {" SIG_SETUP ", " SIG_DECT_BUSY"})
            if (str::contains(event, name))
                order += name;
    EXPECT_EQ(order, " SIG_SETUP  SIG_DECT_BUSY");
}

TEST(dect_call_dispatch, a_handset_that_answers_a_broadcast_call_can_consult) {
    dect_calls_rig rig;
    rig.master().send(users_message(users_sys_config{packet("<dect sys-id='1' kp='true'/>")}));
    const fake_call_ptr caller =
        rig.master("DECTRADIO-SIG-MASTER-BC").signaling.offer(dect_calls_rig::setup(annas_handset));
    ASSERT_TRUE(caller);
    const fake_call_ptr handset = rig.air().take_call(rig.handset(annas_handset).reference);
    ASSERT_TRUE(handset);
    handset->alert();
    handset->answer();
    handset->send(sig_event_info{.keypad = octets("\x15", 1)});
    EXPECT_HAS(caller->received(), "FTY_REMOTE_HOLD");
    EXPECT_TRUE(rig.master().signaling.take_call());
}

TEST(dect_call_dispatch, refuses_calls_for_unknown_handsets) {
    dect_calls_rig rig;
    const auto from_master = [&](std::string_view called, bool media) {
        const bool taken = !!rig.master().signaling.offer(dect_calls_rig::setup(called, media));
        return taken ? 0 : rig.master().signaling.refusal.value();
    };
    EXPECT_EQ(from_master("000010000099", true), 87);
    EXPECT_EQ(from_master("000010000099", false), 87);
    EXPECT_EQ(from_master("11", true), 87);
    EXPECT_EQ(from_master("*", true), 0);
    EXPECT_EQ(from_master(annas_handset, false), 0);

    sig_event_setup setup = dect_calls_rig::setup("12");
    EXPECT_FALSE(rig.air().offer(std::move(setup)));
    EXPECT_EQ(rig.air().refusal.value(), 87);
}

TEST(dect_call_dispatch, a_handset_arrives_with_a_call_and_gets_the_next_one_afterwards) {
    dect_calls_rig rig;
    const fake_call_ptr handset = rig.offer_from_handset("", fty_event_tarvelonics_handover{});
    const fake_call_ptr to_old_radio = rig.master().signaling.take_call();
    ASSERT_TRUE(to_old_radio);
    EXPECT_EQ(to_old_radio->received(), "SIG_SETUP(FTY_TARVELONICS_HANDOVER)");
    EXPECT_HAS(rig.command("xml-ho"), "<ho><call ipei=\"000010000011\"");

    const fake_call_ptr caller = rig.offer_from_master(annas_handset);
    EXPECT_FALSE(rig.air().take_call(rig.handset(annas_handset).reference));
    to_old_radio->hang_up();
    EXPECT_TRUE(handset->is_over());
    const fake_call_ptr called = rig.air().take_call(rig.handset(annas_handset).reference);
    ASSERT_TRUE(called);
    caller->hang_up();
    rig.time.pass(2000);
    rig.expect_nothing_left();
}

TEST(dect_call_dispatch, another_radio_takes_over_a_call_or_is_refused) {
    constexpr uint8_t invalid_call_reference = 81;
    dect_calls_rig rig;
    EXPECT_EQ(rig.offer_from_master(annas_handset, fty_event_tarvelonics_handover{})->cause(),
              invalid_call_reference);
    const fake_call_ptr handset = rig.air().offer(rig.from_handset("20"));
    rig.master().signaling.take_call()->answer();
    std::ignore = handset->received();
    const fake_call_ptr other =
        rig.offer_from_master(annas_handset, fty_event_tarvelonics_handover{});
    EXPECT_EQ(handset->received(), "SIG_FACILITY(FTY_TARVELONICS_HANDOVER)");
    handset->send_facility(fty_event_tarvelonics_handover_result{});
    EXPECT_HAS(other->received(), "SIG_CONN(FTY_TARVELONICS_HANDOVER_RESULT)");
    handset->hang_up();
    other->send(sig_event_disc{});
    rig.time.pass(2000);
    rig.expect_nothing_left();
}

// ---- Random events

// Three handsets and their master act at random, while handsets and the registration come and go.
class radio_disorder : public chance {
public:
    using chance::chance;

    void step() {
        rig_.forwarder.capacity = one_in(10) ? below(4) : 100;
        const std::string ipei = pick({"000010000011", "000010000022", "000010000033"});
        dectlocalendpoint* const handset = rig_.users().find_handset(ipei);
        switch (below(12)) {
        case 0:
            if (handset)
                handset_calls(*handset);
            break;
        case 1:
        case 2:
            rig_.offer_from_master(one_in(9) ? "*" : ipei, anything_asked(), !one_in(6));
            break;
        case 3:
            rig_.time.pass(below(one_in(4) ? 2000 : 60));
            break;
        case 4:
            if (!handset)
                rig_.add_handset({.ipei = ipei, .e164 = "22"});
            else if (one_in(4))
                remove(ipei);
            break;
        case 5:
            if (one_in(6))
                rig_.master().go_down();
            rig_.master().come_up();
            break;
        default:
            if (const auto calls = open_calls(); !calls.empty())
                send_anything(*one_of(calls));
        }
    }
    void wind_up() {
        rig_.forwarder.capacity = 100;
        for (int round = 0; round < 20; ++round) { // one clearing may cause another call
            for (const fake_call_ptr& call : open_calls())
                call->hang_up();
            rig_.time.pass(3000);
        }
        rig_.expect_nothing_left();
    }

private:
    std::vector<fake_call_ptr> open_calls() {
        std::vector<fake_call_ptr> calls = rig_.air().open_calls();
        for (const fake_call_ptr& each : rig_.master().signaling.open_calls())
            calls.push_back(each);
        return calls;
    }
    event anything_asked() {
        if (one_in(4))
            return fty_event_tarvelonics_handover{};
        if (one_in(6))
            return fty_event_ct_setup{.id = static_cast<uint32_t>(below(5))};
        return {};
    }
    void handset_calls(const dectlocalendpoint& handset) {
        event asked = one_in(4) ? event(fty_event_tarvelonics_handover{}) : event();
        rig_.air().offer(
            {.cdpn = party_number(0x80, pick({"", "20", "*"})),
             .facilities = asked ? event_to_packet(event_list(std::move(asked))) : packet_list(),
             .reference = handset.reference,
             .media = {.channel = static_cast<int16_t>(one_in(6) ? 0 : -1)}});
    }
    void remove(const std::string& ipei) {
        rig_.master().send(users_message(
            users_handsets{.command = users_command::remove, .handsets = {{.ipei = ipei}}}));
    }
    void send_anything(fake_call& call) {
        call.slow = one_in(2);
        switch (below(10)) {
        case 0:
            return call.hang_up(pick<uint8_t>({16, 17, 26}));
        case 1:
            return call.send(sig_event_disc{.in_band_info = one_in(2)});
        case 2:
            return call.send(sig_event_call_proc{});
        case 3:
            return call.send(sig_event_alert{});
        case 4:
        case 5:
            return call.send(sig_event_conn{});
        case 6:
            return call.send_facility(
                fty_event_tarvelonics_handover_result{.error = static_cast<uint16_t>(one_in(4))});
        case 7:
            return call.send_facility(fty_event_ct_identify{});
        default:
            return call.send(sig_event_info{
                .keypad = octets(byte_view(std::string_view(pick({"\x15", "1", "2", "!", "#"}))))});
        }
    }

    dect_calls_rig rig_;
};

TEST(dect_call_dispatch, leaves_no_objects_after_random_events) {
    play_at_random<radio_disorder>(200, 80, {"dectradio_mastercall"});
}

} // namespace tarv_os
