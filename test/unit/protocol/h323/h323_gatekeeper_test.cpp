// The gatekeeper with endpoints played by the test, and with several users.
#include "common/protocol/h323/h225/vendor_block.h"
#include "common/protocol/h323/ras/vendor_channel.h"
#include "common/protocol/h323/tpkt.h"
#include "test/unit/expect_has.h"
#include "test/unit/protocol/h323/h323_stories.h"

using namespace tarv_os;

namespace {

class h323_gatekeeper : public h323_story {
protected:
    static h235_credentials signed_by(const char16_t* name, const char* key = "secret") {
        return {octets(std::string_view(key)), {name}};
    }
    void log_in(ras_peer& who, const char* name) {
        first.password = octets("secret");
        who.send(1, who.grq(name));
        who.send(2, who.rrq(name), signed_by(u""));
        std::ignore = wire();
    }
    static ras::registration_request keep_alive(const char16_t* identifier) {
        return {.version = 4, .keep_alive = true, .endpoint_id = {identifier}};
    }
    context_t asked(const h323_registrar& user) const {
        return user.last<ras_event_registration>().context;
    }

    h323_registrar& first = b.add_gatekeeper("first");
    app_line& office = *first.line;
    const memory_endpoint gatekeeper{b.addr, 1719};
    ras_peer phone{a.tcp, 2000, gatekeeper};
};

TEST_F(h323_gatekeeper, a_request_goes_to_the_users_that_serve_its_identifier) {
    h323_registrar& second = b.registrars.emplace_back(b.provider(), "second", "old");
    first.line = nullptr;
    const struct {
        const char16_t* wanted;
        const char* offered;
    } cases[] = {{u"", "first 00 second 00 "},
                 {u"first", "first 10 "},
                 {u"branch@second", "second 10 "},
                 {u"old", "second 11 "},
                 {u"mysecond", ""}};
    for (const auto& [wanted, expected] : cases) {
        ras::gatekeeper_request grq = phone.grq("anna");
        grq.gatekeeper_id = {wanted};
        phone.send(1, grq);
        std::string offered;
        for (h323_registrar* user : {&first, &second}) {
            if (user->received().empty())
                continue;
            const auto& e = user->last<ras_event_discovery>();
            offered +=
                lib_string("%s %u%u ", user == &first ? "first" : "second", e.own_id, e.second_id);
            user->send(ras_event_discovery_reject{e.context});
        }
        EXPECT_EQ(offered, expected);
        EXPECT_EQ(wire(), "GRQ"); // no reject without an alternate gatekeeper
    }
}

TEST_F(h323_gatekeeper, refusals_by_all_users_give_one_reject) {
    h323_registrar& second = b.registrars.emplace_back(b.provider(), "second");
    first.line = nullptr;
    const ip_addr other = ip_addr::v4(192, 0, 2, 9);
    const struct {
        ras_event_registration_reject one, two;
        const char* reject;
    } cases[] = {
        {{}, {}, "6"},
        {{.reason = 33}, {}, "33"},
        {{.reason = 267}, {.reason = 33}, "11"},
        {{.silent = true}, {}, ""},
        {{.addr = other, .silent = true}, {.addr = b.addr}, "6 192.0.2.9:1719"},
        {{.reason = 51}, {.silent = true, .reason = 33, .other_role = true}, "51"},
        {{.silent = true, .reason = 33, .other_role = true}, {.reason = 40}, "40"},
        {{.silent = true}, {.reason = 33, .other_role = true}, ""},
        {{.silent = true, .other_role = true}, {.other_role = true}, ""},
    };
    for (auto [one, two, reject] : cases) {
        phone.send(1, phone.rrq("anna"));
        one.context = asked(first);
        first.send(one);
        two.context = asked(second);
        second.send(two);
        std::string answer;
        if (wire() != "RRQ") {
            const auto& rrj = last_ras<ras::registration_reject>();
            answer = lib_string("%u", rrj.reason);
            if (rrj.alternate)
                answer +=
                    lib_string(" %a:%u", rrj.alternate->address.ip, rrj.alternate->address.port);
        }
        EXPECT_EQ(answer, reject);
    }
    EXPECT_HAS(b.logged(), "GK 0 REGISTER-REJ->192.0.2.9(192.0.2.1:2000),H323=anna");
}

TEST_F(h323_gatekeeper, an_endpoint_gets_only_supported_features) {
    const struct {
        uint32_t features;
        bool nat;
        const char* answer;
    } cases[] = {
        {ras_feature::keep_connection | 0x100000, false, "RCF 0"},
        {8, false, "RRJ"},
        {0, true, "RRJ"},
        {ras_feature::keep_connection, true, "RCF 20000"},
    };
    uint16_t port = 3000;
    for (const auto& [features, nat, answer] : cases) {
        ras_peer own(a.tcp, ++port, gatekeeper);
        ras::registration_request rrq = own.rrq("anna");
        rrq.vendor.maker = own_h221_identity;
        rrq.own_data = vendor_block{.features = features}.encode();
        rrq.ras_address.port += nat;
        rrq.time_to_live = 500;
        own.send(1, rrq);
        const ras_message came = own.take();
        const auto* rcf = std::get_if<ras::registration_confirm>(&came.body);
        EXPECT_EQ(rcf ? lib_string("RCF %x", vendor_block::decode(rcf->own_data)->features) : "RRJ",
                  answer);
        EXPECT_TRUE(rcf ? rcf->time_to_live == 120 && rcf->maintain_connection == nat
                        : last_ras<ras::registration_reject>().reason == 16);
    }
}

TEST_F(h323_gatekeeper, a_retransmitted_request_is_confirmed_again_and_a_new_one_starts_over) {
    phone.send(1, phone.rrq("anna"));
    phone.send(1, phone.rrq("anna"));
    phone.send(2, phone.rrq("bob"));
    EXPECT_EQ(wire(), "RRQ RCF RRQ RCF RRQ");
    EXPECT_EQ(last_ras<ras::registration_confirm>().time_to_live, 120u); // the phone named none
    EXPECT_EQ(first.received(), "RAS_REGISTRATION RAS_UNREGISTRATION");
    phone.send(2, phone.rrq("bob"));
    phone.send(3, phone.grq("bob")); // the gatekeeper polls the phone to check if it has restarted
    run_for(10 * ticks_per_second + 1);
    EXPECT_EQ(wire(), "RRQ RCF GRQ IRQ IRQ IRQ IRQ IRQ IRQ IRQ IRQ IRQ IRQ");
    EXPECT_EQ(first.received(), "RAS_REGISTRATION RAS_UNREGISTRATION");
}

TEST_F(h323_gatekeeper, an_endpoint_that_restarts_at_another_port_for_calls_registers_again) {
    ras::registration_request rrq = phone.rrq("anna");
    phone.send(1, rrq);
    ++rrq.call_address.port;
    phone.send(1, rrq);
    phone.send(1, rrq);
    EXPECT_EQ(wire(), "RRQ RCF RRQ RRQ RCF");
    EXPECT_EQ(first.received(), "RAS_REGISTRATION RAS_UNREGISTRATION RAS_REGISTRATION");
}

TEST_F(h323_gatekeeper, a_registration_is_verified) {
    log_in(phone, "anna");
    first.line = nullptr;
    first.send(ras_event_registration_verify{a.addr, 2000});
    const auto& again = first.last<ras_event_registration>();
    EXPECT_EQ(std::tuple(again.verify, again.refreshed, again.authenticated),
              std::tuple(true, 1u, 1u));
    first.send(ras_event_registration_confirm{again.context, 1, &office.sig(), again.alias, true});
    EXPECT_EQ(wire(), "");

    first.send(ras_event_registration_verify{});
    first.send(
        ras_event_registration_confirm{asked(first), 1, &office.sig(), h323_aliases("bob"), true});
    EXPECT_TRUE(b.logged().ends_with(",Reason=Alias changed\n"));
    const uint16_t number = phone.take().number;
    phone.send(number, ras::unregistration_confirm{}); // ignored, because it isn't signed
    std::ignore = first.received();
    phone.send(number, ras::unregistration_confirm{}, signed_by(u"anna"));
    EXPECT_EQ(wire(), "URQ UCF UCF");
    EXPECT_EQ(first.received(), "RAS_UNREGISTRATION");
}

TEST_F(h323_gatekeeper, an_endpoint_stays_if_the_gatekeeper_it_has_named_is_renamed) {
    ras::registration_request rrq = phone.rrq("anna");
    rrq.gatekeeper_id = {u"branch@first"};
    phone.send(1, rrq);
    first.send(ras_event_set_gk_id{"new"});
    phone.send(2, keep_alive(u"00000001"));
    EXPECT_EQ(wire(), "RRQ RCF RRQ RCF");
}

TEST_F(h323_gatekeeper, an_endpoint_can_register_if_the_gatekeeper_gets_the_same_name_again) {
    for (const char* name : {"B\xc3\xbcro", "Administration of the northern towns"}) {
        h323_registrar& named = b.add_gatekeeper(name);
        named.send(ras_event_set_gk_id{name});
        ras_peer own(a.tcp, 3000, gatekeeper);
        ras::registration_request rrq = own.rrq("anna");
        rrq.gatekeeper_id = ucs2_text::from_utf8(name);
        own.send(1, rrq);
        EXPECT_EQ(wire(), "RRQ RCF") << name;
    }
}

TEST_F(h323_gatekeeper, a_user_is_notified_of_an_endpoint_that_left_before_its_confirm) {
    first.line = nullptr;
    phone.send(1, phone.rrq("anna"));
    phone.send(2, phone.rrq("bob"));
    first.send(ras_event_stop{});
    first.send(ras_event_registration_confirm{asked(first) + 1, 4}); // no request has this number
    first.send(ras_event_registration_confirm{asked(first), 5});
    EXPECT_EQ(first.received(), "RAS_REGISTRATION RAS_UNREGISTRATION RAS_STOP_COMPLETE");
    EXPECT_EQ(first.last<ras_event_unregistration>().reference, 5u);
}

TEST_F(h323_gatekeeper, two_users_may_choose_the_same_reference_and_may_stop_first) {
    h323_registrar& second = b.add_gatekeeper("second");
    ras_peer other(a.tcp, 2001, gatekeeper);
    ras::registration_request rrq = other.rrq("bob");
    rrq.gatekeeper_id = {u"second"};
    phone.send(1, phone.rrq("anna"));
    other.send(1, rrq);
    EXPECT_EQ(last_ras<ras::registration_confirm>().endpoint_id.utf8(), "00000002");
    second.send(ras_event_non_standard_info{1, octets("?")});
    const ras_message question = other.take();
    EXPECT_TRUE(std::holds_alternative<ras::info_request>(question.body));
    other.send(question.number, ras::info_response{.endpoint_id = {u"00000002"}});
    EXPECT_EQ(second.last<ras_event_non_standard_info>().data.size(), 0u);

    second.send(ras_event_stop{});
    second.line->close();
    std::ignore = wire();
    other.send(2, ras::admission_request{{{u"00000002"}}});
    other.send(3, ras::unregistration_request{.endpoint_id = {u"00000002"}});
    EXPECT_EQ(wire(), "ARQ ARJ URQ UCF");
}

TEST_F(h323_gatekeeper, an_endpoint_is_unregistered_without_a_user) {
    phone.send(1, phone.rrq("anna"));
    first.send(ras_event_stop{});
    phone.send(2, keep_alive(u"00000001"));
    EXPECT_EQ(wire(), "RRQ RCF RRQ URQ");
}

TEST_F(h323_gatekeeper, limits_the_requests_that_wait_for_its_users) {
    first.line = nullptr;
    std::list<ras_peer> crowd;
    const auto is_offered = [&](bool registration) {
        ras_peer& who = crowd.emplace_back(a.tcp, 3000 + crowd.size(), gatekeeper);
        registration ? who.send(1, who.rrq("anna")) : who.send(1, who.grq("anna"));
        return !first.received().empty();
    };
    const auto refuse = [&](size_t request) {
        const event& asked = first.events[request];
        if (const auto* discovery = asked.as<ras_event_discovery>())
            first.send(ras_event_discovery_reject{discovery->context});
        else if (const auto* registration = asked.as<ras_event_registration>())
            first.send(ras_event_registration_reject{.context = registration->context});
    };
    for (const bool registration : {false, true}) {
        first.forget();
        int waiting = 0;
        while (waiting < 100 && is_offered(registration))
            ++waiting;
        EXPECT_EQ(waiting, 51);
        refuse(0);
        EXPECT_TRUE(is_offered(registration));
        EXPECT_FALSE(is_offered(registration));
        for (size_t request = 1; request < first.events.size(); ++request)
            refuse(request);
    }
}

TEST_F(h323_gatekeeper, admits_32_calls_per_second) {
    phone.send(1, phone.rrq("anna"));
    const auto admitted = [&](uint8_t call) {
        phone.send(call, ras::admission_request{{.endpoint_id = {u"00000001"}, .call_id = {call}}});
        return wire().ends_with("ACF");
    };
    for (uint8_t call = 0; call < 32; ++call)
        EXPECT_TRUE(admitted(call));
    EXPECT_FALSE(admitted(32));
    run_for(ticks_per_second);
    EXPECT_TRUE(admitted(32));
    phone.send(1, ras::bandwidth_request{{{u"00000001"}}, 640});
    EXPECT_EQ(last_ras<ras::bandwidth_confirm>().bandwidth, 640u);

    app_line& caller = a.add_line({.addr = b.addr});
    for (const auto& [call, reference] : {std::pair(5, 1u), {5, 0u}, {0, 0u}}) {
        sig_event_setup setup = voice_to("1");
        setup.call_id = {static_cast<uint8_t>(call)};
        caller.dial(setup, with_channel::no);
        EXPECT_EQ(office.offer().reference, reference);
    }
}

struct h323_gatekeeper_with_two_ports : h323_story {
    h323_gatekeeper_with_two_ports() : h323_story("/ras-port-alt 1819") {}
};

TEST_F(h323_gatekeeper_with_two_ports, answers_from_the_port_that_was_asked) {
    b.add_gatekeeper();
    for (const uint16_t port : {1719, 1819}) {
        ras_peer phone(a.tcp, port + 1000, {b.addr, port});
        phone.send(1, phone.rrq("anna"));
        EXPECT_TRUE(std::holds_alternative<ras::registration_confirm>(phone.take().body));
        EXPECT_EQ(phone.other.port, port);
    }
}

// ---- Unauthenticated senders

TEST_F(h323_gatekeeper, most_discoveries_by_unauthenticated_senders_are_dropped) {
    ras_peer unknown_host(add_unknown_host(), 2000, gatekeeper);
    for (unsigned i = 0; i < 2100; ++i) {
        const auto port = static_cast<uint16_t>(3000 + i);
        net.deliver({{ip_addr::v4(198, 51, 100, 1), port},
                     gatekeeper,
                     ras_encode(1, unknown_host.grq("anna"))});
        std::ignore = wire();
    }
    EXPECT_TRUE(mem_client_count_is("h323_ras_client", 2000));
    log_in(phone, "anna");
    EXPECT_EQ(first.last_reference, 1u);
}

TEST_F(h323_gatekeeper, excess_vendor_data_are_dropped) {
    phone.send(1, phone.rrq("anna"));
    uint16_t number = 1;
    const auto send = [&](char flags, const std::string& payload) {
        phone.send(++number, ras::vendor_message{vendor_channel::with_identifier(
                                 u"00000001", packet(std::string{flags, 9} + payload))});
    };
    send(1, "");
    for (int i = 0; i < 150; ++i)
        send(0, std::string(1800, 'x'));
    send(2, "");
    EXPECT_EQ(office.received(), "");
    send(3, "short");
    EXPECT_EQ(office.last<ras_event_tarvelonics_data>().data.str(), "short");
}

TEST_F(h323_gatekeeper, replayed_messages_neither_register_nor_unregister) {
    first.password = octets("secret");
    ras::registration_request rrq = phone.rrq("anna");
    rrq.vendor.maker = own_h221_identity;
    // The endpoint announces that its address may change.
    rrq.own_data = vendor_block{.features = ras_feature::keep_connection}.encode();
    phone.send(1, phone.grq("anna"));
    phone.send(2, rrq, signed_by(u"anna"));
    phone.send(3, keep_alive(u"00000001"), signed_by(u"anna"));
    EXPECT_EQ(wire(), "GRQ GCF RRQ RCF RRQ RCF");
    const packet overheard = ras_seen[2].octets;

    const memory_endpoint itself{a.addr, 2000};
    net.deliver({itself, gatekeeper, overheard});
    EXPECT_EQ(wire(), "");
    ras_peer unknown_host(add_unknown_host(), 2000, gatekeeper);
    unknown_host.send(1, unknown_host.grq("anna"));
    net.deliver({{unknown_host.here.ip, unknown_host.here.port}, gatekeeper, overheard});
    EXPECT_EQ(wire(), "GRQ GCF RRJ");
    EXPECT_EQ(last_ras<ras::registration_reject>().reason, 11);
    EXPECT_EQ(ras_seen.back().tokens.count, 0); // a token would let the sender test passwords
    EXPECT_EQ(first.received(), "RAS_DISCOVERY RAS_REGISTRATION RAS_DISCOVERY");

    // A new registration shows that the endpoint has restarted.
    phone.send(4, rrq, signed_by(u"anna"));
    EXPECT_EQ(first.received(), "RAS_UNREGISTRATION");
}

TEST_F(h323_gatekeeper, no_other_sender_can_act_for_a_registered_endpoint) {
    log_in(phone, "anna");
    ras_peer neighbour(a.tcp, 2001, gatekeeper), unknown_host(add_unknown_host(), 2000, gatekeeper);
    const ras::unregistration_request urq{.endpoint_id = {u"00000001"}};
    unknown_host.send(3, urq, signed_by(u"anna"));
    neighbour.send(3, urq, signed_by(u"anna", "guessed"));
    neighbour.send(3, urq, signed_by(u"bob"));
    phone.send(3, urq);
    phone.send(3, phone.rrq("anna"));
    phone.send(3, phone.rrq("bob"), signed_by(u"anna", "guessed"));
    EXPECT_EQ(wire(), "URQ URQ URQ URQ RRQ RRQ");
    EXPECT_LACKS(kernel.debug, "fix port");

    phone.send(4, keep_alive(u"00000001"), signed_by(u"anna"));
    // Replays the previous message.
    net.deliver({{a.addr, 2001}, gatekeeper, ras_seen[ras_seen.size() - 2].octets});
    EXPECT_EQ(wire(), "RRQ RCF");
    neighbour.send(5, keep_alive(u"00000001"), signed_by(u"anna")); // Anna's NAT has a new port
    EXPECT_EQ(wire(), "RRQ RCF");
    EXPECT_EQ(neighbour.take().number, 5);
    EXPECT_TRUE(kernel.debug.ends_with("find_client port mismatch 2000 2001\nfix port\n"));
}

TEST_F(h323_gatekeeper, the_other_party_cannot_place_calls_with_an_admission) {
    log_in(phone, "anna");
    const auto admit = [&](uint8_t call, uint16_t reference, bool answers = false) {
        phone.send(3, ras::admission_request{{{u"00000001"}, reference, {}, {call}, answers}},
                   signed_by(u"anna"));
        EXPECT_TRUE(wire().ends_with("ACF"));
    };
    admit(1, 10, true); // to answer the call
    admit(2, 11);
    admit(2, 11); // repeated because the confirm was lost
    admit(3, 12);
    admit(3, 13); // the second branch of call 3
    admit(5, 14);
    admit(5, 14, true); // call 5 came from here, and also rings at another phone

    app_line& caller = a.add_line({.addr = b.addr});
    const auto caller_of = [&](app_line& from, uint8_t call) {
        sig_event_setup setup = voice_to("1");
        setup.call_id = {call};
        from.dial(setup, with_channel::no);
        return office.offer().reference;
    };
    for (const auto& [call, reference] :
         {std::pair(1, 0u), {2, 1u}, {2, 0u}, {3, 1u}, {3, 1u}, {5, 1u}})
        EXPECT_EQ(caller_of(caller, call), reference) << call;

    h323_device c(net, "C", ip_addr::v4(192, 0, 2, 3));
    admit(2, 11); // sent by an attacker, or by a script that plays the call again
    EXPECT_EQ(caller_of(c.add_line({.addr = b.addr}), 2), 0u);
    EXPECT_EQ(caller_of(caller, 2), 1u);
    c.lines.front().close();

    admit(3, 14);                              // the third branch of call 3
    ras_peer gateway(a.tcp, 2001, gatekeeper); // call 4 comes back from this gateway
    gateway.send(1, gateway.rrq("gateway"));
    admit(4, 15);
    for (const auto& [call, reference] : {std::pair(3, 1u), {4, 1u}, {4, 2u}}) {
        if (reference == 2)
            gateway.send(2, ras::admission_request{{{u"00000002"}, 15, {}, {4}}});
        EXPECT_EQ(caller_of(caller, call), reference) << call;
    }
}

// Endpoints of other vendors may call from a second address.
TEST_F(h323_gatekeeper, an_endpoint_of_the_same_vendor_calls_from_its_host_or_signs) {
    first.password = octets("secret");
    h323_device c(net, "C", ip_addr::v4(192, 0, 2, 3));
    const struct {
        h221_identity maker;
        h323_device& caller;
        bool known;
    } cases[] = {{own_h221_identity, c, false}, {own_h221_identity, a, true}, {{}, c, true}};
    for (const auto& [maker, caller, known] : cases) {
        const auto next = static_cast<uint8_t>(first.last_reference + 1);
        ras_peer own(a.tcp, 3000 + next, gatekeeper);
        ras::registration_request rrq = own.rrq("anna");
        rrq.vendor.maker = maker;
        own.send(1, own.grq("anna"));
        own.send(2, rrq, signed_by(u"anna"));
        const ucs2_text identifier = last_ras<ras::registration_confirm>().endpoint_id;
        own.send(3, ras::admission_request{{identifier, 10, {}, {next}}}, signed_by(u"anna"));
        sig_event_setup setup = voice_to("1");
        setup.call_id = {next};
        caller.add_line({.addr = b.addr}).dial(setup, with_channel::no);
        EXPECT_EQ(office.offer().reference, known ? next : 0u);
    }
    for (app_line& line : c.lines)
        line.close();
}

// A call may have several branches, each with its own admission request and SETUP.
TEST_F(h323_gatekeeper, a_copied_setup_does_not_use_the_admission_of_the_next_branch) {
    first.password = octets("secret");
    ras::registration_request rrq = phone.rrq("anna");
    rrq.vendor.maker = own_h221_identity;
    phone.send(1, phone.grq("anna"));
    phone.send(2, rrq, signed_by(u"anna"));
    const auto setup_of = [&](uint16_t reference) {
        const user_user element{.body = h225_body::setup, .version = 5, .call_id = {{7}}};
        return tpkt_framed(q931_writer(q931_type::setup, {.value = reference})
                               .add_user_user(user_user_encode(element, generic_layout::published,
                                                               signed_by(u"anna")))
                               .finish(octets("secret")))
            .str();
    };
    memory_host& elsewhere = add_unknown_host();
    const struct {
        uint16_t branch;
        memory_host& from;
        uint16_t setup;
        context_t caller;
    } cases[] = {{10, a.tcp, 10, 1}, {11, elsewhere, 10, 0}, {12, elsewhere, 12, 1}};
    std::list<memory_peer> callers;
    for (const auto& [branch, from, setup, caller] : cases) {
        phone.send(branch, ras::admission_request{{{u"00000001"}, branch, {}, {7}}},
                   signed_by(u"anna"));
        memory_peer& peer = callers.emplace_back(from);
        ASSERT_TRUE(peer.connect({b.addr, 1720}));
        peer.write(setup_of(setup));
        EXPECT_EQ(office.offer().reference, caller) << branch;
        EXPECT_EQ(office.listener.received(), "SIG_SETUP");
    }
}

TEST_F(h323_gatekeeper, a_datagram_cannot_act_for_an_endpoint_on_a_connection) {
    a.add_line(anna("", voip_option::ras_over_h225 | voip_option::h225_tls));
    ras_peer forger(a.tcp, first.last<ras_event_registration>().port, gatekeeper);
    std::ignore = wire();
    std::ignore = office.received();
    forger.send(1, ras::vendor_message{vendor_channel::with_identifier(
                       u"00000001", packet(std::string_view("\3\1order")))});
    EXPECT_EQ(office.received(), "");
}

TEST_F(h323_gatekeeper, a_password_is_valid_only_for_its_name_and_gatekeeper) {
    h323_registrar& second = b.add_gatekeeper("second");
    first.password = octets("secret");
    const struct {
        const char* name;
        const char16_t* at;
        const char* key;
        uint32_t authenticated;
    } cases[] = {{"anna", u"first", "secret", 1},
                 {"boss", u"first", "secret", 0},
                 {"anna", u"second", "secret", 0},
                 {"anna", u"first", "", 0}};
    uint16_t port = 3000;
    for (const auto& [name, at, key, authenticated] : cases) {
        ras_peer who(a.tcp, ++port, gatekeeper);
        ras::registration_request rrq = who.rrq(name);
        rrq.gatekeeper_id = {at};
        who.send(1, who.grq("anna"));
        who.send(2, rrq, signed_by(u"anna", key));
        const auto& offer = (*at == 'f' ? first : second).last<ras_event_registration>();
        EXPECT_EQ(std::pair(offer.port, offer.authenticated), std::pair(port, authenticated));
    }
}

TEST_F(h323_gatekeeper, a_discovery_under_another_name_blocks_no_endpoint) {
    first.password = octets("secret");
    phone.send(1, phone.grq("boss")); // an attacker can forge the phone's address
    phone.send(1, phone.grq("anna"));
    phone.send(2, phone.rrq("anna"), signed_by(u"anna"));
    EXPECT_EQ(first.last<ras_event_registration>().authenticated, 1u);
}

TEST_F(h323_gatekeeper, a_certificate_proves_only_its_first_name_and_only_if_trusted) {
    const struct {
        const char* certificate;
        const char* first_name;
        bool trusted;
        uint32_t authenticated;
    } cases[] = {{"anna", "anna", true, 2},
                 {"anna", "anna", false, 0},
                 {"anna", "boss", true, 0},
                 {"IP200-0a-0B-0c", "0200000a0b0c", true, 2},
                 {"IP200-0a-0b-0d", "0200000a0b0c", true, 0}};
    for (const auto& [certificate, first_name, trusted, authenticated] : cases) {
        a.tls.certificate_name = certificate;
        a.tls.certificate_trusted = trusted;
        signaling_config config = anna("", voip_option::ras_over_h225 | voip_option::h225_tls);
        config.alias = h323_aliases(first_name);
        alias_list_put_h323(config.alias, "anna");
        EXPECT_EQ(a.add_line(config).received(), "SIG_FACILITY RAS_REGISTRATION_UP");
        EXPECT_EQ(first.last<ras_event_registration>().authenticated, authenticated) << certificate;
    }
}

} // namespace
