#include "common/pbx/legs/facility_list.h"
#include "common/pbx/legs/leg_table.h"
#include "common/pbx/pbx_pseudo.h"
#include "common/pbx/users/pbx_user.h"
#include "common/pbx/users/user_calls.h"
#include "common/pbx/users/user_presence.h"
#include "common/voip/fty_event.h"
#include "common/voip/ras_event.h"
#include "test/unit/expect_has.h"
#include "test/unit/pbx/client/client_exchange.h"

namespace tarv_os {

class client_calls : public testing::Test, public client_rig {
protected:
    const pbx_phone anna = add_account("anna", "10"), bob = add_account("bob", "20"),
                    carol = add_account("carol", "30");
    pbx_client_app of_anna{*this, "anna"}, of_bob{*this, "bob"}, of_carol{*this, "carol"};

    void SetUp() override { forget_updates(); }
    void forget_updates() { of_anna.updates(), of_bob.updates(), of_carol.updates(); }
    void connect(const pbx_phone& from, const char* number, const pbx_phone& at) {
        from.dial(number);
        at.call()->answer();
        forget_updates();
    }
};

static sig_event_alert at_lunch() {
    return {.facilities = event_to_packet(facility_list(
                fty_event_presence_notify{.activity = presence::lunch, .note = "<soon>"}))};
}

// The PBX asks Anna's phone to place the call, and the phone accepts.
TEST_F(client_calls, one_client_places_a_call_and_another_answers_it) {
    EXPECT_EQ(of_anna.ask("call-initiate", {{"hw", "anna"}, {"number", "20"}, {"name", ""}}), "ok");
    const fake_call_ptr order = anna.call();
    ASSERT_TRUE(order);
    order->answer();
    EXPECT_EQ(order->received(),
              "SIG_SETUP(FTY_TARVELONICS_REMOTE_CONTROL) SIG_FACILITY(FTY_CT_INITIATE)");
    EXPECT_EQ(order->last<fty_event_ct_initiate>().rerouting.digits(), "20");
    const fake_call_ptr out = anna.dial("20"), in = bob.call();
    ASSERT_TRUE(in);
    order->send_facility(fty_event_ct_initiate_result{});
    EXPECT_TRUE(order->is_over());

    in->send(at_lunch());
    const std::string conference = lib_string("%.16H", *in->setup().conf_id);
    const auto talks_to_bob = [](const char* state, const char* more = "") {
        return lib_string("<update-call id='0' state='%s' number='20' name='bob' activity='lunch' "
                          "note='&lt;soon&gt;'%s/>",
                          state, more);
    };
    EXPECT_EQ(of_anna.updates(), "<add-call id='0' hw='anna' direction='outgoing' conf='" +
                                     conference +
                                     "'/><update-call id='0' state='calling' number='20'/>" +
                                     talks_to_bob("alerting"));
    EXPECT_EQ(of_bob.updates(),
              "<add-call id='0' hw='bob' direction='incoming' conf='" + conference +
                  "'/><update-call id='0' state='calling' number='10' name='anna'/>"
                  "<update-call id='0' state='alerting' number='10' name='anna'/>");
    EXPECT_EQ(of_bob.ask("call-connect", {{"id", "0"}}), "ok");
    EXPECT_EQ(in->last<fty_event_tarvelonics_remote_control>().control, 0);
    in->answer();
    EXPECT_EQ(of_bob.ask("call-hold", {{"id", "0"}}), "ok");
    EXPECT_EQ(of_bob.ask("call-retrieve", {{"id", "0"}}), "ok");
    EXPECT_EQ(of_bob.ask("call-clear", {{"id", "0"}}), "ok");
    EXPECT_EQ(of_anna.updates(),
              talks_to_bob("connected") + talks_to_bob("disconnecting", " cause='26'") +
                  talks_to_bob("disconnected", " cause='26'") + "<remove-call id='0'/>");
    EXPECT_EQ(of_bob.updates(),
              "<update-call id='0' state='connected' number='10' name='anna'/>"
              "<update-call id='0' state='connected' number='10' name='anna' hold='true'/>"
              "<update-call id='0' state='connected' number='10' name='anna'/>"
              "<update-call id='0' state='disconnecting' number='10' name='anna' cause='26'/>"
              "<update-call id='0' state='disconnected' number='10' name='anna' cause='26'/>"
              "<remove-call id='0'/>");
    EXPECT_EQ(pbx().legs().count(), 0u);
}

// The client's list of calls has the numbers as the PBX has sent them.
TEST_F(client_calls, return_an_international_call) {
    const pbx_phone line = add_phone("line", "0", {"<pseudo type='trunk'/>"});
    line.dial("10", "+4989777");
    const std::string number = "I04989777";
    EXPECT_HAS(of_anna.updates(), "number='" + number + "'");
    of_anna.ask("call-initiate", {{"hw", "anna"}, {"number", number}, {"name", ""}});
    anna.call();
    const fake_call_ptr order = anna.call();
    order->answer();
    EXPECT_EQ(order->last<fty_event_ct_initiate>().rerouting, party_number::from_text(number));

    // Bob's settings describe the line 0. He also has calls over the line 9.
    add_account("bob", "20", {},
                {"<phone><loc cc='49' ac='30' ntp='0' itp='00' col='0' pbx='+4930555'/></phone>"});
    pbx_client_app client(*this, "bob");
    for (const auto& [shown, dialled] : {std::pair{"I04989777", "0089777"},
                                         {"I02250707", "0002250707"},
                                         {"N03055510", "10"},
                                         {"I94989777", "I94989777"},
                                         {"N089777", "0089777"},
                                         {"N00102030", "000102030"}}) {
        client.ask("call-initiate", {{"hw", "bob"}, {"number", shown}, {"name", ""}});
        const fake_call_ptr to_bob = bob.call();
        to_bob->answer();
        EXPECT_EQ(to_bob->last<fty_event_ct_initiate>().rerouting,
                  party_number::from_text(dialled));
    }
}

TEST_F(client_calls, are_placed_by_a_mobile) {
    put_user("mob", "8", {"<pseudo type='mobility'/>"});
    const pbx_phone line = add_phone("line", "0", {"<user type='gw'/>"});
    add_account("anna", "10", "", {"<fork e164='0171' mobility='mob' hw='cell'/>"});
    forget_updates();
    EXPECT_EQ(of_anna.ask("call-initiate", {{"hw", "cell"}, {"number", "20"}, {"name", ""}}), "ok");
    const fake_call_ptr mobile = line.call();
    ASSERT_TRUE(mobile);
    EXPECT_FALSE(bob.call());
    mobile->answer();
    const fake_call_ptr called = bob.call();
    ASSERT_TRUE(called);
    EXPECT_TRUE(of_anna.updates().starts_with("<add-call id='0' hw='cell' direction='outgoing'"));
    called->answer();
    forget_updates();
    EXPECT_EQ(of_anna.ask("call-park", {{"id", "0"}}), "ok");
    EXPECT_EQ(of_anna.updates(), "<update-call id='0' state='parked' number='20' name='bob'/>");
}

TEST_F(client_calls, are_transferred) {
    anna.dial("20");
    const fake_call_ptr at_bob = bob.call();
    at_bob->send(at_lunch());
    at_bob->answer();
    EXPECT_HAS(of_anna.updates(), "state='connected' number='20' name='bob' activity");
    forget_updates();
    EXPECT_EQ(of_bob.ask("call-transfer", {{"id", "0"}, {"number", "30"}, {"name", ""}}), "ok");
    const fake_call_ptr in = carol.call();
    const std::string conference =
        lib_string("%.16H", user("carol").calls().legs().front()->ids().conference);
    EXPECT_EQ(of_carol.updates(),
              "<add-call id='0' hw='carol' direction='incoming' conf='" + conference +
                  "'><ct name='bob' number='20'/><cf-original name='anna' number='10'/>"
                  "<cf-diverting name='bob' number='20'/></add-call>"
                  "<update-call id='0' state='calling' number='10' name='anna'/>");
    in->answer();
    EXPECT_EQ(of_anna.updates(),
              "<update-call id='0' state='connected' number='30' name='carol'/>");
    EXPECT_EQ(of_bob.updates(),
              "<update-call id='0' state='disconnecting' number='10' name='anna'/>"
              "<update-call id='0' state='disconnected' number='10' name='anna'/>"
              "<remove-call id='0'/>");

    connect(bob, "10", anna);
    EXPECT_EQ(of_anna.ask("call-transfer", {{"id1", "1"}, {"id2", "1"}}), "ok");
    EXPECT_EQ(of_anna.updates(), "");
    EXPECT_EQ(of_anna.ask("call-transfer", {{"id1", "0"}, {"id2", "1"}}), "ok");
    EXPECT_TRUE(of_anna.updates().ends_with("<remove-call id='1'/>"));
    EXPECT_EQ(of_carol.updates(), "<update-call id='0' state='connected' number='20' name='bob'/>");
}

TEST_F(client_calls, name_the_transferred_party_while_it_rings) {
    connect(anna, "20", bob);
    bob.dial("30");
    carol.call()->alert();
    forget_updates();
    EXPECT_EQ(of_bob.ask("call-transfer", {{"id1", "1"}, {"id2", "0"}}), "ok");
    EXPECT_EQ(of_carol.updates(), "<update-call id='0' state='alerting' number='10' name='anna'/>");
    EXPECT_HAS(pbx_client_app(*this, "anna").updates(), "state='connected' number='20' name='bob'");
}

TEST_F(client_calls, show_the_name_of_the_dialled_number_until_another_party_answers) {
    put_user("dora", "40", {"<cd type='cfu'><ep e164='30'/></cd>"});
    bob.dial("40");
    carol.call()->alert();
    EXPECT_TRUE(of_bob.updates().ends_with(
        "<update-call id='0' state='alerting' number='40' name='dora'/>"));
}

TEST_F(client_calls, do_not_name_a_party_before_it_answers) {
    connect(bob, "10", anna);
    EXPECT_EQ(of_anna.ask("call-transfer", {{"id", "0"}, {"number", "30"}, {"name", ""}}), "ok");
    carol.call()->alert();
    of_bob.ask("call-clear", {{"id", "0"}});
    EXPECT_TRUE(of_bob.updates().starts_with(
        "<update-call id='0' state='disconnecting' number='10' name='anna' cause='26'/>"));
}

TEST_F(client_calls, keep_their_number_while_they_are_parked) {
    connect(anna, "20", bob);
    const std::string parked = "<update-call id='0' state='parked' number='10' name='anna'/>";
    play(of_bob,
         {{"call-unpark", {{"id", "0"}, {"hw", "bob"}}, ""}, // this call isn't parked
          {"call-park",
           {{"id", "0"}},
           "<update-call id='0' state='disconnecting' number='10' name='anna' cause='26'/>" +
               parked},
          {"call-unpark",
           {{"id", "0"}, {"hw", "bob"}},
           "<update-call id='0' state='calling' number='10' name='anna'/>"}});
    bob.call()->hang_up(cause_user_busy);
    EXPECT_TRUE(of_bob.updates().ends_with(parked));
    EXPECT_EQ(of_bob.ask("call-unpark", {{"id", "0"}, {"hw", "bob"}}), "ok");
    bob.call()->answer();
    forget_updates();
    EXPECT_EQ(of_bob.ask("call-parkto", {{"id", "0"}, {"number", ""}, {"name", "carol"}}), "ok");
    EXPECT_TRUE(of_bob.updates().ends_with("<remove-call id='0'/>"));
    EXPECT_TRUE(of_carol.updates().ends_with(parked));
}

TEST_F(client_calls, are_parked_at_the_number_that_their_user_dials) {
    put_user("north", "7", {"<pseudo type='loc' esc='0'/>"});
    put_entry("bob", {{"h323", "bob"}, {"e164", "20"}, {"node", "north"}});
    connect(anna, "720", bob);
    forget_updates();
    EXPECT_EQ(of_bob.ask("call-park", {{"id", "0"}, {"number", "030"}}), "ok");
    EXPECT_TRUE(of_carol.updates().ends_with("state='parked' number='10' name='anna'/>"));
}

TEST_F(client_calls, keep_a_withheld_caller_unknown_while_parked) {
    const fake_call_ptr out = anna.dial("20", "R");
    bob.call()->answer();
    forget_updates();
    play(of_bob, {{"call-park",
                   {{"id", "0"}},
                   "<update-call id='0' state='disconnecting' cause='26'/>"
                   "<update-call id='0' state='parked'/>"}});
}

TEST_F(client_calls, keep_a_withheld_party_unknown_after_a_transfer) {
    anna.dial("30", "R");
    carol.call()->answer();
    const fake_call_ptr out = bob.dial("30");
    carol.call()->answer();
    EXPECT_EQ(of_carol.ask("call-hold", {{"id", "1"}}), "ok");
    tones().take_call()->answer(); // the end of the music is reported before the new party
    forget_updates();
    EXPECT_EQ(of_carol.ask("call-transfer", {{"id1", "1"}, {"id2", "0"}}), "ok");
    out->hang_up();
    EXPECT_EQ(of_bob.updates(),
              "<update-call id='0' state='connected'/><update-call id='0' state='connected'/>"
              "<update-call id='0' state='disconnected'/><remove-call id='0'/>");
}

TEST_F(client_calls, name_a_withheld_party_only_if_the_user_has_dialled_it) {
    put_user("dora", "40", {"<cd type='cfu'><ep e164='30'/></cd>"});
    for (const char* dialled : {"30", "40", "carol"}) {
        const sig_party party = sig_party::from_text(dialled);
        sig_event_setup setup = pbx_phone::setup_to(party.number.digits());
        setup.dest_email = party.name;
        const fake_call_ptr out = bob.dial(std::move(setup));
        carol.call()->send(sig_event_conn{.cn = party_number::from_text("R")});
        EXPECT_EQ(str::contains(of_bob.updates(), "state='connected' number='R30' name='carol'"),
                  dialled != std::string_view("40"));
        out->hang_up();
    }

    // Eve's PBX connects the call to Carol, who withholds the number.
    const pbx_phone south = add_phone("south", "8", {"<pseudo type='loc'/>"});
    put_entry("eve", {{"h323", "eve"}, {"e164", "60"}, {"loc", "south"}});
    forget_updates();
    bob.dial("60");
    south.call()->send(sig_event_conn{.cn = party_number::from_text("R30")});
    EXPECT_LACKS(of_bob.updates(), "carol");
}

TEST_F(client_calls, do_not_name_a_withheld_user_who_transfers_them) {
    anna.dial("20", "R");
    bob.call()->answer();
    EXPECT_EQ(of_anna.ask("call-transfer", {{"id", "0"}, {"number", "30"}, {"name", ""}}), "ok");
    const fake_call_ptr in = carol.call();
    EXPECT_EQ(in->last<fty_event_ct_setup>().name, ucs2_text());
    EXPECT_EQ(in->last<fty_event_diverting_leg2>().diverting, fty_party());
}

TEST_F(client_calls, name_the_dialled_party_even_if_the_network_withholds_its_number) {
    const pbx_phone line = add_phone("line", "0", {"<user type='gw'/>"});
    anna.dial("0123456");
    line.call()->send(sig_event_conn{.cn = party_number::from_text("R123456")});
    EXPECT_TRUE(of_anna.updates().ends_with(
        "<update-call id='0' state='connected' number='R123456' name='line'/>"));
}

TEST_F(client_calls, name_the_party_that_the_network_has_connected_instead) {
    const pbx_phone line = add_phone("line", "0", {"<user type='gw'/>"});
    anna.dial("0123456");
    const fake_call_ptr out = line.call();
    out->answer();
    out->send_facility(fty_event_hold_notify{});
    const leg_state& state = user("line").calls().legs().front()->state();
    EXPECT_TRUE(state.has(call_flag::holding));
    out->send_facility(fty_event_ct_complete{.redirection = {party_number::from_text("0777")}});
    EXPECT_FALSE(state.has(call_flag::holding));
    EXPECT_TRUE(
        of_anna.updates().ends_with("<update-call id='0' state='connected' number='0777'/>"));
}

TEST_F(client_calls, control_the_phone) {
    anna.dial("20", "R");
    const fake_call_ptr in = bob.call();
    in->alert();
    EXPECT_TRUE(of_bob.updates().ends_with("<update-call id='0' state='alerting'/>"));
    // This phone doesn't accept key presses from clients.
    EXPECT_EQ(of_bob.ask("call-dtmf", {{"id", "0"}, {"digits", "1"}}), "ok");
    user("bob").calls().legs().front()->marks().accepts_key_presses = true;
    std::ignore = in->received();
    const pbx_client_app::argument_list call{{"id", "0"}}, phone{{"hw", "bob"}};
    EXPECT_EQ(of_bob.ask("call-3pty", phone), "ok"); // the phone is in no connected call
    EXPECT_EQ(in->received(), "");
    EXPECT_EQ(of_bob.ask("call-3pty", call), "ok");
    EXPECT_EQ(in->last<fty_event_tarvelonics_remote_control>().control, 10);
    EXPECT_EQ(of_bob.ask("call-dtmf", {{"id", "0"}, {"digits", "1#"}}), "ok");
    EXPECT_EQ(in->last<fty_event_tarvelonics_remote_control>().control, 12);
    EXPECT_EQ(in->last<fty_event_tarvelonics_remote_control>().digit, '#');

    EXPECT_EQ(of_bob.ask("video-activate", phone), "ok");
    EXPECT_EQ(stack().gatekeeper.last<ras_event_tarvelonics_data>().data.str(),
              std::string("<video active=\"true\"/>") + '\0');
    EXPECT_EQ(stack().gatekeeper.last<ras_event_tarvelonics_data>().reference, bob.reference);
    EXPECT_EQ(of_bob.ask("call-clear", call), "ok"); // the call still rings
    EXPECT_EQ(in->cause(), 17);

    const fake_call_ptr out = bob.dial("30");
    carol.call()->answer();
    EXPECT_EQ(of_bob.ask("call-3pty", phone), "ok");
    EXPECT_EQ(out->last<fty_event_tarvelonics_remote_control>().control, 10);
}

// ---- Reachability

TEST_F(client_calls, report_the_users_that_can_be_reached) {
    put_entry("carol", {{"h323", "carol"},
                        {"e164", "30"},
                        {"pbx", "<user/>"},
                        {"pbx", "<allow name='anna' act='true' dialog='true'/>"},
                        {"pbx", "<presence c='tel:' a='lunch' n='back soon'/>"}});
    put_entry("dora", {{"h323", "dora"}, {"e164", "+4930"}, {"pbx", "<user/>"}});
    std::ignore = of_anna.updates();
    play(of_anna,
         {{"ep-request",
           {{"number", "30"}, {"name", ""}},
           "<ep-display number='30' displaynumber='30' displayname='carol' h323='carol' "
           "email='carol'/>"
           "<ep-presence number='30' phone-status='open' im-status='closed' activity='lunch'/>"
           "<ep-complete number='30' found='true'/>"},
          {"ep-request",
           {{"number", ""}, {"name", "bob"}},
           "<ep-display name='bob' displaynumber='20' displayname='bob' h323='bob' email='bob'/>"
           "<ep-complete name='bob' found='true'/>"},
          {"ep-request", // "I" marks an international number
           {{"number", ""}, {"name", "dora"}},
           "<ep-display name='dora' displaynumber='I4930' displayname='dora' h323='dora' "
           "email='dora'/><ep-complete name='dora' found='true'/>"},
          {"ep-request", {{"number", "99"}, {"name", ""}}, "<ep-complete number='99'/>"}});

    const pbx_phone north = add_phone("north", "7", {"<pseudo type='loc'/>"});
    put_entry("nina", {{"h323", "nina"}, {"e164", "70"}, {"loc", "north"}});
    play(of_anna, {{"ep-request", {{"number", "70"}, {"name", ""}}, ""}, // the other PBX is asked
                   {"ep-request",
                    {{"number", "99"}, {"name", ""}},
                    "<ep-complete number='70' aborted='true'/><ep-complete number='99'/>"}});
    EXPECT_TRUE(north.call()->closed());
}

// ---- Displays of special objects

static struct display_type final : pbx_pseudo_handler {
    display_type() : pbx_pseudo_handler("test-display", "", {}) {}
    struct display final : pbx_pseudo_user {
        void gui_command(pbx_gui_info& from, std::string_view command) override {
            if (command == "hello")
                from.content(packet("<a b='&lt;'>&lt;/update></a>"));
            else if (command == "bad")
                from.content(packet("</update-gui><forged/>"));
            else
                from.command(command);
        }
    };
    std::unique_ptr<pbx_pseudo_user> create(pbx_api&, pbx_user&, const xml_io&,
                                            xml_io::index) const override {
        return std::make_unique<display>();
    }
} test_display_type;

TEST_F(client_calls, show_displays_as_text_only) {
    put_user("display", "40", {"<user/>", "<pseudo type='test-display'/>"});
    play(of_anna, {{"gui-add",
                    {{"number", "40"}, {"name", ""}},
                    "<add-gui id='0' number='40'/><update-gui-state id='0' state='up' "
                    "displaynumber='40' displayname='display'/>"},
                   {"gui-command",
                    {{"id", "0"}, {"command", "hello"}},
                    "<update-gui id='0'><a b='&lt;'>&lt;/update&gt;</a></update-gui>"},
                   {"gui-command", {{"id", "0"}, {"command", "bad"}}, "<update-gui id='0'/>"},
                   {"gui-command",
                    {{"id", "0"}, {"command", "call-initiate /number 20"}},
                    "<request-call number='20'/>"}});
    delete_entry("display");
    EXPECT_EQ(of_anna.updates(), "<update-gui-state id='0' state='down'/>");
    play(of_anna, {{"gui-command", {{"id", "0"}, {"command", "hello"}}, ""},
                   {"gui-remove", {{"id", "0"}}, "<remove-gui id='0'/>"}});
}

} // namespace tarv_os
