// Users in different nodes of the number plan. Each phone shows the numbers that its user dials.
#include "common/pbx/routing/pbx_mobility_api.h"
#include "common/pbx/routing/pickup.h"
#include "test/unit/pbx/calls/office.h"

using namespace tarv_os;

namespace {

// Emil and Eva are in a node below that of the others, with 7 as its number. From there, 0 leads
// up, so a further 0 leads outside.
struct two_nodes : office {
    two_nodes() {
        put_user("line", "0", {"<pseudo type='trunk' subscriber='555'/>"});
        line = register_phone("line");
        put_user("north", "7", {"<pseudo type='loc' esc='0'/>"});
        emil = add_member("emil", "4");
        eva = add_member("eva", "5");
    }
    pbx_phone add_member(const char* name, const char* number) {
        put_entry(name, {{"h323", name}, {"e164", number}, {"node", "north"}, {"pbx", in_sales}});
        return register_phone(name);
    }
    static constexpr const char* in_sales = "<grp name='sales' mode='active'/>";
    pbx_phone line, emil, eva;
};

} // namespace

TEST(pbx_nodes, a_number_from_outside_leads_back_from_another_node) {
    two_nodes rig;
    const fake_call_ptr from_line = rig.line.dial("74", "0711999"), at_emil = rig.emil.call();
    at_emil->answer();
    from_line->send_facility(
        fty_event_ct_complete{.redirection = {party_number::from_text("0711888")}});
    const party_number first = at_emil->setup().cgpn,
                       next = at_emil->last<fty_event_ct_complete>().redirection.number;
    at_emil->hang_up();
    for (const auto& [seen, called] : {std::pair(first, "0711999"), {next, "0711888"}}) {
        const fake_call_ptr back = rig.emil.dial(seen.digits()), at_line = rig.line.call();
        EXPECT_EQ(at_line->setup().cdpn.digits(), called) << seen.digits();
        back->hang_up();
    }

    rig.put_user("line", "0",
                 {"<pseudo type='trunk' int-loopback='true'><loopback e164='74'/></pseudo>"});
    rig.line.dial("0123", "0711999");
    EXPECT_EQ(rig.emil.call()->setup().cgpn.digits(), first.digits());
}

TEST(pbx_nodes, a_caller_learns_how_to_dial_the_party_to_whom_the_network_diverts) {
    two_nodes rig;
    const fake_call_ptr emil = rig.emil.dial("000777"), at_line = rig.line.call();
    for (const auto& [told, shown] : {std::pair("0711888", "000711888"), {"R0711888", ""}}) {
        const fty_party party(party_number::from_text(told));
        at_line->send_facility(fty_event_diverting_leg1{.nominated = party, .redirecting = party});
        at_line->send_facility(fty_event_diverting_leg3{.redirection = party});
        EXPECT_EQ(emil->last<fty_event_diverting_leg1>().nominated.number.digits(), shown);
        EXPECT_EQ(emil->last<fty_event_diverting_leg1>().redirecting.number.digits(), shown);
        EXPECT_EQ(emil->last<fty_event_diverting_leg3>().redirection.number.digits(), shown);
    }
    const fty_event_diverting_leg3 last{.redirection = {party_number::from_text("0711777")}};
    at_line->send(sig_event_alert{.facilities = event_to_packet(facility_list(last))});
    EXPECT_EQ(emil->last<fty_event_diverting_leg3>().redirection.number.digits(), "000711777");
}

TEST(pbx_nodes, a_filter_may_allow_numbers_as_all_nodes_dial_them) {
    two_nodes rig;
    rig.put_entry("_ADMIN_", {{"pbx", "<filter name='few'><dest e164='75' next='ok'/>"
                                      "<dest e164='0112' next='ok'/><dest e164='6112' next='ok'/>"
                                      "<dest next='nok'/></filter>"}});
    rig.put_user("mobiles", "8", {"<pseudo type='mobility'/>"});
    rig.put_entry("emil", {{"pbx", "<user filter='few'/>"},
                           {"pbx", "<fork e164='00171' mobility='mobiles' hw='cell'/>"}});
    EXPECT_FALSE(rig.emil.dial("75")->is_over());
    EXPECT_FALSE(rig.emil.dial("0112")->is_over());
    EXPECT_TRUE(rig.line.call());

    // The lines are at this PBX and at another one.
    const pbx_phone west = rig.add_phone("west", "9", {"<pseudo type='loc'/>"});
    rig.put_entry(
        "far",
        {{"h323", "far"}, {"e164", "6"}, {"loc", "west"}, {"pbx", "<pseudo type='trunk'/>"}});
    for (const auto& [access_code, at] : {std::pair('0', &std::as_const(rig.line)), {'6', &west}}) {
        const fake_call_ptr mobile = rig.line.dial("8", "0171");
        mobile->press(access_code);
        run_for(75);
        const fake_call_ptr outside = at->call();
        for (const char* key = "112"; *key; ++key) {
            mobile->press(*key);
            EXPECT_EQ(outside->last<sig_event_info>().cdpn.digits(), std::string(1, *key));
        }
        mobile->hang_up();
    }
}

// SIP phones show the party in FTY_CT_COMPLETE, not the calling number.
TEST(pbx_nodes, an_applications_call_from_another_pbx_has_one_number_in_both_places) {
    two_nodes rig;
    const pbx_phone south = rig.add_phone("south", "8", {"<pseudo type='loc'/>"});
    sig_event_setup setup = pbx_phone::setup_to(
        "74", facility_list(fty_event_ct_complete{.redirection = {party_number::from_text("20")}}));
    setup.cgpn = party_number::from_text("20");
    const fake_call_ptr out = south.dial(std::move(setup)), at_emil = rig.emil.call();
    EXPECT_EQ(at_emil->setup().cgpn.digits(), "020");
    EXPECT_EQ(at_emil->last<fty_event_ct_complete>().redirection.number.digits(), "020");
}

TEST(pbx_nodes, a_mailbox_and_its_user_have_the_numbers_that_the_receiver_dials) {
    two_nodes rig;
    const sig_party emil{party_number::from_text("4")},
        seen_from_root{party_number::from_text("74")}, mailbox{party_number::from_text("20")},
        seen_from_north{party_number::from_text("020")};
    const fake_call_ptr asks =
        rig.emil.request("020", fty_event_mwi_interrogate{emil, seen_from_north});
    const auto& question = rig.bob.call()->last<fty_event_mwi_interrogate>();
    EXPECT_TRUE(question.served_user == seen_from_root && question.message_centre == mailbox);
    const fake_call_ptr tells =
        rig.bob.request("74", fty_event_mwi_activate{seen_from_root, mailbox});
    const auto& waiting = rig.emil.call()->last<fty_event_mwi_activate>();
    EXPECT_TRUE(waiting.served_user == emil && waiting.message_centre == seen_from_north);
}

TEST(pbx_nodes, each_named_party_has_the_number_that_the_phone_dials) {
    two_nodes rig;
    rig.put_user("bob", "20", {two_nodes::in_sales});
    const conversation talk = rig.connect(rig.anna, "74", rig.emil);
    talk.called->transfer_to("020");
    const fake_call_ptr at_bob = rig.bob.call();
    EXPECT_EQ(at_bob->last<fty_event_ct_setup>().transferring.digits(), "74");
    EXPECT_EQ(at_bob->last<fty_event_diverting_leg2>().diverting.number.digits(), "74");

    at_bob->alert();
    ASSERT_TRUE(pick_up(rig.user("eva"), {.at = {party_number::from_text("020")}}));
    serial_queue_run();
    const fake_call_ptr at_eva = rig.eva.call();
    const auto& pickup = at_eva->last<fty_event_cp_pick_exe>();
    EXPECT_EQ(pickup.party_to_retrieve.number.digits(), "020");
    EXPECT_EQ(pickup.picking_up.number.digits(), "5");
    at_eva->answer();
    at_eva->send_facility(fty_event_cp_park{.parked_to = {party_number::from_text("020")}});
    EXPECT_EQ(at_eva->last<fty_event_cp_park_result>().parked_to.number.digits(), "020");
}

TEST(pbx_nodes, a_transferred_outside_party_has_the_same_number_in_all_places) {
    two_nodes rig;
    rig.line.dial("74", "0711999");
    const fake_call_ptr at_emil = rig.emil.call();
    at_emil->answer();
    at_emil->transfer_to("5");
    const fake_call_ptr at_eva = rig.eva.call();
    EXPECT_EQ(at_eva->setup().cgpn.digits(), "000711999");
    EXPECT_EQ(at_eva->last<fty_event_diverting_leg2>().original_called.number.digits(),
              "000711999");
}

TEST(pbx_nodes, a_diversion_has_numbers_that_its_user_dials) {
    two_nodes rig;
    const auto divert = [&](const char* callers, const char* target) {
        const std::string rule =
            lib_string("<cd type='cfu'><ep e164='%s'/>%s</cd>", target, callers);
        rig.put_entry("emil",
                      {{"h323", "emil"}, {"e164", "4"}, {"node", "north"}, {"pbx", rule.c_str()}});
    };
    divert("<src type='do'><ep e164='010'/></src>", "5");
    rig.anna.dial("74");
    EXPECT_TRUE(rig.eva.call() && !rig.emil.call());
    rig.bob.dial("74");
    EXPECT_TRUE(rig.emil.call() && !rig.eva.call());

    rig.put_user("line", "0", {"<pseudo type='trunk' reroute='true'/>"});
    divert("", "00123");
    const fake_call_ptr in = rig.line.dial("74");
    EXPECT_EQ(in->last<fty_event_diversion_callreroute>().called.number.digits(), "123");
}

TEST(pbx_nodes, lamps_show_numbers_that_their_phone_dials) {
    two_nodes rig;
    rig.put_user("bob", "20", {"<user gi='sales'/>", two_nodes::in_sales});
    for (const auto& [dialled, shown] : {std::pair("010", "10"), {"5", "75"}, {"00123", "0123"}}) {
        const fake_call_ptr call = rig.emil.dial(dialled), lamp = rig.bob.call();
        const auto& on = lamp->last<fty_event_cp_group_indication_on>();
        EXPECT_EQ(on.parked_calling.number.digits(), shown);
        EXPECT_EQ(on.parked_to_alerting.number.digits(), "74");
        call->hang_up();
        lamp->hang_up();
        while (const fake_call_ptr next = rig.bob.call())
            next->hang_up();
    }
}

TEST(pbx_nodes, an_outside_line_sees_a_new_party_like_the_first) {
    two_nodes rig;
    const conversation talk = rig.connect(rig.line, "74", rig.emil);
    EXPECT_EQ(talk.caller->last<sig_event_conn>().cn.digits(), "55574");
    talk.called->transfer_to("5");
    rig.eva.call()->answer();
    EXPECT_EQ(talk.caller->last<fty_event_ct_complete>().redirection.number.digits(), "55575");
    // Another outside party has its public number.
    rig.leg_of("line").xmit_fty(
        fty_event_ct_complete{.redirection = {party_number::from_text("0711888")}});
    serial_queue_run();
    EXPECT_EQ(talk.caller->last<fty_event_ct_complete>().redirection.number.digits(), "711888");
}

// An imported table puts users into the root, but a node that a form has created may be outside it.
TEST(pbx_nodes, a_user_of_the_root_can_call_back_a_node_outside_it) {
    two_nodes rig;
    rig.put_entry("anna", {{"node", "root"}});
    rig.emil.dial("10");
    const party_number seen = rig.anna.call()->setup().cgpn;
    rig.anna.dial(seen.digits());
    EXPECT_TRUE(rig.emil.call()) << seen.digits();
}

// People outside call back through the trunk.
TEST(pbx_nodes, a_number_seen_outside_leads_back) {
    two_nodes rig;
    rig.emil.dial("00123");
    EXPECT_EQ(rig.line.call()->setup().cgpn.digits(), "55574");

    // Eva has forwarded her calls outside. When Emil calls her, the trunk shows her number.
    rig.put_user("line", "0", {"<pseudo type='trunk' subscriber='555' diverting='1'/>"});
    rig.put_entry("eva", {{"pbx", "<cd type='cfu'><ep e164='00123'/></cd>"}});
    rig.emil.dial("5");
    EXPECT_EQ(rig.line.call()->setup().cgpn.digits(), "55575");
}

TEST(pbx_nodes, a_mobile_sees_callers_and_is_seen_like_a_phone_of_its_user) {
    two_nodes rig;
    rig.put_user("mobiles", "8", {"<pseudo type='mobility'/>"});
    rig.put_entry("eva", {{"pbx", "<fork e164='00171' mobility='mobiles' hw='cell'/>"}});
    rig.emil.dial("5");
    const fake_call_ptr mobile = rig.line.call();
    EXPECT_EQ(mobile->setup().cgpn.digits(), "55574");
    mobile->answer();
    for (const char key : std::string_view("**010"))
        mobile->press(key);
    rig.wait(2);
    EXPECT_EQ(rig.anna.call()->setup().cgpn.digits(), "75");
    mobile->hang_up();

    // An application makes the mobile call Anna. Until then, the mobile shows its own user.
    ASSERT_TRUE(device_call(rig.user("eva"), "cell", pbx_phone::setup_to("010")));
    serial_queue_run();
    EXPECT_EQ(rig.line.call()->setup().cgpn.digits(), "55575");
}
