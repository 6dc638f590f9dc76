#include "common/pbx/admin/pbx_secrets.h"
#include "common/pbx/legs/facility_list.h"
#include "common/protocol/soap/soap_appl.h"
#include "common/voip/fty_event.h"
#include "test/unit/expect_has.h"
#include "test/unit/pbx/calls/office.h"
#include "test/unit/protocol/soap_client.h"

#include <sstream>

namespace tarv_os {
namespace {

std::string tag(const std::string& name, const std::string& content) {
    return "<" + name + ">" + content + "</" + name + ">";
}

// Returns the texts of all elements with that name, each followed by a blank.
std::string texts_of(const std::string& xml, const std::string& name) {
    const std::string open = "<" + name + ">";
    std::string all;
    for (size_t at = 0; (at = xml.find(open, at)) != xml.npos;) {
        at += open.size();
        if (xml[at] != '<')
            all += xml.substr(at, xml.find('<', at) - at) + " ";
    }
    return all;
}

// An application with a session for Anna, whose calls it monitors.
class pbx_soap : public testing::Test, public office {
protected:
    std::string ask(const std::string& method, const std::string& parameters) {
        return app.ask(method, parameters);
    }
    std::string watch(const std::string& cn) {
        return tag("user", ask("UserInitialize", session + tag("user", cn)));
    }
    std::string poll() { return app.call("Poll", session); } // fails unless an event is waiting
    std::string polled_call() {
        const std::string handles = texts_of(poll(), "call");
        return handles.substr(0, handles.find(' '));
    }

    soap_client app{pbx().own_serial(), {.admin = true}};
    const std::string session =
        tag("session", ask("Initialize", "<user>anna</user><appl>desk</appl><vx1100/>"));
    const std::string of_anna = watch("anna");
    const std::string first_list = poll();
};

} // namespace

TEST_F(pbx_soap, sessions_begin_with_a_version_and_a_list_of_users) {
    EXPECT_EQ(texts_of(first_list, "active"), "true false ");
    packet status;
    pbx().soap().status(status);
    EXPECT_HAS(status.str(), "<soap appl=\"desk\" cn=\"anna\" version=\"1100\"><session addr=\"");
    EXPECT_HAS(app.call("Version"), "<WSDLVersion>1100</WSDLVersion><GatekeeperID>pbx.example<");
    for (const char* refused : {"<user>nobody</user>", "<user>anna</user><v/>"})
        EXPECT_HAS(soap_client(pbx().own_serial(), {.admin = true}).call("Initialize", refused),
                   "<return>0</return><key>0</key>");
}

TEST_F(pbx_soap, handles_work_only_for_the_account_that_created_them) {
    soap_client intruder(pbx().own_serial(), {.admin = true, .level = 1});
    EXPECT_HAS(intruder.call("UserCall", of_anna + "<e164>20</e164>"), "<return>0</return>");
    EXPECT_HAS(intruder.call("UserInitialize", session + "<user>bob</user>"), "<return>0</return>");
    intruder.call("End", session);
    EXPECT_FALSE(anna.call());
    EXPECT_NE(watch("bob"), "<user>0</user>");
}

// An attendant's console, for example, may log in with the account of a colleague.
TEST_F(pbx_soap, every_account_controls_all_calls_and_phones) {
    pbx().secrets().create("master");
    user("carol").rewrite([&](user_record& record) {
        record.password = pbx().secrets().encipher("secret");
        return true;
    });
    soap_client console(pbx().own_serial(), {.user = "carol", .password = "secret"});
    const auto first = [&](const char* method, const std::string& parameters,
                           const char* element = "return") {
        const std::string given = texts_of(console.call(method, parameters), element);
        return given.substr(0, given.find(' '));
    };
    const std::string its = tag("session", first("Initialize", "<user>carol</user><vx1100/>"));
    const auto watched = [&](const char* name) {
        return tag("user", first("UserInitialize", its + tag("user", name)));
    };
    const std::string herself = watched("carol"), of_bob = watched("bob");

    first("UserCall", of_bob + "<e164>10</e164><srce164>77</srce164><rc>1</rc>");
    const fake_call_ptr order = bob.call();
    order->answer();
    const fake_call_ptr out = bob.dial("10");
    const sig_event_setup& setup = anna.call()->setup();
    EXPECT_EQ(setup.cgpn.digits(), "77");
    EXPECT_TRUE(find_facility<fty_event_tarvelonics_remote_control>(
        fty_packets_to_events(setup.facilities)));
    order->hang_up();
    out->hang_up();
    first("Poll", its, "call");

    const conversation talk = ring(anna, "20", bob);
    const std::string call = tag("call", first("Poll", its, "call"));
    EXPECT_NE(first("UserPickup", herself + call), "0");
    EXPECT_TRUE(carol.call());
    first("UserClear", call);
    EXPECT_TRUE(talk.called->is_over());
    talk.caller->hang_up();
    EXPECT_EQ(first("SetPresence", "<presence><activity>busy</activity></presence><guid>*</guid>"
                                   "<h323>bob</h323>"),
              "1");
}

TEST_F(pbx_soap, a_call_placed_by_the_phone_keeps_its_handle) {
    const std::string handle =
        ask("UserCall", of_anna + "<cn>bob</cn><rc>5</rc><srce164>77</srce164>");
    const fake_call_ptr order = anna.call();
    ASSERT_TRUE(order);
    order->answer();
    const auto asked = fty_packets_to_events(order->last<sig_event_facility>().facilities);
    const auto* transfer = find_facility<fty_event_ct_initiate>(asked);
    ASSERT_TRUE(transfer);
    EXPECT_EQ(transfer->id, 0x39393939u); // the ASCII codes of "9999"
    EXPECT_EQ(transfer->rerouting.digits(), "20");

    const fake_call_ptr out =
        anna.dial(pbx_phone::setup_to("20", facility_list(fty_event_ct_setup{transfer->id})));
    const fake_call_ptr in = bob.call();
    ASSERT_TRUE(in);
    EXPECT_EQ(in->setup().cgpn.digits(), "77");
    const auto carried = fty_packets_to_events(in->setup().facilities);
    EXPECT_TRUE(find_facility<fty_event_tarvelonics_remote_control>(carried));
    EXPECT_FALSE(find_facility<fty_event_ct_setup>(carried));
    order->send_facility(fty_event_ct_initiate_result{});
    EXPECT_TRUE(order->is_over());
    in->answer();
    app.call("UserClear", tag("call", handle) + "<cause>17</cause>");
    EXPECT_EQ(out->cause(), 17);

    const std::string items = poll();
    EXPECT_HAS(texts_of(items, "msg"), "x-setup r-conn r-rel x-rel del ");
    std::istringstream handles(texts_of(items, "call"));
    for (std::string each; handles >> each;)
        EXPECT_EQ(each, handle);
}

TEST_F(pbx_soap, an_order_may_override_forwarding_and_ask_for_audio) {
    put_user("bob", "20", {"<cd type='cfu'><ep e164='30'/></cd>"});
    ask("UserCall", of_anna + "<e164>20</e164><info><item><type>fty-no-cf</type></item>"
                              "<item><type>audio</type></item></info>");
    const fake_call_ptr order = anna.call();
    EXPECT_EQ(order->setup().bc, audio_bearer);
    order->answer();
    anna.dial("20");
    EXPECT_TRUE(bob.call());
}

TEST_F(pbx_soap, each_application_gets_the_call_that_it_ordered) {
    const std::string theirs = tag("session", ask("Initialize", "<user>anna</user><appl>door</appl>"
                                                                "<vx1100/>"));
    const std::string their_anna = tag("user", ask("UserInitialize", theirs + "<user>anna</user>"));
    app.call("Poll", theirs);
    const std::string ours = ask("UserCall", of_anna + "<e164>20</e164>"),
                      other = ask("UserCall", their_anna + "<e164>20</e164>");
    const fake_call_ptr first = anna.call(), second = anna.call();
    second->answer();
    anna.dial(
        // SIP phones send no transfer id.
        pbx_phone::setup_to("20", facility_list(fty_event_ct_setup{})));
    EXPECT_HAS(texts_of(app.call("Poll", theirs), "call"), other + " ");
    EXPECT_LACKS(texts_of(poll(), "call"), ours + " ");
    first->answer();
    anna.dial("20");
    EXPECT_HAS(texts_of(poll(), "call"), ours + " ");
}

TEST_F(pbx_soap, a_withheld_caller_has_no_name_either) {
    ask("UserCall", of_anna + "<e164>20</e164><srce164>R</srce164>");
    anna.call()->answer();
    const fake_call_ptr out = anna.dial("20"), in = bob.call();
    ASSERT_TRUE(in);
    EXPECT_TRUE(in->setup().cgpn.is_restricted());
    EXPECT_FALSE(in->setup().source_email);
    EXPECT_FALSE(find_facility<fty_event_name_identification>(
        fty_packets_to_events(in->setup().facilities)));
}

TEST_F(pbx_soap, a_phone_may_withhold_its_number_when_it_calls_for_an_application) {
    ask("UserCall", of_anna + "<e164>20</e164>");
    anna.call()->answer();
    anna.dial("20", "R");
    EXPECT_EQ(bob.call()->last<fty_event_ct_complete>().redirection, fty_party());
}

TEST_F(pbx_soap, a_gateway_shows_its_number_when_it_calls_for_an_application) {
    const pbx_phone fax = add_gateway("fax", "50");
    ask("UserCall", watch("fax") + "<e164>20</e164>");
    fax.call()->answer();
    fax.dial("20", "50");
    EXPECT_EQ(bob.call()->last<fty_event_ct_complete>().redirection.number.digits(), "50");
}

// SIP shows the party in FTY_CT_COMPLETE, not the calling number.
TEST_F(pbx_soap, an_outside_line_sees_the_callers_number_that_the_trunk_chooses) {
    const pbx_phone line = add_phone("line", "0");
    for (const auto& [option, shown] : {std::pair("subscriber='555'", "55510"),
                                        {"out-cgpn='5550'", "5550"},
                                        {"restricted='1'", ""}}) {
        put_user("line", "0", {lib_string("<pseudo type='trunk' %s/>", option)});
        ask("UserCall", of_anna + "<e164>0123</e164>");
        anna.call()->answer();
        anna.dial("0123");
        const fake_call_ptr at_line = line.call();
        EXPECT_EQ(at_line->last<fty_event_ct_complete>().redirection.number.digits(), shown);
        at_line->hang_up();
    }
}

// SIP shows the party in FTY_CT_COMPLETE: here that would be Anna, who has left the call.
TEST_F(pbx_soap, phones_that_ring_after_a_transfer_show_the_transferred_caller) {
    put_user("bob", "20", {"<cd type='cfnr'><ep e164='30'/></cd>"});
    const fake_call_ptr outside = add_gateway().dial("10", "0711888"), talk = anna.call();
    talk->answer();
    ask("UserCall", of_anna + "<e164>20</e164>");
    anna.call()->answer();
    talk->transfer_to(*anna.dial("20"));
    bob.call()->alert();
    wait(16);
    const sig_event_setup& setup = carol.call()->setup();
    EXPECT_EQ(setup.cgpn.digits(), "0711888");
    EXPECT_FALSE(find_facility<fty_event_ct_complete>(fty_packets_to_events(setup.facilities)));
}

TEST_F(pbx_soap, a_refused_or_abandoned_order_ends) {
    ask("UserCall", of_anna + "<e164>20</e164>");
    anna.call()->hang_up(17);
    const std::string items = poll();
    EXPECT_HAS(items, "<type>cause</type><vali>17</vali>");
    EXPECT_TRUE(texts_of(items, "msg").starts_with("r-rel "));
    EXPECT_TRUE(texts_of(items, "msg").ends_with("del "));

    app.call("UserClear", tag("call", ask("UserCall", of_anna + "<e164>20</e164>")));
    EXPECT_TRUE(anna.call()->is_over());
    ask("UserCall", of_anna + "<e164>20</e164>");
    app.call("UserEnd", of_anna);
    EXPECT_TRUE(anna.call()->is_over());
}

TEST_F(pbx_soap, calls_carry_digits_and_data_and_are_held_and_transferred) {
    const conversation first = connect(anna, "20", bob);
    const std::string a = polled_call(), call = tag("call", a), data(300, 'x');
    app.call("UserDTMF", call + "<dtmf>1a#</dtmf>");
    EXPECT_EQ(first.called->digits(), "1A#");
    app.call("UserUUI", call + tag("uui", data));
    EXPECT_EQ(first.called->received(), "SIG_USER_INFO SIG_USER_INFO SIG_USER_INFO");
    app.call("UserHold", call);
    EXPECT_HAS(poll(), tag("vals", data));
    EXPECT_TRUE(leg_of("anna").state().has(call_flag::holding));

    const conversation second = ring(anna, "30", carol);
    const std::string b = polled_call();
    app.call("UserTransfer", tag("a", a) + tag("b", a));
    EXPECT_FALSE(first.caller->is_over());
    app.call("UserTransfer", tag("a", b) + tag("b", a));
    second.called->answer();
    EXPECT_TRUE(first.called->reconnected_with(*second.called));
}

TEST_F(pbx_soap, calls_are_parked_picked_up_and_redirected) {
    const conversation talk = connect(bob, "10", anna);
    const std::string parked = ask("UserPark", tag("call", polled_call()));
    EXPECT_TRUE(talk.called->is_over());
    const std::string picked = ask("UserPickup", of_anna + tag("call", parked));
    const fake_call_ptr again = anna.call();
    ASSERT_TRUE(again);
    again->answer();
    EXPECT_EQ(ask("UserRedirect", tag("call", picked) + "<cn>carol</cn>"), "true");
    EXPECT_TRUE(again->is_over());
    EXPECT_EQ(carol.call()->last<fty_event_ct_setup>().transferring.digits(), "10");
}

TEST_F(pbx_soap, a_pickup_without_a_name_takes_the_oldest_ringing_call) {
    const pbx_phone dan = add_phone("dan", "40"), eve = add_phone("eve", "50");
    put_user("anna", "10", {"<grp name='sales' mode='active'/>"});
    put_user("bob", "20", {"<grp name='sales' mode='active'/>"});
    put_user("carol", "30", {"<grp name='sales' mode='active'/>"});
    poll();
    connect(carol, "10", anna);
    ask("UserPark", tag("call", polled_call()));
    ring(dan, "30", carol);
    ring(eve, "20", bob);
    EXPECT_EQ(ask("UserPickup", of_anna + "<call>999</call>"), "0"); // a call that has ended
    for (const char* caller : {"40", "50"}) {
        EXPECT_NE(ask("UserPickup", of_anna), "0");
        EXPECT_EQ(anna.call()->setup().cgpn.digits(), caller);
    }

    eve.dial("20"); // Bob's phone doesn't report that it rings
    EXPECT_EQ(ask("UserPickup", of_anna), "0");
    EXPECT_NE(ask("UserPickup", of_anna + "<cn>bob</cn>"), "0");
    EXPECT_EQ(anna.call()->setup().cgpn.digits(), "50");
    EXPECT_NE(ask("UserPickup", of_anna + "<cn>anna</cn>"), "0"); // the call parked at Anna
    EXPECT_EQ(anna.call()->setup().cgpn.digits(), "30");
}

TEST_F(pbx_soap, phones_get_the_commands_of_the_application) {
    const conversation talk = ring(bob, "10", anna);
    const std::string call = tag("call", polled_call());
    const auto told = [&](const char* method, const std::string& parameters) {
        app.call(method, call + parameters);
        return fty_packets_to_events(talk.called->last<sig_event_facility>().facilities)
            .at(0)
            .clone();
    };
    using control = fty_event_tarvelonics_remote_control;
    EXPECT_EQ(told("UserConnect", "").as<control>()->control, 0);
    EXPECT_EQ(told("UserRc", "<rc>5</rc>").as<control>()->control, 5);
    EXPECT_EQ(told("UserRc", "<rc>1</rc>").as<control>()->control, 0);
    EXPECT_EQ(told("UserHold", "<remote>true</remote>").as<control>()->control,
              remote_control::on_hold);
    const event complete = told("UserCtComplete", "<e164>42</e164>");
    EXPECT_EQ(complete.as<fty_event_ct_complete>()->redirection.number.digits(), "42");
    EXPECT_HAS(app.call("UserCtrlCall", call + "<info>x</info>"), "<return>&lt;ok/&gt;</return>");
    EXPECT_HAS(app.call("UserMediaTransfer"), "<UserTransferResponse");
    EXPECT_EQ(ask("UserReroute", call + "<e164>30</e164>"), "true");
    EXPECT_TRUE(carol.call());
}

TEST_F(pbx_soap, calls_are_not_reported_to_a_client_that_has_stopped_polling) {
    wait(121);
    ring(bob, "10", anna);
    EXPECT_EQ(texts_of(poll(), "msg"), "");
}

TEST_F(pbx_soap, restricted_numbers_are_never_shown) {
    bob.dial("10", "R20");
    const std::string items = app.call("Calls", session + "<user>anna</user>");
    EXPECT_EQ(texts_of(items, "type").substr(0, 15), "peer this norm ");
    EXPECT_EQ(texts_of(items, "e164"), "10 ");
}

TEST_F(pbx_soap, a_withheld_caller_stays_unnamed_when_the_call_is_moved) {
    bob.dial("10", "R");
    anna.call()->answer();
    const std::string parked = ask("UserPark", tag("call", polled_call())),
                      picked = ask("UserPickup", of_anna + tag("call", parked));
    EXPECT_EQ(anna.call()->last<fty_event_ct_setup>().name, ucs2_text());
    EXPECT_EQ(ask("UserRedirect", tag("call", picked) + "<cn>carol</cn>"), "true");
    EXPECT_EQ(carol.call()->last<fty_event_diverting_leg2>().diverting.number.digits(), "10");
}

TEST_F(pbx_soap, a_withheld_caller_stays_unnamed_after_a_transfer) {
    const fake_call_ptr out = bob.dial("10", "R");
    anna.call()->answer();
    poll();
    out->transfer_to("30");
    carol.call()->answer();
    const std::string items = poll();
    EXPECT_HAS(texts_of(items, "type"), "ct ");
    EXPECT_LACKS(texts_of(items, "cn"), "bob") << items;
}

TEST_F(pbx_soap, an_answer_has_thirty_items_and_the_next_one_the_rest) {
    // Each change is reported when it takes effect, when the directory reports it, and when it is
    // read again.
    for (int i = 0; i < 11; ++i)
        ask("SetPresence", "<presence><note>" + std::to_string(i) +
                               "</note></presence><guid>*</guid><h323>anna</h323>");
    const std::string first = poll(), second = poll();
    EXPECT_EQ(texts_of(first, "cn").size(), 30 * sizeof "anna");
    EXPECT_HAS(second, "<note>10</note>");
}

TEST_F(pbx_soap, a_session_of_the_first_version_gets_lists) {
    soap_client old(pbx().own_serial(), {.admin = true});
    const std::string own =
        tag("session", texts_of(old.call("Initialize", "<user>anna</user>"), "return"));
    old.call("UserInitialize", own + "<user>anna</user>");
    old.call("Poll", own);
    ring(bob, "10", anna);
    const std::string items = old.call("Poll", own);
    EXPECT_HAS(items, "<call SOAP-ENC:arrayType=\"i:CallInfo[");
    EXPECT_HAS(items, "<cn>bob</cn><dn>bob</dn><e164>20</e164><h323>bob</h323><msg>");
    EXPECT_HAS(items, "<reg SOAP-ENC:arrayType=\"i:RegInfo[0]\"");
}

TEST_F(pbx_soap, one_device_of_a_user_can_be_monitored_and_used) {
    put_user("dora", "40", {"<device hw='desk'/>", "<device hw='lab'/>"});
    const pbx_phone desk = register_phone("desk"), lab = register_phone("lab");
    const std::string of_dora =
        tag("user", ask("UserInitialize", session + "<user>dora</user><hw>LAB</hw>"));
    poll();
    desk.dial("20");
    EXPECT_EQ(texts_of(poll(), "msg"), "");
    const std::string handle = ask("UserCall", of_dora + "<e164>2</e164>");
    EXPECT_FALSE(desk.call());
    const fake_call_ptr order = lab.call();
    ASSERT_TRUE(order);
    app.call("UserInfo", tag("call", handle) + "<cdpn>0</cdpn>");
    order->answer();
    bob.call()->hang_up();
    lab.dial("2");
    EXPECT_TRUE(bob.call());
    EXPECT_EQ(polled_call(), handle);
}

TEST_F(pbx_soap, a_mobile_is_called_for_a_user_without_a_phone) {
    const pbx_phone line = add_gateway();
    put_user("mob", "8", {"<pseudo type='mobility'/>"});
    put_user("mia", "60", {"<fork e164='0171' hw='cell' mobility='mob'/>"});
    const std::string of_mia =
        tag("user", ask("UserInitialize", session + "<user>mia</user><hw>cell</hw>"));
    EXPECT_NE(ask("UserCall", of_mia + "<e164>20</e164>"), "0");
    const fake_call_ptr mobile = line.call();
    ASSERT_TRUE(mobile);
    mobile->answer();
    EXPECT_TRUE(bob.call());
}

TEST_F(pbx_soap, the_party_of_a_parked_call_or_a_mobile_gets_the_given_cause) {
    const conversation talk = connect(bob, "10", anna);
    const std::string parked = ask("UserPark", tag("call", polled_call()));
    app.call("UserClear", tag("call", parked) + "<cause>21</cause>");
    EXPECT_EQ(talk.caller->cause(), 21);
    poll();

    const pbx_phone line = add_gateway();
    put_user("mob", "8", {"<pseudo type='mobility'/>"});
    put_user("mia", "60", {"<fork e164='0171' hw='cell' mobility='mob'/>"});
    watch("mia");
    const conversation at_mobile = connect(carol, "60", line);
    app.call("UserClear", tag("call", polled_call()) + "<cause>21</cause>");
    EXPECT_EQ(at_mobile.caller->cause(), 21);
}

TEST_F(pbx_soap, the_calls_of_a_transfer_are_shown_on_request) {
    const std::string of_bob = ask("UserInitialize", session + "<user>bob</user><xfer>true</xfer>");
    const conversation talk = connect(anna, "20", bob);
    poll();
    talk.called->transfer_to("30");
    EXPECT_TRUE(carol.call());
    EXPECT_HAS(poll(), "<type>xfer</type><cn/><dn/><e164>");
}

TEST_F(pbx_soap, media_of_two_calls_are_connected_and_separated) {
    const conversation first = connect(anna, "20", bob);
    const std::string a = tag("a", polled_call());
    const conversation second = connect(anna, "30", carol);
    const std::string calls = a + tag("b", polled_call());
    app.call("UserMediaTransfer", calls + "<peer>true</peer>");
    EXPECT_TRUE(first.called->reconnected_with(*second.called));
    app.call("UserMediaTransfer", calls);
    EXPECT_TRUE(first.called->reconnected_with(*first.caller));
    EXPECT_TRUE(second.called->reconnected_with(*second.caller));
}

TEST_F(pbx_soap, the_address_of_a_location_is_that_of_its_pbx) {
    put_user("north", "7", {"<pseudo type='loc'/>"});
    const std::string_view document = "<slave module='PBX1' http='8080' https='443'/>";
    stack().admit("north", {.addr = ip_addr::v4(192, 0, 2, 7),
                            .parameter = octets(document.data(), document.size())});
    const auto url = [&](const char* asked) { return ask("LocationUrl", asked); };
    EXPECT_EQ(url("<loc>north</loc>"), "");
    EXPECT_EQ(url("<vx1100/><loc>south</loc>"), "");
    EXPECT_EQ(url("<vx1100/><loc>north</loc>"), "http://192.0.2.7:8080/PBX1/user.soap");
    EXPECT_EQ(url("<vx1100/><loc>north</loc><tls>true</tls>"), "https://192.0.2.7/PBX1/user.soap");
}

TEST_F(pbx_soap, a_message_reports_its_delivery) {
    EXPECT_EQ(ask("UserMessage", of_anna + "<e164>99</e164><msg>hi</msg>"), "0");
    EXPECT_NE(ask("UserMessage", of_anna + "<e164>20</e164><msg>hi</msg>"), "0");
    EXPECT_TRUE(mem_client_count_is("pbx_soap_message", 1));
    const fake_call_ptr message = bob.call();
    EXPECT_EQ(message->setup().cgpn.digits(), "10");
    message->hang_up();
    EXPECT_EQ(texts_of(poll(), "msg"), "msg-sent del ");

    put_user("north", "7", {"<pseudo type='loc' esc='0'/>"});
    put_entry("bob", {{"h323", "bob"}, {"e164", "20"}, {"node", "north"}});
    ask("UserMessage", of_anna + "<e164>720</e164><msg>hi</msg>");
    EXPECT_EQ(bob.call()->setup().cgpn.digits(), "010"); // as Bob would answer
}

// Anna is in the node 7, and so is the other PBX, whose number there is 8.
TEST_F(pbx_soap, another_pbx_gets_and_sends_numbers_as_dialled_in_the_root) {
    put_entry("north", {{"h323", "north"},
                        {"e164", "7"},
                        {"node", "root"},
                        {"pbx", "<pseudo type='loc' esc='0'/>"}});
    put_entry(
        "south",
        {{"h323", "south"}, {"e164", "8"}, {"node", "north"}, {"pbx", "<pseudo type='loc'/>"}});
    put_entry("ben", {{"e164", "20"}, {"node", "south"}, {"loc", "south"}});
    put_entry("anna", {{"h323", "anna"}, {"e164", "10"}, {"node", "north"}});
    const pbx_phone south = register_phone("south");
    ask("UserMessage", of_anna + "<e164>820</e164><msg>hi</msg>");
    EXPECT_EQ(south.call()->setup().cdpn.digits(), "7820");

    south.dial("710", "7820");
    const std::string items = app.call("Calls", session + "<user>anna</user>");
    EXPECT_EQ(texts_of(items, "e164"), "820 10 7820 ");
}

TEST_F(pbx_soap, users_are_found_and_shown_by_version) {
    EXPECT_EQ(ask("SetPresence", "<presence><activity>away</activity></presence>" +
                                     tag("guid", lib_string("%H", user("bob").record().guid))),
              "1");
    EXPECT_EQ(ask("SetPresence", "<presence><activity>dnd</activity><note>a&lt;b</note></presence>"
                                 "<guid>*</guid><h323>bob</h323>"),
              "1");
    const struct {
        const char *request, *has, *lacks;
    } cases[] = {
        {"<cn>bob</cn>", "<return", "<user>"},
        {"<v501/><cn>bob</cn>", "<type>num</type><vali>0</vali><vals>20<", "<node>"},
        {"<v700/><cn>b</cn>", "<cn>bob</cn>", "<type>loc<"},
        {"<v800/><e164>11</e164>", "<activity>busy</activity><note>a&lt;b<", "h323email"},
        {"<vx1000/><h323>bob</h323>", "<activity>dnd<", "carol"},
        {"<vx1100/><h323>anna</h323><next>true</next><count>2</count>", "carol", "<groups"},
    };
    for (const auto& each : cases) {
        const std::string answer = app.call("FindUser", each.request);
        EXPECT_HAS(answer, each.has);
        EXPECT_LACKS(answer, each.lacks);
    }
    EXPECT_HAS(app.call("Devices", session + "<user>bob</user>"), "<hw>bob</hw>");
    EXPECT_HAS(app.call("UserFindDestination", of_anna + "<e164>20</e164>"), "<cn>bob</cn>");
    EXPECT_EQ(ask("UserFindDestination", of_anna + "<e164>2</e164>"), "true");
    EXPECT_EQ(ask("UserLocalNum", of_anna + "<num>20</num>"), "20");
}

TEST_F(pbx_soap, special_objects_report_whether_they_can_be_called) {
    put_user("rooms", "50", {"<pseudo type='conference'/>"});
    put_user("switch", "51", {"<pseudo type='bool'/>"});
    const auto shown = [&](const char* cn) {
        const std::string item = app.call("FindUser", "<vx1100/>" + tag("cn", cn));
        return texts_of(item, "state") + texts_of(item, "status");
    };
    EXPECT_EQ(shown("rooms"), "1 open ");
    EXPECT_EQ(shown("switch"), "0 closed ");
    EXPECT_EQ(shown("bob"), "1 ");
}

// An imported table puts nodes into the root, but one that a form has created may be outside it.
TEST_F(pbx_soap, users_of_all_nodes_are_found_by_number) {
    for (const char* above : {"root", ""}) {
        put_entry("north", {{"h323", "north"},
                            {"e164", "7"},
                            {"node", above},
                            {"pbx", "<pseudo type='loc' esc='0'/>"}});
        put_entry("emil", {{"h323", "emil"}, {"e164", "4"}, {"node", "north"}});
        const std::string after_carol =
            app.call("FindUser", "<vx1100/><e164>30</e164><next>true</next><count>9</count>");
        EXPECT_EQ(texts_of(after_carol, "cn"), "north emil ") << above;
        EXPECT_EQ(texts_of(after_carol, "nodenum"), "7 ") << above;
    }
}

TEST_F(pbx_soap, numbers_are_dialled_by_the_conventions_of_the_users_site) {
    put_entry("anna", {{"pbx", "<phone><loc cc='49' ac='5550' ntp='0' itp='00' col='0' "
                               "pbx='1200'/></phone>"}});
    for (const auto& [given, dialled] :
         {std::pair{"+49 (5550) 1200-20", "20"}, {"+49 199 555", "00199555"}, {"30", "30"}}) {
        ask("UserCall", of_anna + tag("e164", given));
        const fake_call_ptr order = anna.call();
        order->answer();
        const auto asked = fty_packets_to_events(order->last<sig_event_facility>().facilities);
        EXPECT_EQ(asked.at(0).as<fty_event_ct_initiate>()->rerouting.digits(), dialled);
        order->hang_up();
    }
}

TEST_F(pbx_soap, watching_a_user_ends_when_the_user_is_deleted) {
    const std::string of_bob = watch("bob");
    connect(anna, "20", bob);
    delete_entry("bob");
    EXPECT_EQ(ask("UserCall", of_bob + "<e164>30</e164>"), "0");
    poll();
    delete_entry("anna"); // the session's own user
    const std::string reported = poll();
    EXPECT_EQ(texts_of(reported, "cn") + texts_of(reported, "active"), "anna false ");
    EXPECT_NE(watch("carol"), "<user>0</user>");
}

} // namespace tarv_os
