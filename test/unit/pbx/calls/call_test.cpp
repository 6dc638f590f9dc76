// The course of one call: the caller's identity, the destination, and the end.
#include "common/pbx/legs/pbx_connector_intern.h"
#include "common/pbx/routing/transfer.h"
#include "common/pbx/users/user_registrations.h"
#include "common/voip/channel_event.h"
#include "test/unit/expect_has.h"
#include "test/unit/pbx/calls/office.h"

using namespace tarv_os;

TEST(pbx_call, reports_the_states_from_ringing_to_release) {
    state_log calling, called;
    office rig;
    rig.user("anna").calls().add_connector_info(calling);
    rig.user("bob").calls().add_connector_info(called);

    const fake_call_ptr out = rig.anna.dial("20"), in = rig.bob.call();
    in->send(sig_event_call_proc{});
    in->alert();
    EXPECT_EQ(rig.user("bob").calls().alerting(), 1u);
    EXPECT_EQ(rig.user("bob").calls().busy(), 0u);
    in->answer();
    EXPECT_EQ(out->received(), "SIG_ALERT SIG_CONN");
    EXPECT_EQ(out->last<sig_event_conn>().cn.digits(), "20");
    EXPECT_EQ(first_port_of(out->last<sig_event_conn>().media), 4000);
    EXPECT_FALSE(out->reconnected_with(*in));
    EXPECT_EQ(rig.user("bob").calls().alerting(), 0u);
    EXPECT_EQ(rig.user("bob").calls().busy(), 1u);

    out->press('5');
    EXPECT_EQ(in->digits(), "5");
    out->hang_up(cause_normal_unspecified);
    EXPECT_EQ(in->cause(), cause_normal_unspecified);
    EXPECT_TRUE(in->closed() && out->closed());
    EXPECT_EQ(calling.log, "x-setup:1 r-alert:4 r-conn:5 x-rel:7 deleted ended ");
    EXPECT_EQ(called.log,
              "r-setup:81 x-call-proc:83 x-alert:84 x-conn:85 r-rel:86 x-rel:87 deleted ended ");
}

TEST(pbx_call, media_sent_before_ringing_are_used_after_the_answer) {
    office rig;
    const pbx_phone second = rig.register_phone("bob");
    const auto ring_both = [&] {
        const conversation made = rig.ring(rig.anna, "20", second);
        const fake_call_ptr first = rig.bob.call();
        first->send(sig_event_call_proc{.media = app_media(channels_command::select, 5000)});
        first->alert();
        EXPECT_EQ(made.caller->received(), ""); // the caller still hears the ringing tone
        return std::tuple(made.caller, first, made.called);
    };
    {
        const auto [out, first, other] = ring_both();
        out->media().forget();
        first->send_from_channel(channel_event_msg{packet("of H.245")});
        EXPECT_EQ(out->media().received(), ""); // the caller doesn't know these media yet
        first->send(sig_event_conn{});
        EXPECT_EQ(first_port_of(out->last<sig_event_conn>().media), 5000);
        EXPECT_EQ(out->media().received(), "CHANNEL_MSG");
        out->hang_up();
    }
    {
        const auto [out, first, other] = ring_both();
        other->answer();
        EXPECT_EQ(first_port_of(out->last<sig_event_conn>().media), 4000);
        EXPECT_FALSE(out->reconnected_with(*other));
        out->hang_up();
    }
    {
        const auto [out, first, other] = ring_both();
        first->send(sig_event_channels{app_media(channels_command::select, 6000)});
        first->send(sig_event_conn{});
        EXPECT_EQ(out->received(), "SIG_CONN");
        EXPECT_EQ(first_port_of(out->last<sig_event_conn>().media), 6000); // the newest
        out->hang_up();
    }
    const auto [out, first, other] = ring_both();
    other->hang_up(cause_call_rejected); // until then, the ringing tone stays
    first->send(sig_event_progress{.in_band_info = true});
    EXPECT_EQ(first_port_of(out->last<sig_event_progress>().media), 5000);
}

TEST(pbx_call, a_phone_calls_as_its_user_and_a_gateway_may_name_others) {
    office rig;
    const pbx_phone line = rig.add_gateway();
    const auto presented = [&](const pbx_phone& from, const char* claimed) {
        sig_event_setup setup =
            pbx_phone::setup_to("20", facility_list(fty_event_name_identification{.name = "Boss"}));
        setup.cgpn = party_number::from_text(claimed);
        setup.display = octets(byte_view("Boss"));
        from.dial(setup);
        const fake_call_ptr in = rig.bob.call();
        EXPECT_EQ(in->setup().hops, setup.hops - 1);
        EXPECT_EQ(byte_view(in->setup().display).characters(),
                  *claimed == 'R' ? "" : in->last<fty_event_name_identification>().name.view());
        return lib_string("%s%s %s", in->setup().cgpn.is_restricted() ? "R" : "",
                          in->setup().cgpn.digits(),
                          in->last<fty_event_name_identification>().name);
    };
    EXPECT_EQ(presented(rig.anna, "99"), "10 anna");
    EXPECT_EQ(presented(rig.anna, "R99"), "R10 anna");
    EXPECT_EQ(presented(line, "5550100"), "5550100 Boss");

    EXPECT_FALSE((pbx_phone{&rig.phones(), 4711}.dial("20")));
    EXPECT_EQ(rig.phones().refusal.value(), cause_call_rejected);
}

TEST(pbx_call, a_withheld_number_stays_withheld_when_it_changes) {
    office rig;
    rig.connect(rig.anna, "20", rig.bob);
    const fake_call_ptr anna = rig.anna.dial("30", "R");
    rig.carol.call()->answer();
    rig.put_user("anna", "11");
    EXPECT_FALSE(rig.leg_of("bob").parties().remote.number.is_restricted());
    EXPECT_TRUE(rig.leg_of("carol").parties().remote.number.is_restricted());
}

// Tests which facilities reach Bob's phone, in the setup and during the call. A phone can only name
// itself as the party in them, while a trunk line may name others.
TEST(pbx_call, facilities_are_accepted_within_the_rights_of_the_sender) {
    const fty_party boss(party_number::from_text("1"), ucs2_text(u"boss"));
    const struct {
        event said;
        // Type and party that Bob receives if a phone or a trunk line sends the facility.
        const char *from_phone, *from_line;
    } cases[] = {
        {fty_event_tarvelonics_remote_control{}, "", ""},
        {fty_event_cisco_remotecc_request{.kind = remotecc_facility::initiate_call}, "", ""},
        {fty_event_cp_pick_exe{}, "", ""},
        {fty_event_monitor_group{"board"}, "", ""},
        {fty_event_ct_complete{.redirection = boss}, "", "FTY_CT_COMPLETE 1"},
        {fty_event_ct_setup{.transferring = boss.number}, "FTY_CT_SETUP 10", "FTY_CT_SETUP 1"},
        {fty_event_diverting_leg2{.diverting = boss, .original_called = boss},
         "FTY_DIVERTING_LEG2 10,", "FTY_DIVERTING_LEG2 1,1"},
        {fty_event_tarvelonics_message{.from = {boss.number, boss.name}},
         "FTY_TARVELONICS_MESSAGE 10", "FTY_TARVELONICS_MESSAGE 1"},
        {fty_event_name_identification{.name = "Boss"}, "FTY_NAME_IDENTIFICATION anna",
         "FTY_NAME_IDENTIFICATION Boss"},
    };
    const auto told = [](const packet_list& facilities, const event& said) {
        std::string all;
        for (const event& each : fty_packets_to_events(facilities)) {
            if (each.type() != said.type())
                continue;
            all += each.type()->name;
            if (const auto* complete = each.as<fty_event_ct_complete>())
                all += lib_string(" %s", complete->redirection.number.digits());
            else if (const auto* transfer = each.as<fty_event_ct_setup>())
                all += lib_string(" %s", transfer->transferring.digits());
            else if (const auto* message = each.as<fty_event_tarvelonics_message>())
                all += lib_string(" %s", message->from.number.digits());
            else if (const auto* name = each.as<fty_event_name_identification>())
                all += lib_string(" %s", name->name);
            else if (const auto* leg2 = each.as<fty_event_diverting_leg2>())
                all += lib_string(" %s,%s", leg2->diverting.number.digits(),
                                  leg2->original_called.number.digits());
        }
        return all;
    };
    office rig;
    const pbx_phone line = rig.add_gateway();
    for (const auto& [said, from_phone, from_line] : cases)
        for (const auto& [from, expected] : {std::pair(rig.anna, from_phone), {line, from_line}}) {
            std::vector<event> facilities;
            facilities.push_back(said.clone());
            const fake_call_ptr out = from.dial(pbx_phone::setup_to("20", std::move(facilities)));
            const fake_call_ptr in = rig.bob.call();
            EXPECT_EQ(told(in->setup().facilities, said), expected) << "in the setup";
            in->answer();
            std::ignore = in->received();
            out->send_facility(said.clone());
            const bool passes = str::contains(in->received(), "SIG_FACILITY");
            EXPECT_EQ(passes ? told(in->last<sig_event_facility>().facilities, said) : "", expected)
                << "in the conversation";
            out->hang_up();
        }
    for (const auto& [to, from] : {std::pair(rig.bob, ""), {rig.anna, "anna"}}) {
        rig.anna.request(*from ? "10" : "20", fty_event_tarvelonics_message{}, "R");
        EXPECT_EQ(to.call()->last<fty_event_tarvelonics_message>().from.name.utf8(), from);
    }
    const fake_call_ptr secret = rig.anna.dial("20", "R"), called = rig.bob.call();
    called->answer();
    secret->send_facility(fty_event_im_message{.sender = "anonymous"});
    EXPECT_STREQ(called->last<fty_event_im_message>().sender.c_str(), "");
    secret->hang_up();
    const conversation talk = rig.connect(rig.anna, "20", rig.bob);
    talk.called->send_facility(fty_event_name_identification{.name = "Boss", .restricted = true});
    EXPECT_STREQ(talk.caller->last<fty_event_name_identification>().name.c_str(), "");
}

// An intercom call orders the phone to answer, so it needs the right to pick up the called user's
// calls. Anna has that right for Bob, but not for Carol.
TEST(pbx_call, announcements_are_passed_on_and_orders_to_answer_need_pickup_rights) {
    office rig;
    rig.put_user("anna", "10", {"<grp name='sales' mode='active'/>"});
    rig.put_user("bob", "20", {"<grp name='sales'/>"});
    const auto told = [&](const pbx_phone& from, const char* number, const pbx_phone& at,
                          uint16_t control) {
        const fake_call_ptr out = from.dial(pbx_phone::setup_to(
            number, facility_list(fty_event_tarvelonics_remote_control{.control = control})));
        const std::vector<event> facilities = fty_packets_to_events(at.call()->setup().facilities);
        out->hang_up();
        const auto* order = find_facility<fty_event_tarvelonics_remote_control>(facilities);
        return order ? order->control : -1;
    };
    EXPECT_EQ(told(rig.anna, "20", rig.bob, remote_control::announce), remote_control::announce);
    EXPECT_EQ(told(rig.anna, "20", rig.bob, remote_control::connect), remote_control::announce);
    EXPECT_EQ(told(rig.anna, "20", rig.bob, remote_control::rec_on), -1);
    EXPECT_EQ(told(rig.anna, "30", rig.carol, remote_control::announce), remote_control::announce);
    EXPECT_EQ(told(rig.anna, "30", rig.carol, remote_control::connect), -1);
    EXPECT_EQ(told(rig.bob, "10", rig.anna, remote_control::connect), -1);
    EXPECT_EQ(told(rig.add_gateway(), "30", rig.carol, remote_control::announce), -1);
    rig.put_user("bob", "20", {"<grp name='sales'/>", "<cd type='cfu'><ep e164='30'/></cd>"});
    EXPECT_EQ(told(rig.anna, "20", rig.carol, remote_control::connect), -1);
}

TEST(pbx_call, an_answer_cannot_redirect_the_caller) {
    const fty_party costly{party_number::from_text("0190")};
    office rig;
    const fake_call_ptr out = rig.anna.dial("20");
    rig.bob.call()->send(sig_event_conn{
        .facilities = event_to_packet(facility_list(
            fty_event_ct_initiate{.rerouting = costly.number},
            fty_event_diversion_callreroute{.called = costly}, fty_event_hold_notify{}))});
    const std::vector<event> told = fty_packets_to_events(out->last<sig_event_conn>().facilities);
    EXPECT_TRUE(find_facility<fty_event_hold_notify>(told));
    EXPECT_FALSE(find_facility<fty_event_ct_initiate>(told));
    EXPECT_FALSE(find_facility<fty_event_diversion_callreroute>(told));
}

TEST(pbx_call, refusals_have_their_causes) {
    office rig("/reg-unknown");
    rig.define_filter();
    rig.add_gateway();
    rig.put_user("anna", "10", {"<user filter='local'/>"});
    rig.put_user("absent", "40");
    const std::pair<const char*, int> cases[] = {
        {"20", -1}, {"bob", -1}, {"0555", -1},  {"00555", 52}, {"30", 52}, {"carol", 52},
        {"99", 1},  {"200", 1},  {"nobody", 1}, {"2", 28},     {"", 28},   {"40", 20},
    };
    for (const auto& [target, cause] : cases)
        EXPECT_EQ(rig.anna.dial(target)->cause(), cause) << target;

    sig_event_setup tired = pbx_phone::setup_to("20");
    tired.hops = 0;
    EXPECT_EQ(rig.anna.dial(tired)->cause(), cause_routing_error);

    rig.put_entry(
        "_ADMIN_",
        {{"pbx",
          "<filter name='unknown'><dest e164='0' next='nok'/><dest e164='' next='ok'/></filter>"}});
    const pbx_phone stranger = rig.register_phone("stranger");
    EXPECT_EQ(stranger.dial("0555")->cause(), cause_outgoing_calls_barred);
    EXPECT_FALSE(stranger.dial("20")->is_over());
}

// Protocol stacks read a hop count of 0 as "no limit". If the PBX counted down to 0, a call could
// circle through PBXs forever.
TEST(pbx_call, the_last_hop_is_not_counted_down) {
    office rig;
    sig_event_setup tired = pbx_phone::setup_to("20");
    tired.hops = 1;
    rig.anna.dial(tired);
    EXPECT_EQ(rig.bob.call()->setup().hops, 1);
}

static fake_call_ptr dial_slowly(const pbx_phone& from, const char* first, std::string_view more) {
    sig_event_setup setup = pbx_phone::setup_to(first);
    setup.sending_complete = false;
    const fake_call_ptr out = from.dial(setup);
    for (const char& digit : more)
        out->send(sig_event_info{.cdpn = party_number::from_text({&digit, 1})});
    return out;
}

TEST(pbx_call, digits_are_collected_until_they_match_or_time_out) {
    office rig;
    const fake_call_ptr out = dial_slowly(rig.anna, "", "20");
    EXPECT_EQ(out->received(), "SIG_SETUP_ACK");
    EXPECT_TRUE(rig.bob.call()->setup().sending_complete);
    EXPECT_EQ(rig.leg_of("anna").parties().remote.number.digits(), "20");

    const fake_call_ptr decided = dial_slowly(rig.anna, "", "2");
    decided->send(sig_event_info{.sending_complete = true});
    EXPECT_EQ(decided->cause(), cause_invalid_number);

    const fake_call_ptr hesitant = dial_slowly(rig.anna, "", "2");
    rig.wait(3);
    EXPECT_FALSE(hesitant->is_over());
    rig.wait(1);
    EXPECT_EQ(hesitant->cause(), cause_invalid_number);
    EXPECT_FALSE(out->is_over());
}

TEST(pbx_call, digits_follow_to_a_gateway_within_the_filter) {
    office rig;
    rig.define_filter();
    const pbx_phone line = rig.add_gateway();
    rig.put_user("anna", "10", {"<user filter='local'/>"});

    const fake_call_ptr out = dial_slowly(rig.anna, "0", "55"), at_line = line.call();
    EXPECT_EQ(at_line->received(), "SIG_SETUP(FTY_NAME_IDENTIFICATION) SIG_INFO SIG_INFO");
    out->send(sig_event_info{.keypad = octets(byte_view("0"))});
    EXPECT_TRUE(at_line->last<sig_event_info>().keypad.empty());
    for (const char* gateway : {"0", "line"}) {
        EXPECT_EQ(dial_slowly(rig.anna, gateway, "05")->cause(), cause_outgoing_calls_barred);
        EXPECT_EQ(line.call()->received(), "SIG_SETUP(FTY_NAME_IDENTIFICATION) SIG_REL") << gateway;
    }

    // Digits that are dialled later don't reach a trunk if another user's diversion leads to it.
    rig.put_user("bob", "20", {"<user type='gw'/>", "<cd type='cfu'><ep e164='0'/></cd>"});
    dial_slowly(rig.anna, "20", "05");
    EXPECT_LACKS(line.call()->received(), "SIG_INFO");
}

// Many outside lines don't tell who has answered.
TEST(pbx_call, a_number_dialled_digit_by_digit_stays_with_its_party) {
    office rig;
    const pbx_phone line = rig.add_gateway();
    const fake_call_ptr out = dial_slowly(rig.anna, "", "040777");
    line.call()->answer();
    EXPECT_EQ(rig.leg_of("anna").parties().remote.number.digits(), "040777");
    out->transfer_to("30");
    EXPECT_EQ(rig.carol.call()->setup().cgpn.digits(), "040777");
}

TEST(pbx_call, only_one_registration_of_a_gateway_gets_the_call) {
    office rig;
    const pbx_phone line = rig.add_gateway(), second_line = rig.register_phone("line");
    rig.anna.dial("0777");
    EXPECT_TRUE(line.call());
    EXPECT_FALSE(second_line.call());
}

TEST(pbx_call, digits_for_a_line_are_no_part_of_the_number_of_a_colleague_who_answers) {
    office rig;
    rig.add_gateway();
    rig.put_user("line", "0", {"<user type='gw'/>", "<fork e164='30'/>"});
    const fake_call_ptr out = dial_slowly(rig.anna, "0", "40777");
    rig.carol.call()->answer();
    EXPECT_EQ(out->last<sig_event_conn>().cn.digits(), "30");
}

TEST(pbx_call, a_line_gets_no_name_that_could_be_a_barred_number) {
    office rig;
    rig.define_filter();
    const pbx_phone line = rig.add_gateway();
    rig.put_user("anna", "10", {"<user filter='local'/>"});
    for (const auto& [name, passes] : {std::pair("0555", false),
                                       {"+4900", false},
                                       {"sip:0555;user=phone@firm.example", false},
                                       {"0555:secret@firm.example", false},
                                       {"sip:eva@firm.example", true},
                                       {"eva@firm.example:5060", true}}) {
        sig_event_setup setup = pbx_phone::setup_to("0");
        setup.dest_email = ucs2_text::from_utf8(name);
        rig.anna.dial(std::move(setup));
        EXPECT_EQ(static_cast<bool>(line.call()->setup().dest_email), passes) << name;
    }
}

TEST(pbx_call, disconnect_is_passed_on_only_with_audio) {
    office rig;
    const conversation quiet = rig.connect(rig.anna, "20", rig.bob);
    quiet.called->send(sig_event_disc{.cause = cause_ie::of(cause_temporary_failure)});
    EXPECT_EQ(quiet.called->received(), "SIG_REL");
    EXPECT_EQ(quiet.caller->received(), "SIG_REL");
    EXPECT_EQ(quiet.caller->cause(), cause_temporary_failure);

    const conversation told = rig.ring(rig.anna, "20", rig.bob);
    told.called->send(sig_event_disc{.in_band_info = true});
    EXPECT_EQ(told.caller->received(), "SIG_DISC");
    EXPECT_FALSE(told.called->is_over());

    // The caller doesn't hear one phone's busy tone while another phone rings.
    const pbx_phone second_phone = rig.register_phone("bob");
    const conversation busy = rig.ring(rig.anna, "20", rig.bob);
    busy.called->send(sig_event_disc{.in_band_info = true});
    EXPECT_TRUE(busy.called->is_over());
    second_phone.call()->answer();
    EXPECT_EQ(busy.caller->received(), "SIG_CONN");
}

TEST(pbx_call, an_answer_that_crosses_the_release_connects_nothing) {
    office rig;
    const conversation late = rig.ring(rig.anna, "20", rig.bob);
    late.called->slow = true;
    late.caller->hang_up();
    late.called->answer();
    EXPECT_EQ(rig.user("bob").calls().busy(), 0u);
    EXPECT_EQ(late.called->received(), "SIG_REL");
}

TEST(pbx_call, deleting_a_user_ends_their_calls) {
    office rig;
    const conversation talking = rig.connect(rig.anna, "20", rig.bob);
    const conversation ringing = rig.ring(rig.carol, "20", rig.bob);
    const pbx_connector_api& outliving = rig.leg_of("bob");
    ringing.called->slow = true;
    rig.delete_entry("bob");
    EXPECT_EQ(outliving.user(), nullptr);
    ringing.called->finish_release();
    EXPECT_TRUE(talking.caller->closed() && ringing.caller->closed());
}

// Trunk objects use this interface to reroute calls.
TEST(pbx_call, intercept_reroutes_a_refused_call) {
    struct overflow final : pbx_connector_info {
        struct hook final : pbx_intercept {
            bool intercept_xmit(event& e) override {
                return !e.is<sig_event_rel>() || std::exchange(tried, true) ||
                       !redirect(*leg(), *leg()->user(), sig_party::from_text("30"));
            }
            bool tried = false;
        };
        void connector_added(pbx_connector_api& leg, const leg_start&) override {
            leg.intercepts().make<hook>();
        }
    } observer;
    office rig;
    rig.user("anna").calls().add_connector_info(observer);

    const fake_call_ptr misdialled = rig.anna.dial("99");
    const fake_call_ptr in = rig.carol.call();
    EXPECT_EQ(first_port_of(in->setup().media), 4000);
    in->answer();
    EXPECT_EQ(misdialled->received(), "SIG_CONN");

    const conversation declined = rig.ring(rig.anna, "20", rig.bob);
    declined.called->hang_up(cause_user_busy);
    rig.carol.call()->hang_up(cause_call_rejected);
    EXPECT_EQ(declined.caller->cause(), cause_call_rejected);
}

TEST(pbx_call, a_held_setup_follows_the_leg_when_a_digit_is_accepted) {
    struct holder final : pbx_connector_info {
        void connector_added(pbx_connector_api& leg, const leg_start& start) override {
            leg.setup().held = std::make_unique<sig_event_setup>(*start.setup);
        }
    } observer;
    office rig;
    rig.user("anna").calls().add_connector_info(observer);
    const fake_call_ptr out = dial_slowly(rig.anna, "20", "");
    EXPECT_EQ(out->received(), "SIG_SETUP_ACK");
    EXPECT_FALSE(rig.bob.call());

    rig.leg_of("anna").parties().remote = {.h323 = ucs2_text::from_utf8("carol")};
    out->send(sig_event_info{});
    EXPECT_TRUE(rig.carol.call());
}

TEST(pbx_call, an_api_call_has_no_peer_and_is_no_call_of_the_user) {
    office rig;
    pbx_connector_api* leg =
        rig.pbx().router().api_call(*rig.user("anna").registrations().first(), {});
    const fake_call_ptr in = rig.anna.call();
    in->answer();
    EXPECT_TRUE(leg->state().is(call_state::connected) && !leg->marks().is_ordinary);
    EXPECT_EQ(rig.user("anna").calls().busy(), 0u);
    in->send(sig_event_disc{.in_band_info = true});
    EXPECT_TRUE(in->closed());
}

TEST(pbx_call, an_internal_leg_without_a_user_ends_with_the_answer) {
    office rig;
    auto& leg = rig.pbx().legs().make<pbx_connector_intern>(rig.pbx());
    ASSERT_TRUE(rig.pbx().router().route(rig.user("anna"), leg, pbx_phone::setup_to("20")));
    const fake_call_ptr in = rig.bob.call();
    in->answer();
    EXPECT_TRUE(in->closed());
}
