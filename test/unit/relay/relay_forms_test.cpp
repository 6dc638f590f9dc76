// The forms of the relay. The rig stores the lines that they write, and configures the relay with
// them.
#include "common/relay/config/interface_options.h"
#include "common/relay/config/interface_reader.h"
#include "common/relay/config/interface_writer.h"
#include "test/unit/expect_has.h"
#include "test/unit/rig/relay_rig.h"

#include <gtest/gtest.h>

namespace tarv_os {
namespace {

TEST(relay_forms, saving_the_number_maps_keeps_all_else_of_an_interface) {
    for (const char* line :
         {"gateway GW1 - /name To%20Town /addr 192.0.2.1:1730 /setup-ack /no-faststart "
          "/suppress-fty "
          "/t38 /media-relay /coder G711A,20,0 /srtp AES128/32 /keying SDES /early-connect "
          "/no-audio-bc",
          "gateway GW1 - /type gk-gw /addr 192.0.2.1 /alt-gk 192.0.2.9 /gk-id town /alias 20:anna "
          "/auth-name a%20b /pwd * /reg-ttl 300",
          "gateway GW1 - /type enum /suffix enum.example",
          "sip GW1 - - /gk-id sip.example /proxy proxy.example /alias 20 /no-video 1 /moh /pcm"}) {
        SCOPED_TRACE(line);
        relay_rig rig({line});
        const std::string before = rig.command("xml-ifs /id GW1");
        EXPECT_EQ(rig.command("submit-maps /save OK /id GW1 /ton n /in 30 /out 030 /map /cgpn-in"),
                  R"(<ifs state="ok"/>)");
        EXPECT_HAS(rig.lines()[0], " /cgpn-in n30->030");
        rig.command("submit-maps /save Cancel /id GW1");
        EXPECT_NE(rig.command("xml-ifs /id GW1"), before) << "Cancel has deleted the maps";
        rig.command("submit-maps /save OK /id GW1");
        EXPECT_EQ(rig.command("xml-ifs /id GW1"), before) << rig.lines()[0];
    }
}

// Some options aren't shown in XML, so read the written line again. Number plans are replaced by
// the maps that they stand for.
TEST(relay_forms, saving_the_number_maps_keeps_each_option_of_an_interface) {
    const std::pair<interface_kind, interface_line (*)(arguments)> kinds[] = {
        {interface_kind::voip, read_gateway_line},
        {interface_kind::phys, read_port_line},
        {interface_kind::sip, read_sip_line}};
    for (const auto& [kind, read_line] : kinds) {
        const auto read = [&](std::string options) {
            options.insert(0, "- IF1 - - -");
            return read_line(lib_tokenize(options.data(), 50).words).own;
        };
        for (const interface_option& option : interface_option::all()) {
            if (!option.is_for(kind) || option.lines == std::string_view("I"))
                continue;
            // Each option accepts at least one of these values.
            for (const char* value : {"on", "2", "192.0.2.1", "enum", "TSIP", "AES128/32", "DTLS",
                                      "open-federation", "G711U"}) {
                const interface_settings own =
                    read(lib_string(" /addr 192.0.2.9 /%s %s", option.name, value));
                const std::string saved =
                    write_interface({own, own.protocol, nullptr, voip_protocol::none},
                                    {.number_maps = ""})
                        .options;
                EXPECT_EQ(option.stored(read(saved)), option.stored(own))
                    << interface_kind_name(kind) << " /" << option.name << ':' << saved;
            }
        }
    }
}

TEST(relay_forms, a_text_is_the_same_after_a_restart) {
    const std::string texts[] = {"Head office",
                                 "a+b & 100%",
                                 "%41%2B",
                                 "\"<x>' {y}",
                                 "/trace",
                                 "M\xc3\xbcller",
                                 "M\xfcller", // in Latin-1
                                 "\xe4\xbd\xa0\xe5\xa5\xbd",
                                 "\xf0\x9f\x93\x9e b",
                                 "[\"",
                                 "#=;,:"};
    const struct {
        const char *line, *form;
        std::vector<const char*> fields;
    } cases[] = {
        {"gateway GW1 -",
         "submit-voip /save OK /id GW1 /prot H323",
         {"name", "gk-id", "auth-name", "stun-srv"}},
        {"gateway GW1 -",
         "submit-voip /save OK /id GW1 /prot SIP /addr 192.0.2.1",
         {"proxy", "local-domain"}},
        {"gateway GW1 -", "submit-voip /save OK /id GW1 /prot SIP /voip-type gw", {"domain=gk-id"}},
        {"sip GW1 - RAB1",
         "submit-sip /save OK /id GW1 /reg H323",
         {"name", "gk-id", "auth-name", "proxy", "local-domain", "stun-srv", "h323",
          "reg.gk-id=gk-id", "reg.auth-name=auth-name", "reg.h323=h323"}},
        {"interface TEL1 - RAB1 !f",
         "submit-phys /save OK /id TEL1 /reg H323 /reg.fty on",
         {"name", "reg.gk-id=gk-id", "reg.auth-name=auth-name", "reg.h323=h323", "reg.grp=grp"}},
    };
    for (const auto& [line, form, fields] : cases) {
        for (const std::string field : fields) {
            for (const std::string& text : texts) {
                const relay_surroundings given;
                const auto port = start_module<fake_signaling>("test_fake_signaling", "TEL1");
                started_relay rig({line}, {});
                const std::string name = field.substr(0, field.find('='));
                rig.command(lib_string("%s /%s %E", form, name, text));
                const std::string shown = rig.command("xml-ifs");
                const std::string expected =
                    lib_string(" %s=\"%s\"", field.substr(field.find('=') + 1),
                               str::xml_escape(str::as_utf8(text)));
                EXPECT_HAS(shown, expected) << rig.lines()[0];
            }
        }
    }
}

// Browsers reject a page with an incomplete character.
TEST(relay_forms, long_texts_of_a_route_end_after_a_whole_character) {
    std::string text = "Ring";
    for (int i = 0; i < 60; ++i)
        text += "\xe4\xbd\xa0";
    relay_rig rig({"gateway GW1 - /addr 192.0.2.1", "gateway GW2 - /addr 192.0.2.2", "route RT0"});
    rig.command(lib_string("submit-route /save OK /GW1 on /in 0 /out 49 /dst GW2 /text %E /name %E "
                           "/uui %E /counter %E /count 5 /dial-to 2000",
                           text, text, text, text));
    rig.command(
        lib_string("submit-cgpn /save OK /rt RT0 /map 0 /in 1 /out 2 /name %E /cgpn on", text));
    const std::string page = rig.command("xml-routes");
    EXPECT_TRUE(str::is_utf8(page)) << rig.lines()[2];
    const std::string begins = text.substr(0, 31);
    for (const char* field : {"text", "name", "uui", "counter", "out=\"2\" name"})
        EXPECT_HAS(page, lib_string("%s=\"%s", field, begins));
    EXPECT_TRUE(str::contains(page, "dial-to=\"2000\"") && str::contains(page, "count=\"5\""));
}

TEST(relay_forms, the_port_of_a_peer_is_kept_with_its_address) {
    relay_rig rig({"gateway GW1 - /addr 192.0.2.1:1730"});
    rig.command("submit-voip /save OK /id GW1 /name Town /prot H323 /addr 192.0.2.1");
    EXPECT_HAS(rig.lines()[0], " /addr 192.0.2.1:1730");
    rig.command("submit-voip /save OK /id GW1 /prot H323 /addr 192.0.2.2");
    EXPECT_LACKS(rig.lines()[0], "1730");
}

TEST(relay_forms, each_map_of_a_route_is_changed_separately) {
    relay_rig rig({"gateway GW1 - /addr 192.0.2.1", "gateway GW2 - /addr 192.0.2.2",
                   "route RT0 /from GW1 /to GW1 1->1,,7->R8 /to GW2 2->2"});
    rig.command("submit-route /save Delete /rt RT0 /map 1");
    EXPECT_EQ(rig.lines()[2], "route RT0 /from GW1 /to TEST 1->1::,,7:->R8,,GW1,,,,");
    rig.command("submit-route /save OK /rt RT0 /map 0 /GW1 on /in 3 /out 1 /dst GW1");
    EXPECT_EQ(rig.lines()[2], "route RT0 /from GW1 /to TEST 3->1::,,7:->R8,,GW1,,,,");
}

TEST(relay_forms, a_phone_is_added_to_a_registrar_with_a_password) {
    relay_rig rig({"gateway GW1 - /type ep /alias 20:anna /pwd *"});
    const std::string password = " pwd=\"********\"";
    EXPECT_HAS(rig.command("xml-ifs /id GW1"), password);
    const std::string page = rig.command(
        "submit-voip /save Apply /id GW1 /prot H323 /voip-type ep /pwd ******** /pwd1 ******** "
        "/e164 20 /h323 anna /alias /e164 21 /alias");
    EXPECT_HAS(page, password);
    EXPECT_TRUE(rig.lines()[0].ends_with(" /alias 20:anna,21:")) << rig.lines()[0];
}

TEST(relay_forms, the_automatic_routes_of_a_port_are_not_added_again_after_a_change) {
    const relay_surroundings given;
    const auto port = start_module<fake_signaling>("test_fake_signaling", "TEL1");
    started_relay rig({"interface TEL1 - RAB1 - /reg H323 /reg.addr 192.0.2.9 /reg.alias 20",
                       "route RT0", "route RT1", "route RT2", "route RT3", "route REG"},
                      {});
    rig.command("submit-route /save OK /rt RT0 /map 0 /TEL1 on /in 0 /out 49 /dst RAB1");
    // RT0 leads from the port to its registration, and RT1 back.
    const std::string page = rig.command("xml-routes");
    EXPECT_TRUE(str::contains(page, "out=\"49\"") && !str::contains(page, "RT2")) << page;
}

TEST(relay_forms, an_old_page_deletes_no_map_that_has_moved_up) {
    relay_rig rig({"gateway GW1 - /addr 192.0.2.1", "gateway GW2 - /addr 192.0.2.2",
                   "route RT0 /from GW1 /to GW2 1->1 2->2 3!->3"});
    const auto maps_left = [&] {
        return rig.lines()[2].substr(strlen("route RT0 /from GW1 /to "));
    };
    rig.command("submit-route /save Delete /rt RT0 /map 1 /in 2 /out 2 /dst GW2");
    const std::string left = maps_left();
    EXPECT_EQ(left, "TEST 1->1::,,,,GW2,,,, 3!->3::,,,,GW2,,,,");
    rig.command("submit-route /save Delete /rt RT0 /map 1 /in 2 /out 2 /dst GW2");
    EXPECT_EQ(maps_left(), left);
    rig.command("submit-route /save Delete /rt RT0 /map 1 /in 3! /out 3 /dst GW2");
    EXPECT_EQ(maps_left(), "TEST 1->1::,,,,GW2,,,,");
    rig.command("submit-route /save Delete /rt RT0 /map 1");
    EXPECT_EQ(maps_left(), "TEST 1->1::,,,,GW2,,,,");
}

TEST(relay_forms, each_of_two_administrators_gets_an_answer) {
    relay_rig rig({"gateway GW1 - /addr 192.0.2.1"});
    event_recorder<> first, second;
    for (event_recorder<>* browser : {&first, &second}) {
        browser->partner = modman::find_serial("R0");
        browser->send(module_event_cmd{.data = packet(" submit-maps /save Apply /id GW1")});
        EXPECT_EQ(browser->received(), "MODULE_CONFIG MODULE_CONFIG MODULE_CONFIG");
    }
    EXPECT_EQ(first.received(), "MODULE_CMD_RESULT");
}

// The page for a new map shows where it is inserted, and the answer shows the new map.
TEST(relay_forms, a_map_is_inserted_before_or_after_another) {
    relay_rig rig({"gateway GW1 - /addr 192.0.2.1", "gateway GW2 - /addr 192.0.2.2",
                   "route RT0 /from GW1 /to GW2 1->1 4->4"});
    EXPECT_HAS(rig.command("submit-route /ins next-map /rt RT0 /map 0"),
               R"(<route id="RT0"><map id="0" dst="GW2"/><src id="GW1"/></route>)");
    const auto insert = [&](const char* where, const char* digit) {
        return rig.command(lib_string("submit-route /save Apply /rt RT0 /map 1 /insert %s /GW1 on "
                                      "/in %s /out %s /dst GW2",
                                      where, digit, digit));
    };
    EXPECT_HAS(insert("prev-map", "2"), R"(<map id="1" in="2")");
    EXPECT_HAS(insert("next-map", "3"), R"(<map id="2" in="3")");
    EXPECT_EQ(rig.lines()[2], "route RT0 /from GW1 /to TEST 1->1::,,,,GW2,,,, 2->2::,,,,GW2,,,, "
                              "3->3::,,,,GW2,,,, 4->4::,,,,GW2,,,,");
}

TEST(relay_forms, a_port_gets_the_maps_of_its_number_plan) {
    const struct {
        const char *fields, *maps;
    } cases[] = {
        {"/maps p2p /p2p.area 30 /p2p.root 555 /p2p.ntl 0 /p2p.intl 00",
         R"(<cgpn-in><map in="" out="00" ton="i"/><map in="" out="0" ton="n"/></cgpn-in>)"
         R"(<cdpn-in><map in="30555" out="" ton="n"/><map in="555" out="" ton="s"/></cdpn-in>)"
         R"(<cgpn-out><map in="00" out="" ton="i" plan="i"/><map in="0" out="" ton="n" plan="i"/>)"
         R"(<map in="" out="555" ton="s" plan="i"/></cgpn-out>)"},
        {"/maps p2mp /p2mp.ntl 0 /msn1 5551 /ext1 11 /msn2 5552 /msn3 5553 /ext3 13",
         R"(<cgpn-in><map in="" out="0" ton="n"/></cgpn-in>)"
         R"(<cdpn-in><map in="5551" out="11" ton="s"/><map in="5553" out="13" ton="s"/></cdpn-in>)"
         R"(<cgpn-out><map in="11" out="5551" ton="s" plan="i"/>)"
         R"(<map in="13" out="5553" ton="s" plan="i"/></cgpn-out>)"},
    };
    for (const auto& [fields, maps] : cases) {
        const relay_surroundings given;
        const auto port = start_module<fake_signaling>("test_fake_signaling", "BRI1");
        started_relay rig({"interface BRI1 - - -"}, {});
        const std::string page =
            rig.command(lib_string("submit-phys /save Apply /id BRI1 %s", fields));
        EXPECT_HAS(page, maps);
    }
}

TEST(relay_forms, an_administrator_creates_two_gateways_and_a_route_between_them) {
    relay_rig rig({"gateway GW1 -", "gateway GW2 -", "route RT0", "route RT1"});
    const std::string first =
        "submit-voip /save OK /id GW1 /prot H323 /voip-type gw /addr 192.0.2.1";
    EXPECT_HAS(rig.command(first + " /pwd secret /pwd1 secert"), "mismatch");
    EXPECT_EQ(rig.vars.value("GW1", "AUTH"), "(none)");
    rig.command(first);
    rig.command(
        "submit-voip /save OK /id GW2 /prot H323 /voip-type gw /addr 192.0.2.2%0A/disabled");
    EXPECT_EQ(rig.command("submit-route /save OK /GW1 on /in 0 /out 49 /dst GW2 /text to%20town"),
              R"(<routes state="ok"/>)");
    rig.command(
        "submit-route /save OK /rt RT0 /map 0 /insert prev-rt /GW1 on /in 09 /dst DISC /cau 21");
    EXPECT_EQ(rig.lines()[2], "route RT0 /from GW1 /to TEST 09->::,,,,DISC:21,,,,");
    EXPECT_EQ(rig.lines()[3], "route RT1 /from GW1 /to TEST 0->49::,,,to+town,GW2,,,,");
    EXPECT_EQ(rig.dial("GW1", "0900")->last<sig_event_disc>().cause.value(), 21);
    rig.dial("GW1", "030");
    EXPECT_EQ(rig.line("GW2").take_call()->setup().cdpn.digits(), "4930");

    const std::vector<std::string> before = rig.lines();
    EXPECT_EQ(
        rig.command("submit-route /save OK /rt RT0 /map 0 /insert next-rt /GW1 on /in 1 /dst GW2"),
        R"(<error text="Too many Routes"/>)");
    rig.command("submit-route /userlevel viewer /save Delete /rt RT0 /map 0");
    EXPECT_EQ(rig.lines(), before);
    rig.command("submit-route /save Delete /rt RT0 /map 0");
    EXPECT_EQ(rig.lines()[2], "route RT0 /from GW1 /to TEST 0->49::,,,to+town,GW2,,,,");
    EXPECT_EQ(rig.lines()[3], "route RT1 ");
    rig.dial("GW1", "0900");
    EXPECT_TRUE(rig.line("GW2").take_call());
}

} // namespace
} // namespace tarv_os
