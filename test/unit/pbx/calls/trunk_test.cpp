// The PBX object "trunk", whose gateways are on the test's stack.
#include "common/pbx/admin/user_element.h"
#include "common/pbx/routing/transfer.h"
#include "common/pbx/trunk/pbx_trunk_user.h"
#include "test/unit/expect_has.h"
#include "test/unit/pbx/calls/office.h"

using namespace tarv_os;

namespace {

constexpr const char* trunk_numbers =
    "country='49' area='30' subscriber='555' ntl='0' intl='00' public-prefix='9'";

struct trunk_office : office {
    explicit trunk_office(const char* attributes, const char* children = "") {
        configure(attributes, children);
        line = register_phone("first");
    }
    void configure(const char* attributes, const char* children = "") {
        put_user("line", "0",
                 {lib_string("<pseudo type='trunk' %s>%s</pseudo>", attributes, children),
                  "<device hw='first'/>", "<device hw='second'/>"});
    }
    fake_call_ptr call_in(std::string_view digits, bool complete = true) {
        sig_event_setup setup = pbx_phone::setup_to("1");
        setup.cdpn = party_number::from_text(digits);
        setup.cgpn = party_number::from_text("9040777");
        setup.sending_complete = complete;
        return line.dial(std::move(setup));
    }
    static void dial_on(const fake_call_ptr& call, const char* digits) {
        call->send(sig_event_info{.cdpn = party_number::from_text(digits)});
    }

    pbx_phone line;
};

std::string stored_trunk(const std::string& element) {
    xml_io read(element), written;
    EXPECT_TRUE(read.decode());
    trunk_config config;
    config.read_xml(read, 0);
    config.write_xml(written, written.add_tag(xml_io::none, "pseudo"));
    return written.encode().str();
}

} // namespace

TEST(pbx_trunk, finds_the_extension_in_every_form_of_its_number) {
    const trunk_numbering line{"49", "30", "555", "0", "00"};
    const struct {
        uint8_t octet3;
        const char *digits, *extension;
    } cases[] = {{0x91, "493055512", "12"},   {0xa1, "3055512", "12"},  {0xc1, "55512", "12"},
                 {0x81, "00493055512", "12"}, {0x81, "03055512", "12"}, {0x81, "55512", "55512"},
                 {0xa1, "4012", "00494012"}};
    for (const auto& [octet3, digits, extension] : cases)
        EXPECT_EQ(line.extension_from_line({octet3, digits}), party_number(0x81, extension))
            << digits;
    EXPECT_EQ(trunk_numbering().extension_from_line({0xa1, "12"}), party_number(0xa1, "12"));
    // Another office, reached by 2, forwards a call from abroad to this line.
    EXPECT_EQ(line.extension_to_line({0x91, "24989777"}), party_number(0x81, "03055524989777"));
    EXPECT_EQ(trunk_numbering{.ntl = "0"}.extension_from_line({0x81, "012"}),
              party_number(0x81, "012"));
}

TEST(pbx_trunk, options_survive_every_rewrite) {
    std::string words = "/rej.e164 30 /no-resp.h323 bob /busy.e164 /no-resp-time 9 /reroute on "
                        "/fake-conn on /no-name on /num-name a%26b /area 30 /country /out-cgpn 5";
    text error;
    const std::string element = pbx_pseudo_handler::find("trunk")
                                    ->type_xml(lib_tokenize(words.data(), 99).words, error)
                                    .str();
    EXPECT_EQ(element,
              R"(<pseudo type="trunk" no-resp-time="9" reroute="true" out-cgpn="5" no-name="on" )"
              R"(fake-conn="true" num-name="a&amp;b" area="30">)"
              R"(<rej e164="30"/><no-resp h323="bob"/></pseudo>)");
    const std::string stored = stored_trunk(element);
    EXPECT_EQ(stored, R"(<pseudo fake-conn="true" no-resp-time="9" reroute="true" out-cgpn="5" )"
                      R"(no-name="true" num-name="a&amp;b" area="30">)"
                      R"(<no-resp h323="bob"/><rej e164="30"/></pseudo>)");
    EXPECT_EQ(stored_trunk(stored), stored);
    EXPECT_EQ(stored_trunk("<pseudo fake-conn='on' diverting='false'/>"),
              R"(<pseudo diverting="true"/>)");

    trunk_office rig("area='30'");
    packet exported;
    write_export_xml(exported, rig.user("line"), with_secrets::no);
    for (const char* part : {R"(<pseudo type="trunk" area="30"/>)", R"(<device hw="second")"})
        EXPECT_HAS(exported.str(), part);
    for (const user_view view : {user_view::effective, user_view::stored}) {
        packet listing;
        write_user_xml(listing, rig.user("line"), {.view = view, .single = true});
        EXPECT_LACKS(listing.str(), "<device");
    }
}

TEST(pbx_trunk, a_congested_call_tries_each_gateway_once) {
    trunk_office rig(trunk_numbers);
    const pbx_phone twin = rig.register_phone("first"), spare = rig.register_phone("second");
    sig_event_setup setup = pbx_phone::setup_to("0040");
    setup.sending_complete = false;
    const fake_call_ptr out = rig.anna.dial(setup), first = rig.line.call();
    ASSERT_TRUE(first);
    EXPECT_EQ(first->setup().cdpn.digits(), "9040");
    rig.dial_on(out, "777");
    first->hang_up(cause_no_circuit);
    const fake_call_ptr second = twin.call();
    ASSERT_TRUE(second);
    second->send(sig_event_disc{.cause = cause_ie::of(42), .in_band_info = true});
    EXPECT_TRUE(second->closed());
    const fake_call_ptr third = spare.call();
    ASSERT_TRUE(third);
    EXPECT_EQ(third->setup().cdpn.digits(), "9040777");
    EXPECT_EQ(third->setup().cgpn.digits(), "03055510");
    EXPECT_EQ(out->received(), "");
    third->send(sig_event_conn{.cn = party_number::from_text("9040778")});
    EXPECT_EQ(out->last<sig_event_conn>().cn.digits(), "0040778");

    const fake_call_ptr next = rig.bob.dial("0123");
    for (const pbx_phone& gateway : {twin, rig.line, spare}) {
        const fake_call_ptr tried = gateway.call();
        ASSERT_TRUE(tried);
        tried->hang_up(cause_temporary_failure);
    }
    EXPECT_EQ(next->cause(), cause_temporary_failure);

    const fake_call_ptr to_busy = rig.bob.dial("0123");
    rig.line.call()->hang_up(cause_user_busy);
    EXPECT_EQ(to_busy->cause(), cause_user_busy);
    for (const pbx_phone& gateway : {twin, rig.line, spare})
        rig.stack().unregister(gateway.reference);
    EXPECT_EQ(rig.bob.dial("0123")->cause(), cause_no_circuit);
}

// DECT handsets call back like this over H.323.
TEST(pbx_trunk, a_plus_before_the_digits_makes_the_number_international) {
    for (const bool at_once : {true, false}) {
        trunk_office rig("");
        const party_number number(party_number::unknown, "+04940777");
        sig_event_setup setup = pbx_phone::setup_to("");
        setup.cdpn = at_once ? number : party_number(party_number::unknown, "");
        setup.sending_complete = false;
        const fake_call_ptr out = rig.anna.dial(std::move(setup));
        if (!at_once)
            out->send(sig_event_info{.cdpn = number});
        const fake_call_ptr at_line = rig.line.call();
        ASSERT_TRUE(at_line);
        EXPECT_EQ(at_line->setup().cdpn.type(), party_number::international_type);
        EXPECT_EQ(at_line->setup().cdpn.digits(), "4940777");
    }

    // Nothing may be left out of the number: it would then be a colleague's.
    for (const char* digits : {"+", "+20 1"}) {
        office rig;
        sig_event_setup setup = pbx_phone::setup_to("");
        setup.sending_complete = false;
        const fake_call_ptr out = rig.anna.dial(std::move(setup));
        out->send(sig_event_info{.cdpn = party_number(party_number::unknown, digits)});
        EXPECT_EQ(out->cause(), cause_unallocated_number) << digits;
    }

    // After the access code, the line needs the "+" as it was dialled.
    trunk_office rig("");
    sig_event_setup setup = pbx_phone::setup_to("0");
    setup.sending_complete = false;
    const fake_call_ptr out = rig.anna.dial(std::move(setup)), at_line = rig.line.call();
    out->send(sig_event_info{.cdpn = party_number(party_number::unknown, "+4940777")});
    EXPECT_EQ(at_line->last<sig_event_info>().cdpn.digits(), "+4940777");
}

// A SIP provider writes its numbers with a "+", and needs it when somebody calls back. But a number
// filter checks only the digits: with a "+", users could call abroad although 000 is barred.
TEST(pbx_trunk, an_international_number_stays_international_unless_a_filter_applies) {
    for (const bool has_filter : {false, true}) {
        trunk_office rig("");
        rig.define_filter();
        rig.put_user("anna", "10", {has_filter ? "<user filter='local'/>" : "<user/>"});
        sig_event_setup setup = pbx_phone::setup_to("10");
        setup.cgpn = party_number::from_text("+4989777");
        rig.line.dial(std::move(setup));
        sig_event_setup back = pbx_phone::setup_to("");
        back.cdpn = rig.anna.call()->setup().cgpn;
        rig.anna.dial(std::move(back));
        EXPECT_EQ(rig.line.call()->setup().cdpn,
                  party_number::from_text(has_filter ? "4989777" : "I4989777"));
    }
}

TEST(pbx_trunk, the_caller_sees_the_name_that_the_line_has_given) {
    const packet_list name =
        event_to_packet(facility_list(fty_event_name_identification{.name = "Eva"}));
    for (const bool named_later : {false, true}) {
        office rig;
        const pbx_phone line = rig.add_gateway();
        const fake_call_ptr anna = rig.anna.dial("0555"), eva = line.call();
        eva->send(sig_event_alert{.facilities = named_later ? packet_list() : name});
        if (named_later)
            eva->send(sig_event_facility{.facilities = name});
        EXPECT_EQ(anna->last<fty_event_name_identification>().name.view(), "Eva");
        std::ignore = anna->received();
        eva->send(sig_event_conn{.cn = party_number::from_text("556")});
        EXPECT_EQ(anna->received(), "SIG_CONN");

        anna->transfer_to("20");
        const fake_call_ptr bob = rig.bob.call();
        EXPECT_EQ(bob->last<fty_event_name_identification>().name.view(), "Eva");
    }
}

TEST(pbx_trunk, the_line_redirects_a_call_to_another_number_outside) {
    trunk_office rig(trunk_numbers);
    rig.anna.dial("0040777");
    rig.line.call()->send_facility(
        fty_event_diversion_callreroute{.called = {party_number::from_text("9040888")}});
    EXPECT_EQ(rig.line.call()->setup().cdpn.digits(), "9040888");
}

TEST(pbx_trunk, outside_numbers_that_are_forwarded_to_each_other_run_out_of_hops) {
    trunk_office rig("");
    const fake_call_ptr out = rig.anna.dial("0123");
    for (int rounds = 0; rounds < 300 && !out->is_over(); ++rounds)
        rig.line.call()->send_facility(fty_event_diversion_callreroute{
            .called = {party_number::from_text(rounds % 2 ? "123" : "124")}});
    EXPECT_EQ(out->cause(), cause_routing_error);
}

// Anna and somebody at another system forward to each other, and both are busy. The other system
// gives each call all hops again, and doesn't say that it was diverted.
TEST(pbx_trunk, a_call_that_another_system_keeps_sending_back_ends) {
    for (const char* caller : {"510", ""}) {
        trunk_office rig("");
        rig.put_user("anna", "10",
                     {"<user busy-out='1'/>", "<cd type='cfb'><ep e164='0520'/></cd>"});
        rig.anna.dial("20");
        fake_call_ptr last = rig.carol.dial("10");
        for (int rounds = 0; rounds < 100 && rig.line.call(); ++rounds)
            last = rig.line.dial("10", caller);
        EXPECT_EQ(last->cause(), cause_routing_error) << caller;
    }
}

TEST(pbx_trunk, callers_who_look_alike_all_reach_a_hotline_at_another_system) {
    for (const char* caller : {"0777", ""}) {
        trunk_office rig("");
        const pbx_phone other = rig.add_gateway("other", "5");
        for (int waiting = 0; waiting < 40; ++waiting) {
            rig.line.dial("5500", caller);
            EXPECT_TRUE(other.call()) << caller << ": " << waiting;
        }
    }
}

// Anna reaches herself through another office, and connects the two ends.
TEST(pbx_trunk, a_call_without_a_phone_ends) {
    trunk_office rig("");
    const fake_call_ptr out = rig.anna.dial("0510"), to_office = rig.line.call();
    to_office->answer();
    const fake_call_ptr from_office = rig.call_in("10"), in = rig.anna.call();
    in->answer();
    out->transfer_to(*in);
    for (int rounds = 0; rounds < 40 && !to_office->is_over(); ++rounds) {
        fty_party party = from_office->last<fty_event_ct_complete>().redirection;
        party.number.prefix("5"); // the other office's access code for the line
        to_office->send_facility(fty_event_ct_complete{.redirection = party});
    }
    EXPECT_TRUE(to_office->is_over() && from_office->is_over());
}

TEST(pbx_trunk, failing_calls_from_the_line_are_diverted) {
    const struct {
        const char *destination, *dialled;
        bool rings;
        cause_ie cause; // cause with which Bob's phone refuses the call
        const char* fate;
    } cases[] = {
        {"invalid", "77", false, {}, "carol 77"},
        {"busy", "77", false, {}, "1"},
        {"incomplete", "2", false, {}, "carol 2"},
        {"busy", "03055520", false, cause_ie::of(17), "carol 20"},
        {"busy", "20", true, cause_ie::of(17), "carol 20"},
        {"busy", "20", false, {0x85, 0x91}, "17"},
        {"rej", "20", true, cause_ie::of(17), "carol 20"},
        {"rej", "20", false, cause_ie::of(17), "17"},
        {"rej", "20", true, cause_ie::of(21), "21"},
        {"no-resp", "20", false, cause_ie::of(18), "carol 20"},
        {"no-resp", "20", false, cause_ie::of(44), "carol 20"}, // the phone has lost its power
        {"no-resp", "20", true, cause_ie::of(cause_handset_lost), "carol 20"},
        {"no-resp", "20", true, {}, "carol 20"},
        {"no-resp", "40", false, {}, "carol 40"}, // Dave has no phone
    };
    for (const auto& [destination, dialled, rings, cause, fate] : cases) {
        SCOPED_TRACE(lib_string("%s %s %i", destination, dialled, cause.value()));
        trunk_office rig(trunk_numbers, lib_string("<%s e164='30'/>", destination).c_str());
        rig.put_user("dave", "40");
        const fake_call_ptr in = rig.call_in(dialled), at_bob = rig.bob.call();
        if (rings)
            at_bob->alert();
        if (!cause.empty())
            at_bob->send(sig_event_disc{.cause = cause});
        rig.wait(15);
        const fake_call_ptr at_carol = rig.carol.call();
        if (!at_carol) {
            EXPECT_EQ(std::to_string(in->cause()), fate);
            continue;
        }
        const auto& diverted = at_carol->last<fty_event_diverting_leg2>();
        EXPECT_EQ("carol " + std::string(diverted.diverting.number.digits()), fate);
        EXPECT_EQ(at_carol->setup().cgpn.digits(), "0040777");
        at_carol->answer();
        EXPECT_EQ(in->last<sig_event_conn>().cn.digits(), "03055530");
    }
}

// Without a diversion, such a caller would wait in silence until hanging up.
TEST(pbx_trunk, diverts_a_transferred_caller_whom_nobody_answers) {
    for (const bool rings_before : {false, true}) {
        trunk_office rig("", "<no-resp e164='30'/>");
        rig.call_in("10");
        const fake_call_ptr at_anna = rig.anna.call();
        at_anna->answer();
        pbx_connector_api& with_caller = rig.leg_of("anna");
        if (rings_before)
            rig.anna.dial("20");
        else
            at_anna->transfer_to("20");
        const fake_call_ptr at_bob = rig.bob.call();
        at_bob->alert();
        EXPECT_TRUE(!rings_before || transfer(with_caller, rig.leg_of("anna")));
        rig.wait(15);
        EXPECT_TRUE(at_bob->is_over()) << rings_before;
        EXPECT_TRUE(rig.carol.call()) << rings_before;
    }
}

TEST(pbx_trunk, diverts_once_for_each_reason) {
    trunk_office rig("", "<busy e164='30'/><incomplete e164='10'/>");
    const fake_call_ptr in = rig.call_in("20");
    rig.bob.call()->hang_up(cause_user_busy);
    rig.carol.call()->hang_up(cause_user_busy);
    EXPECT_EQ(in->cause(), cause_user_busy);

    rig.call_in("2", false);
    EXPECT_FALSE(rig.anna.call());
    rig.wait(5);
    EXPECT_EQ(rig.anna.call()->last<fty_event_diverting_leg2>().counter, 1);
}

TEST(pbx_trunk, diverts_a_call_if_colleagues_who_forward_to_each_other_are_busy) {
    trunk_office rig("", "<busy e164='30'/>");
    rig.put_user("anna", "10", {"<cd type='cfb'><ep e164='20'/></cd>"});
    rig.put_user("bob", "20", {"<cd type='cfb'><ep e164='10'/></cd>"});
    rig.call_in("10");
    for (const pbx_phone& phone : {rig.anna, rig.bob, rig.anna})
        phone.call()->hang_up(cause_user_busy);
    EXPECT_TRUE(rig.carol.call());
}

// Users divert their calls over the line, until a circle has used up the hops. A diversion by the
// trunk would only begin the next round.
TEST(pbx_trunk, diverts_no_call_that_has_gone_in_circles) {
    trunk_office rig("", "<busy e164='30'/><no-resp e164='30'/>");
    rig.put_user("bob", "20", {"<cd type='cfb'><ep e164='0123'/></cd>"});
    rig.put_user("dave", "40", {"<cd type='cfnr'><ep e164='0123'/></cd>"}); // without a phone
    for (const char* number : {"20", "40"}) {
        sig_event_setup setup = pbx_phone::setup_to(number);
        setup.hops = 1;
        const fake_call_ptr in = rig.line.dial(setup);
        if (const fake_call_ptr at_bob = rig.bob.call())
            at_bob->hang_up(cause_user_busy);
        EXPECT_EQ(in->cause(), cause_routing_error) << number;
    }
}

TEST(pbx_trunk, no_call_from_the_line_returns_to_the_line) {
    trunk_office rig("int-loopback='true'", "<loopback e164='30'/>");
    rig.call_in("0123");
    EXPECT_TRUE(rig.carol.call());
    rig.dial_on(rig.call_in("", false), "0");
    EXPECT_TRUE(rig.carol.call());

    const conversation talk{rig.call_in("10"), rig.anna.call()};
    EXPECT_TRUE(redirect(rig.leg_of("line"), rig.user("anna"), sig_party::from_text("0123")));
    serial_queue_run();
    EXPECT_TRUE(talk.called->closed());
    rig.carol.call()->answer();
    EXPECT_EQ(talk.caller->received(), "SIG_CONN");
    EXPECT_FALSE(rig.line.call());

    rig.configure("int-loopback='true'", "<loopback e164='05'/>");
    EXPECT_EQ(rig.call_in("0123")->cause(), cause_unallocated_number);
}

TEST(pbx_trunk, the_presented_number_prefixes_callers_and_is_looped_back) {
    trunk_office rig("");
    rig.put_user("line", "0",
                 {"<user fake='88'/>", "<device hw='first'/>",
                  "<pseudo type='trunk'><loopback e164='30'/></pseudo>"});
    for (const char* dialled : {"0123", "88123"}) {
        rig.call_in(dialled);
        const fake_call_ptr at_carol = rig.carol.call();
        ASSERT_TRUE(at_carol) << dialled;
        EXPECT_EQ(at_carol->setup().cgpn.digits(), "889040777");
    }
}

// Bob forwards a caller from outside to a mobile.
TEST(pbx_trunk, a_forwarded_call_has_public_numbers) {
    trunk_office rig(trunk_numbers);
    rig.put_user("bob", "20", {"<cd type='cfu'><ep e164='0123'/></cd>"});
    const fake_call_ptr caller = rig.call_in("03055520"), mobile = rig.line.call();
    ASSERT_TRUE(mobile);
    EXPECT_EQ(mobile->setup().cgpn.digits(), "040777");
    EXPECT_EQ(mobile->last<fty_event_diverting_leg2>().diverting.number.digits(), "03055520");
    mobile->send(sig_event_conn{.cn = party_number::from_text("0123")});
    EXPECT_EQ(caller->last<sig_event_conn>().cn.digits(), "0123");

    // People behind another gateway are called through the PBX.
    rig.add_gateway("lab", "6").dial("0123", "612");
    EXPECT_EQ(rig.line.call()->setup().cgpn.digits(), "030555612");
}

TEST(pbx_trunk, a_user_can_call_back_an_outside_party_that_has_forwarded_the_call) {
    trunk_office rig(trunk_numbers);
    rig.line.dial(
        pbx_phone::setup_to("10", facility_list(fty_event_diverting_leg2{
                                      .diverting = {party_number::from_text("9040888")}})));
    EXPECT_EQ(rig.anna.call()->last<fty_event_diverting_leg2>().diverting.number.digits(),
              "0040888");
}

TEST(pbx_trunk, determines_the_caller_presented_to_the_line) {
    const struct {
        const char *attributes, *dialled, *seen, *display, *after_transfer;
    } cases[] = {
        {"", "0123", "10 anna", "anna", "30 carol"},
        {"restricted='1'", "0123", "R10 anna", "anna", " "},
        {"out-cgpn='77' no-name='1'", "0123", "77 ", "", "77 "},
        {"num-name='an' num-prefix='99' out-cgpn='77'", "0123", "99 anna", "anna", "77 carol"},
        {"", "20", "10 anna", "anna", "30 carol"},
        {"diverting='1'", "20", "20 bob", "", "30 carol"},
    };
    for (const auto& [attributes, dialled, seen, display, after_transfer] : cases) {
        SCOPED_TRACE(attributes);
        trunk_office rig(attributes);
        rig.put_user("bob", "20", {"<cd type='cfu'><ep e164='0123'/></cd>"});
        sig_event_setup setup = pbx_phone::setup_to(dialled);
        setup.display = octets("x", 1);
        const fake_call_ptr anna = rig.anna.dial(std::move(setup)), at_line = rig.line.call();
        const std::vector<event> facilities = fty_packets_to_events(at_line->setup().facilities);
        const auto* name = find_facility<fty_event_name_identification>(facilities);
        const party_number& number = at_line->setup().cgpn;
        EXPECT_EQ(lib_string("%s%s %s", number.is_restricted() ? "R" : "", number.digits(),
                             name ? name->name.c_str() : ""),
                  seen);
        EXPECT_FALSE(rig.leg_of("anna").parties().own.number.is_restricted());
        EXPECT_EQ(rig.leg_of("anna").parties().own.h323.utf8(), "anna");
        EXPECT_EQ(byte_view(at_line->setup().display).characters(), display);

        at_line->answer();
        anna->transfer_to("30");
        rig.carol.call()->answer();
        const auto& complete = at_line->last<fty_event_ct_complete>();
        EXPECT_EQ(lib_string("%s %s", complete.redirection.number.digits(),
                             complete.redirection_info.utf8()),
                  after_transfer);
    }
}

TEST(pbx_trunk, presents_its_own_number_if_the_new_caller_has_none) {
    trunk_office rig("out-cgpn='77'");
    const pbx_phone dave = rig.add_phone("dave", "");
    const fake_call_ptr anna = rig.anna.dial("0123"), at_line = rig.line.call();
    at_line->answer();
    anna->send_facility(fty_event_ct_initiate{.name = ucs2_text(u"dave")});
    dave.call()->answer();
    EXPECT_EQ(at_line->last<fty_event_ct_complete>().redirection.number.digits(), "77");
}

// A phone that calls a new party because of a transfer or diversion doesn't always name the party
// that asked for it.
TEST(pbx_trunk, a_withheld_number_stays_withheld_if_no_other_party_is_named) {
    trunk_office rig("diverting='1' out-cgpn='77'");
    const event claims[] = {fty_event_ct_setup{.id = 7}, fty_event_diverting_leg2{.counter = 1}};
    for (const event& claim : claims) {
        std::vector<event> facilities;
        facilities.push_back(claim.clone());
        sig_event_setup setup = pbx_phone::setup_to("0123", std::move(facilities));
        setup.cgpn = party_number::from_text("R10");
        rig.anna.dial(std::move(setup));
        const party_number seen = rig.line.call()->setup().cgpn;
        EXPECT_EQ(seen.digits(), "77") << claim.type()->name;
        EXPECT_TRUE(seen.is_restricted());
    }
}

TEST(pbx_trunk, the_caller_presented_outside_is_not_used_inside) {
    trunk_office rig("out-cgpn='77' no-name='1'");
    rig.put_user("bob", "20", {"<fork e164='0171'/>"});
    const conversation talk = rig.connect(rig.anna, "20", rig.bob);
    EXPECT_EQ(rig.line.call()->setup().cgpn.digits(), "77");
    talk.called->transfer_to("30");
    const fake_call_ptr carol = rig.carol.call();
    EXPECT_EQ(carol->setup().cgpn.digits(), "10");
    EXPECT_EQ(carol->last<fty_event_name_identification>().name.view(), "anna");
}

// The trunk withholds all numbers from outside parties, but not from colleagues.
TEST(pbx_trunk, a_number_withheld_only_outside_is_shown_inside) {
    trunk_office rig("restricted='1'");
    const conversation talk = rig.connect(rig.anna, "0123", rig.line);
    talk.caller->transfer_to("20");
    talk.caller->hang_up();
    rig.bob.call()->hang_up(cause_user_busy);
    const fake_call_ptr again = rig.anna.call();
    again->answer();
    again->transfer_to("30");
    EXPECT_EQ(rig.carol.call()->last<fty_event_ct_setup>().transferring.digits(), "10");
}

TEST(pbx_trunk, each_gateway_gets_the_transferring_user_as_a_restricted_caller) {
    trunk_office rig("diverting='1' restricted='1' no-name='1'");
    const pbx_phone spare = rig.register_phone("second");
    const conversation talk = rig.connect(rig.anna, "20", rig.bob);
    talk.called->transfer_to("0123");
    for (const pbx_phone& gateway : {rig.line, spare}) {
        const fake_call_ptr tried = gateway.call();
        ASSERT_TRUE(tried);
        EXPECT_EQ(tried->setup().cgpn.digits(), "20");
        EXPECT_TRUE(tried->setup().cgpn.is_restricted());
        const std::vector<event> facilities = fty_packets_to_events(tried->setup().facilities);
        EXPECT_FALSE(find_facility<fty_event_ct_setup>(facilities));
        EXPECT_FALSE(find_facility<fty_event_name_identification>(facilities));
        tried->hang_up(cause_no_circuit);
    }
    EXPECT_EQ(talk.called->last<fty_event_ct_initiate_result>().cause, cause_no_circuit);
    EXPECT_FALSE(talk.caller->is_over());
}

TEST(pbx_trunk, its_gateways_are_asked_for_presence_unless_disabled) {
    for (const bool has_none : {false, true}) {
        trunk_office rig(has_none ? "no-subscribe='true'" : "");
        rig.anna.request("0123", fty_event_presence_subscribe{});
        EXPECT_EQ(rig.line.call() == nullptr, has_none);
    }
}

TEST(pbx_trunk, digits_after_the_prefix_dial_a_name) {
    trunk_office rig("num-name='room' num-prefix='3'");
    const pbx_phone room = rig.add_phone("room12", "");
    rig.call_in("312");
    EXPECT_TRUE(room.call());
    EXPECT_EQ(rig.call_in("31")->cause(), cause_unallocated_number);

    const fake_call_ptr slow = rig.call_in("", false);
    EXPECT_EQ(slow->received(), "SIG_SETUP_ACK");
    for (const char* digit : {"3", "1", "2"}) {
        EXPECT_FALSE(room.call());
        rig.dial_on(slow, digit);
    }
    EXPECT_TRUE(room.call());
    rig.dial_on(rig.call_in("3", false), "0");
    EXPECT_TRUE(rig.carol.call());

    room.dial("0123");
    EXPECT_EQ(rig.line.call()->setup().cgpn.digits(), "312");
}

TEST(pbx_trunk, an_early_connect_is_sent_only_once) {
    trunk_office rig("fake-conn='true' auto-hangup='true'");
    const pbx_phone far = rig.add_gateway("far", "8");
    const fake_call_ptr in = rig.call_in("8123"), out = far.call();
    out->send(sig_event_call_proc{});
    EXPECT_EQ(in->received(), "SIG_ALERT");
    out->send(sig_event_progress{});
    EXPECT_EQ(in->received(), "SIG_ALERT");
    out->send(
        sig_event_progress{.media = app_media(channels_command::select), .in_band_info = true});
    EXPECT_EQ(in->received(), "SIG_CONN");
    EXPECT_TRUE(in->last<sig_event_conn>().media.channels);
    out->alert();
    out->answer();
    EXPECT_EQ(in->received(), "");
    EXPECT_TRUE(rig.leg_of("line").state().is(call_state::connected));

    in->send(sig_event_disc{.in_band_info = true});
    run_for(99);
    EXPECT_FALSE(out->is_over());
    run_for(1);
    EXPECT_TRUE(in->closed() && out->closed());
}

// "The number that you have dialled has changed to ..."
TEST(pbx_trunk, does_not_cut_off_an_announcement_that_replaces_the_answer) {
    trunk_office rig("auto-hangup='true'");
    const fake_call_ptr caller = rig.anna.dial("0123");
    rig.line.call()->send(
        sig_event_disc{.cause = cause_ie::of(cause_unallocated_number), .in_band_info = true});
    run_for(100);
    EXPECT_FALSE(caller->is_over());
}

TEST(pbx_trunk, a_call_gets_the_requested_line_or_the_lowest_free_one) {
    trunk_office rig("");
    const auto line_of_call = [&](uint32_t wanted = ~0u) {
        rig.anna.dial(pbx_phone::setup_to(
            "0123", facility_list(fty_event_cp_setup{.park_position = wanted})));
        return rig.leg_of("line").marks().line_index;
    };
    EXPECT_EQ(line_of_call(), 0);
    EXPECT_EQ(line_of_call(2), 2);
    EXPECT_EQ(line_of_call(2), 1);
    EXPECT_EQ(line_of_call(), 3);
    rig.line.call()->hang_up();
    EXPECT_EQ(line_of_call(), 0);
}

TEST(pbx_trunk, returns_a_diversion_to_the_line) {
    trunk_office rig("reroute='1'");
    rig.put_user("bob", "20", {"<cd type='cfu'><ep e164='0123'/></cd>"});
    const fake_call_ptr in = rig.call_in("20");
    EXPECT_EQ(in->last<fty_event_diversion_callreroute>().called.number.digits(), "123");
    EXPECT_EQ(in->received(), "SIG_FACILITY(FTY_DIVERSION_CALLREROUTE)");
    EXPECT_FALSE(rig.line.call());

    rig.define_filter();
    rig.put_user("carol", "30",
                 {"<user cd-filter='local'/>", "<cd type='cfu'><ep e164='00123'/></cd>"});
    EXPECT_EQ(rig.call_in("30")->cause(), cause_outgoing_calls_barred);
}

// Many networks don't offer this service. They refuse the request, or ignore it.
TEST(pbx_trunk, diverts_a_call_itself_if_the_line_does_not) {
    for (const bool refuses : {true, false}) {
        trunk_office rig("reroute='1'");
        rig.put_user("bob", "20", {"<cd type='cfu'><ep e164='0123'/></cd>"});
        const fake_call_ptr in = rig.call_in("20");
        if (refuses)
            in->send_facility(fty_event_diversion_callreroute_result{.error = 1});
        else
            run_for(6 * ticks_per_second);
        const fake_call_ptr out = rig.line.call();
        ASSERT_TRUE(out);
        EXPECT_EQ(out->setup().cdpn.digits(), "123");
        EXPECT_TRUE(find_facility<fty_event_diverting_leg2>(
            fty_packets_to_events(out->setup().facilities)));
        out->answer();
        EXPECT_HAS(in->received(), "SIG_CONN");
    }
}

TEST(pbx_trunk, calls_survive_a_change_but_not_the_deletion_of_the_trunk) {
    trunk_office rig("num-name='b' num-prefix='99'");
    const conversation talk = rig.connect(rig.anna, "0123", rig.line);
    const fake_call_ptr dialling = rig.call_in("9", false);
    rig.put_entry("line", {{"dn", "Outside"}}); // a new name changes no setting of the trunk
    EXPECT_FALSE(dialling->closed());
    rig.configure("");
    EXPECT_TRUE(dialling->closed());
    EXPECT_FALSE(talk.caller->is_over());
    EXPECT_TRUE(mem_client_count_is("pbx_trunk_call", 0));
    const fake_call_ptr later = rig.call_in("20");
    rig.delete_entry("line");
    EXPECT_TRUE(talk.caller->closed() && later->closed());
    EXPECT_TRUE(mem_client_count_is("pbx_trunk_user", 0));
}
