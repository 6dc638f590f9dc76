// Group indications: the members of a group are notified of each other's calls.
#include "common/pbx/registrar/voip_interfaces.h"
#include "common/pbx/routing/pickup.h"
#include "common/pbx/routing/transfer.h"
#include "common/pbx/settings/dyn_instances.h"
#include "test/unit/pbx/calls/office.h"
#include "test/unit/protocol/sip/sip_peer.h"
#include "test/unit/rig/memory/memory_network.h"

using namespace tarv_os;

namespace {

constexpr const char* in_sales = "<grp name='sales' mode='active'/>";

// Anna is notified of Bob's calls. Carol shares another group with her.
struct pbx_indications : testing::Test, office {
    pbx_indications() {
        put_user("anna", "10",
                 {"<user gi='sales'/>", in_sales, "<grp name='other' mode='active'/>"});
        put_user("bob", "20", {in_sales});
        put_user("carol", "30", {"<grp name='other'/>"});
    }

    // Returns the notifications since the last call: "on 1 30>20, off, disc", with the call's type,
    // party and group member.
    std::string indications(fake_call& phone) {
        std::string all;
        const auto add = [&](const std::string& one) { all += (all.empty() ? "" : ", ") + one; };
        for (size_t& next = seen[&phone]; next < phone.events.size(); ++next) {
            event& e = phone.events[next];
            if (const packet_list* list = sig_facilities_of(e))
                for (const event& facility : fty_packets_to_events(*list)) {
                    if (const auto* on = facility.as<fty_event_cp_group_indication_on>())
                        add(lib_string("on %u %s>%s", on->call_type,
                                       on->parked_calling.number.digits(),
                                       on->parked_to_alerting.number.digits()));
                    if (facility.is<fty_event_cp_group_indication_off>())
                        add("off");
                }
            if (e.is<sig_event_disc>())
                add("disc");
        }
        return all;
    }

    std::map<const fake_call*, size_t> seen;
};

TEST_F(pbx_indications, follow_a_call_at_each_phone) {
    const pbx_phone second = register_phone("anna");
    const conversation call = ring(carol, "20", bob);
    const fake_call_ptr lamp = anna.call(), other_lamp = second.call();
    ASSERT_TRUE(lamp && other_lamp);
    const auto& first = lamp->last<fty_event_cp_group_indication_on>();
    EXPECT_EQ(first.call_id, leg_of("bob").ids().call);
    EXPECT_EQ(first.member.number.digits(), "10");
    EXPECT_EQ(std::tuple(first.inbound_call, first.sig_call_state, first.park_position),
              std::tuple(true, 0x81u, 0xffffffffu));
    EXPECT_EQ(indications(*lamp), "on 32 30>20");
    lamp->answer();
    EXPECT_EQ(indications(*lamp), "off, on 1 30>20");
    call.called->answer();
    EXPECT_EQ(indications(*lamp), "off, on 32 30>20");
    call.caller->hang_up();
    EXPECT_EQ(indications(*lamp), "off, disc");
    other_lamp->answer();
    EXPECT_EQ(indications(*other_lamp),
              "on 32 30>20, off, on 1 30>20, off, on 32 30>20, off, disc");
}

TEST_F(pbx_indications, continue_when_other_legs_of_the_call_end) {
    const pbx_phone second = register_phone("bob");
    const conversation call = ring(carol, "20", bob);
    const fake_call_ptr lamp = anna.call();
    lamp->answer();
    call.called->answer();
    EXPECT_TRUE(second.call()->is_over());
    EXPECT_TRUE(indications(*lamp).ends_with("off, on 32 30>20"));
    call.called->send_facility(fty_event_cp_park{});
    EXPECT_TRUE(indications(*lamp).ends_with("off, on 0 20>20"));
    call.caller->hang_up();
    EXPECT_EQ(indications(*lamp), "off, disc");
}

TEST_F(pbx_indications, name_the_new_party_after_a_transfer) {
    const pbx_phone dora = add_phone("dora", "40");
    connect(dora, "30", carol);
    pbx_connector_api& with_dora = leg_of("carol");
    const fake_call_ptr at_bob = ring(carol, "20", bob).called, lamp = anna.call();
    lamp->answer();
    EXPECT_TRUE(indications(*lamp).ends_with("on 1 30>20"));
    // Carol transfers Dora to Bob, whose phone still rings.
    EXPECT_TRUE(transfer(with_dora, leg_of("carol")));
    serial_queue_run();
    EXPECT_EQ(indications(*lamp), "on 1 40>20");
    at_bob->answer();
    EXPECT_EQ(indications(*lamp), "off, on 32 40>20");
    // Dora transfers Bob to Carol.
    EXPECT_TRUE(redirect(leg_of("bob"), user("dora"), sig_party::from_text("30")));
    serial_queue_run();
    carol.call()->answer();
    EXPECT_EQ(indications(*lamp), "on 32 30>20");
}

TEST_F(pbx_indications, name_the_party_that_answers_a_forwarded_call) {
    for (const auto& [target, phone] :
         {std::pair("40", add_phone("dora", "40")), {"0777", add_gateway()}}) {
        put_user("carol", "30", {lib_string("<cd type='cfu'><ep e164='%s'/></cd>", target)});
        const fake_call_ptr out = bob.dial("30"), lamp = anna.call();
        lamp->answer();
        EXPECT_EQ(indications(*lamp), "on 32 30>20");
        phone.call()->send(sig_event_conn{.cn = party_number::from_text(target)});
        EXPECT_EQ(indications(*lamp), lib_string("on 32 %s>20", target));
        out->hang_up();
        seen.clear(); // the next lamp may have the same address
    }
}

TEST_F(pbx_indications, that_arrive_while_a_call_closes_open_a_new_one) {
    const conversation call = connect(carol, "20", bob);
    const fake_call_ptr lamp = anna.call();
    lamp->answer();
    lamp->slow = true;
    call.caller->hang_up();
    ring(carol, "20", bob);
    EXPECT_FALSE(anna.call());
    lamp->finish_release();
    const fake_call_ptr next = anna.call();
    ASSERT_TRUE(next);
    next->answer();
    EXPECT_EQ(indications(*next), "on 32 30>20, off, on 1 30>20");
}

TEST_F(pbx_indications, that_are_old_are_dropped_while_a_phone_does_not_answer) {
    fake_call_ptr lamp;
    for (int call = 0; call < 300; ++call) {
        connect(carol, "20", bob).caller->hang_up();
        if (!lamp)
            lamp = anna.call();
    }
    EXPECT_TRUE(lamp->is_over());
    const conversation last = ring(carol, "20", bob);
    const fake_call_ptr next = anna.call();
    ASSERT_TRUE(next);
    next->answer();
    const std::string all = indications(*next);
    EXPECT_LT(all.size(), 10000u);
    EXPECT_TRUE(all.ends_with("off, on 1 30>20"));
    last.caller->hang_up();
}

TEST_F(pbx_indications, omit_the_users_own_calls_unless_parked) {
    connect(anna, "30", carol);
    EXPECT_FALSE(anna.call());
    ASSERT_TRUE(park(leg_of("carol"), user("anna")));
    serial_queue_run();
    const fake_call_ptr lamp = anna.call();
    ASSERT_TRUE(lamp);
    EXPECT_EQ(lamp->last<fty_event_cp_group_indication_on>().call_type, 0u);
}

TEST_F(pbx_indications, name_the_diverting_user_but_no_restricted_caller) {
    put_user("dora", "40", {"<cd type='cfu'><ep e164='20'/></cd>"});
    carol.dial("40", "R30");
    const fake_call_ptr lamp = anna.call();
    const auto& on = lamp->last<fty_event_cp_group_indication_on>();
    EXPECT_TRUE(on.parked_calling.empty());
    EXPECT_EQ(on.parked_to_alerting_ext.number.digits(), "40");
}

TEST_F(pbx_indications, show_the_outside_party_of_a_trunk_line) {
    const pbx_phone line = add_phone("line", "0", {"<pseudo type='trunk'/>", in_sales}),
                    dora = add_phone("dora", "40");
    const conversation call = connect(line, "30", carol);
    const fake_call_ptr lamp = anna.call();
    lamp->answer();
    EXPECT_EQ(lamp->last<fty_event_cp_group_indication_on>().park_position,
              static_cast<uint32_t>(leg_of("line").marks().line_index));
    EXPECT_EQ(indications(*lamp), "on 32 0>0, on 1 0>0, on 32 0>0");
    call.called->transfer_to("40"); // the lamp shows only the caller, who stays
    dora.call()->answer();
    EXPECT_EQ(indications(*lamp), "");
    call.caller->send_facility(
        fty_event_ct_complete{.redirection = {party_number::from_text("0777")}});
    EXPECT_EQ(indications(*lamp), "on 32 00777>0");

    call.caller->hang_up();
    line.dial("30", "R0711999");
    EXPECT_EQ(indications(*anna.call()), "on 32 >0");
}

TEST_F(pbx_indications, show_each_number_that_a_mobile_dials_once) {
    const pbx_phone gateway = add_gateway();
    put_user("mobile", "8", {"<pseudo type='mobility'/>"});
    put_user("bob", "20", {in_sales, "<fork e164='0711' mobility='mobile'/>"});
    const fake_call_ptr held = carol.dial("20"), mobile = gateway.call(), lamp = anna.call();
    mobile->answer();
    lamp->answer();
    mobile->press('*'), mobile->press('*');
    play_tones();
    indications(*lamp);
    mobile->press('3');
    EXPECT_EQ(indications(*lamp), "on 32 3>20");
    held->hang_up();
    mobile->hang_up();
}

TEST_F(pbx_indications, reach_a_phone_that_registers_late_and_end_with_the_setting) {
    const conversation call = ring(carol, "20", bob);
    const fake_call_ptr lamp = register_phone("anna").call();
    ASSERT_TRUE(lamp);
    lamp->answer();
    EXPECT_EQ(indications(*lamp), "on 1 30>20");
    EXPECT_EQ(phones().take_call(stack().admit("anna", {.port = 9, .flags = 1})), nullptr);
    put_user("anna", "10", {in_sales});
    call.called->answer();
    EXPECT_EQ(indications(*lamp), "off, disc");
}

TEST_F(pbx_indications, show_a_boolean_and_repeat_it) {
    put_user("night", "7", {"<pseudo type='bool'/>", in_sales});
    run_for(1);
    const fake_call_ptr lamp = anna.call();
    lamp->answer();
    wait(10);
    EXPECT_EQ(indications(*lamp), "on 33 >7, on 33 >7");
    carol.dial("711");
    run_for(1);
    EXPECT_EQ(indications(*lamp), "off, disc");
    EXPECT_EQ(indications(*anna.call()), "on 36 >7");
    delete_entry("night");
}

TEST(pbx_voip_binding, lets_a_sip_phone_follow_a_boolean) {
    pbx_surroundings surroundings;
    memory_network net;
    const ip_addr at_pbx = ip_addr::v4(192, 0, 2, 1);
    net.add_host("BOX", at_pbx);
    memory_peer phone{net.add_host("PHONE", ip_addr::v4(192, 0, 2, 10))};
    const auto sip = start_module<module_entity>("sip", "SIP0", "0 BOX");
    started_pbx box("PBX0", "/mode master /gk-id pbx.example");
    const auto bind = [&](const char* name, const char* stack) {
        const char* const words[] = {"pbx_voip", name, stack};
        EXPECT_TRUE(box.pbx().module().cmd(words));
        run_for(2 * ticks_per_second);
        return box.pbx().interfaces().all().size();
    };
    EXPECT_EQ(bind("FIRST", "NOBODY"), 1u);
    EXPECT_EQ(bind("FIRST", "SIP0"), 1u);
    EXPECT_EQ(bind("SECOND", "SIP0"), 2u);
    EXPECT_EQ(box.pbx().instances().dyn_extra_cmds("PBX0-1").back(),
              "cmd PBX0-1 pbx_voip SECOND SIP0");

    box.put_user("anna", "10");
    box.put_user("night", "7", {"<pseudo type='bool'/>", "<allow name='anna' dialog='true'/>"});
    phone.bind_datagrams(5060);
    const auto request = [&](const char* method, const char* to, const char* more) {
        phone.send_to({at_pbx, 5060},
                      lib_string("%s sip:%s@pbx.example SIP/2.0\r\n"
                                 "Via: SIP/2.0/UDP 192.0.2.10;branch=z9hG4bK%s\r\n"
                                 "From: <sip:anna@pbx.example>;tag=1\r\n"
                                 "To: <sip:%s@pbx.example>\r\nCall-ID: %s\r\nCSeq: 1 %s\r\n"
                                 "Contact: <sip:anna@192.0.2.10>\r\n%sContent-Length: 0\r\n\r\n",
                                 method, to, method, to, method, method, more));
    };
    const auto last_notified = [&] {
        std::string body;
        for (int turn = 0; turn < 5; ++turn, run_for(1))
            for (const auto& datagram : phone.take_datagrams())
                if (const sip_sent sent{datagram.data.str()}; sent.data.starts_with("NOTIFY")) {
                    body = sent.body();
                    phone.send_to({at_pbx, 5060}, sip_peer{}.response(sent, 200));
                }
        return body;
    };
    request("REGISTER", "anna", "");
    request("SUBSCRIBE", "7", "Event: dialog\r\nExpires: 600\r\n");
    EXPECT_PRED2(str::contains, last_notified(), "h450-call-type=\"33\"");
    box.add_phone("bob", "20").dial("711");
    EXPECT_PRED2(str::contains, last_notified(), "h450-call-type=\"36\"");
}

} // namespace
