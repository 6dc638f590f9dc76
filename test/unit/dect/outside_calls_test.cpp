// Calls between a carrier and a handset: over SIP to a gateway's relay, over H.323 to the trunk of
// the PBX, and through the DECT master to a radio.
#include "test/unit/dect/dect_office.h"
#include "test/unit/expect_has.h"
#include "test/unit/rig/relay_rig.h"

namespace tarv_os {

namespace {

// A SIP provider. A gateway registers there with a password.
struct carrier_device {
    explicit carrier_device(memory_network& net)
        : host(net.add_host("CARRIER", ip_addr::v4(192, 0, 2, 60))),
          module_(start_module<module_entity>("sip", "SIP3", "0 CARRIER")) {
        line.listen();
        registrar.line = &line;
        registrar.password = stack_.protect_password("trunk secret");
    }
    memory_host& host;

private:
    const std::unique_ptr<module_entity> module_;
    voip_provider& stack_ = provider_in(*module_);

public:
    app_line line{stack_, {.voip_type = voip_type::registrar}};
    h323_registrar registrar{stack_, "carrier.example"};
};

struct outside_line : dect_office {
    outside_line() {
        put_line();
        run_for(3 * ticks_per_second);
        before_ = alive();
    }
    ~outside_line() { EXPECT_EQ(alive(), before_); }

    agreeing_party& call_in(const char* number) {
        return dial(carrier.line, {.cgpn = party_number(party_number::international, "4940777"),
                                   .cdpn = party_number(party_number::international, number),
                                   .sending_complete = true,
                                   .reference = carrier.registrar.last_reference});
    }
    fake_call_ptr anna_answers() {
        const fake_call_ptr anna = kitchen.ringing(annas_handset);
        if (!anna)
            fail("the handset doesn't ring");
        anna->alert();
        anna->answer();
        wait(50);
        return anna;
    }

    void put_line() {
        put_entry("line", {{"h323", "line"}, {"e164", "0"}, {"pbx", "<pseudo type='trunk'/>"}});
    }
    void put_users() {
        put_line();
        put_entry("bob", {{"h323", "bob"}, {"e164", "20"}, {"pbx", "<user/>"}});
        put_handset("anna", "10", annas_handset);
        kitchen.subscribe(annas_handset);
        kitchen.locate(annas_handset);
        run_for(180 * ticks_per_second); // until the line and Bob's phone register again
    }

    // Returns the events in the relay's new call records, and keeps the last record.
    std::string recorded_steps() {
        std::string steps;
        const std::string records = relay.recorded();
        for (std::string_view rest = records; !rest.empty();) {
            std::string_view line = record = str::take_line(rest);
            line.remove_prefix(strlen("?event="));
            (steps += str::take_until(line, "&")) += ' ';
        }
        return steps;
    }
    std::string record;

    h323_device gateway{net, "GATEWAY", ip_addr::v4(192, 0, 2, 50)};
    const std::unique_ptr<module_entity> sip_of_gateway =
        start_module<module_entity>("sip", "SIP2", "0 GATEWAY_TCP");
    carrier_device carrier{net};
    started_relay relay{configuration(), {.options = "/cdr-mode all", .voip = "SIP2"}};

private:
    std::vector<std::string> configuration() {
        vars.create("SIP1", "AUTH", -1, "trunk secret", vars_type::password);
        return {"relay_voip VOIP GATEWAY",
                "sip SIP1 - RSIP1 /addr 192.0.2.60 /gk-id carrier.example /alias 4930555 /pwd * "
                "/cgpn-in i49->0 i->00 /cdpn-in i4930555-> "
                "/cgpn-out ->i4930555 /cdpn-out 00->i 0->i49 "
                "/reg H323 /reg.addr 192.0.2.10 /reg.gk-id pbx.example /reg.alias :line",
                "route RT0 /from SIP1 /to RSIP1 ->,,,,RSIP1,i",
                "route RT1 /from RSIP1 /to SIP1 ->,,,,SIP1,i"};
    }

    std::string before_;
};

} // namespace

TEST(outside_calls, reach_a_handset_whose_user_transfers_them) {
    outside_line rig;
    rig.relay.recorded();
    agreeing_party& caller = rig.call_in("493055510");
    const fake_call_ptr anna = rig.anna_answers();
    EXPECT_EQ(anna->setup().cgpn.digits(), "0040777");
    EXPECT_TRUE(rig.talk(*anna, caller));
    EXPECT_EQ(rig.recorded_steps(), "A:Call B:Call Media B:Alert B:Connect ");

    std::ignore = caller.call.received();
    rig.press(*anna, "R20");
    EXPECT_EQ(caller.call.received(), "SIG_FACILITY(FTY_REMOTE_HOLD)");
    agreeing_party& bob = rig.answer(rig.bob);
    EXPECT_TRUE(rig.talk(*anna, bob));
    rig.press(*anna, "R4");
    EXPECT_TRUE(anna->is_over());
    EXPECT_HAS(caller.call.received(), "FTY_REMOTE_RETRIEVE");
    EXPECT_TRUE(rig.talk(caller, bob));
    rig.hangs_up(caller);
    rig.is_over(bob);
    EXPECT_EQ(rig.recorded_steps(), "B:X A:Rel B:Rel ");
    EXPECT_HAS(rig.record, "&dir=out&src_if=SIP1&dst_if=RSIP1&src_cgpn=040777&"
                           "src_cdpn=10&dst_cgpn=040777&dst_cdpn=20&dst_name=bob&");
}

TEST(outside_calls, leave_through_the_trunk) {
    outside_line rig;
    std::string invite;
    rig.net.fate = [&](const memory_datagram& sent) {
        if (sent.to.addr == rig.carrier.host.addr() && invite.empty())
            invite = sent.data.str();
        return datagram_fate::arrives;
    };
    const fake_call_ptr anna = rig.kitchen.dial(outside_line::annas_handset, "0040777");
    agreeing_party& called = rig.answer(rig.carrier.line);
    for (const char* part : {"INVITE sip:+4940777@carrier.example;", "From: \"anna\" <sip:4930555@",
                             "P-Preferred-Identity: \"anna\" <sip:+493055510@"})
        EXPECT_HAS(invite, part);
    EXPECT_TRUE(rig.talk(*anna, called));
    rig.hangs_up(called);
    rig.wait(1000);
    EXPECT_TRUE(anna->is_over());

    const fake_call_ptr again = rig.kitchen.dial(outside_line::annas_handset, "0040777");
    agreeing_party& busy = rig.rings(rig.carrier.line);
    std::ignore = again->received();
    busy.call.send(sig_event_rel{.cause = cause_ie::of(cause_user_busy)});
    rig.is_over(busy);
    EXPECT_EQ(again->last<sig_event_disc>().cause.value(), cause_user_busy);
    rig.wait(1000);
    EXPECT_TRUE(again->is_over());
}

TEST(outside_calls, end_with_their_users) {
    outside_line rig;
    // State of Anna's call; she transfers it to Bob.
    enum moment { rings, talks, consults, has_gone };
    const struct {
        const char* deleted;
        moment when;
        std::string released;
    } cases[] = {
        {"anna", rings, "anna caller "},
        {"anna", talks, "anna caller "},
        {"anna", consults, "anna caller bob "},
        {"anna", has_gone, "anna "},
        {"bob", talks, ""},
        {"bob", consults, "bob "},
        {"bob", has_gone, "anna caller bob "},
        {"line", rings, "anna caller "},
        {"line", talks, "anna caller "},
        {"line", consults, "caller "},
        {"line", has_gone, "anna caller bob "},
    };
    for (const auto& [deleted, when, released] : cases) {
        SCOPED_TRACE(lib_string("%s %u", deleted, when));
        std::vector<std::pair<const char*, agreeing_party*>> phones{
            {"caller ", &rig.call_in("493055510")}};
        const fake_call_ptr anna =
            when == rings ? rig.kitchen.ringing(outside_line::annas_handset) : rig.anna_answers();
        ASSERT_TRUE(anna);
        if (when >= consults) {
            rig.press(*anna, "R20");
            phones.emplace_back("bob ", &rig.answer(rig.bob));
        }
        if (when == has_gone)
            rig.press(*anna, "R4");
        std::ignore = anna->received();

        rig.delete_entry(deleted);
        rig.wait(100);
        std::string over =
            anna->is_over() || str::contains(anna->received(), "SIG_DISC") ? "anna " : "";
        std::vector<agreeing_party*> others;
        for (const auto& [name, phone] : phones) {
            if (str::contains(phone->call.received_until_release(), "SIG_REL")) {
                over += name;
                phone->call.close();
            } else {
                others.push_back(phone);
            }
        }
        EXPECT_EQ(over, released);
        for (agreeing_party* each : others)
            rig.hangs_up(*each);
        rig.wait(1000);
        EXPECT_TRUE(anna->is_over());
        rig.put_users();
    }
}

// A change of Anna's number or name ends her calls, because the DECT master registers her again.
TEST(outside_calls, survive_configuration_changes_of_their_users_and_the_line) {
    outside_line rig;
    const struct {
        const char* what;
        std::function<void()> change;
        bool goes_on = true;
    } cases[] = {
        {"Anna's display name",
         [&] {
             rig.put_entry("anna", {{"dn", "Anna A."}});
         }},
        {"her number",
         [&] {
             rig.put_entry("anna", {{"e164", "11"}});
         },
         false},
        {"her name",
         [&] {
             rig.put_entry("anna", {{"h323", "annette"}});
         },
         false},
        {"the trunk's settings",
         [&] {
             rig.put_entry("line", {{"pbx", "<pseudo type='trunk' restricted='1'/>"}});
         }},
        {"its number",
         [&] {
             rig.put_entry("line", {{"e164", "9"}});
         }},
        {"the gateway's routes", [&] { rig.relay.update(rig.relay.lines()); }},
        {"the DECT master's options",
         [&] { rig.update(std::string(outside_line::master_options) + "/name New"); }},
    };
    for (const auto& [what, change, goes_on] : cases) {
        SCOPED_TRACE(what);
        agreeing_party& caller = rig.call_in("493055510");
        const fake_call_ptr anna = rig.anna_answers();
        change();
        rig.wait(400);
        EXPECT_EQ(rig.talk(*anna, caller), goes_on);
        if (goes_on)
            rig.hangs_up(caller);
        else
            rig.is_over(caller);
        rig.wait(1000);
        EXPECT_TRUE(anna->is_over());
        rig.put_users();
    }
}

} // namespace tarv_os
