// An endpoint and a gatekeeper of the same vendor.
#include "common/protocol/h323/h225/vendor_block.h"
#include "test/unit/expect_has.h"
#include "test/unit/protocol/h323/channel/channel_rig.h"
#include "test/unit/protocol/h323/h323_stories.h"
#include "test/unit/rig/command_service.h"

using namespace tarv_os;

namespace {

constexpr const char* anna_key = "sixteen or more octets";

class h323_registration : public h323_story {
protected:
    h323_registration() { gatekeeper.password = octets(std::string_view(anna_key)); }

    void lose_all() {
        loses = [](auto&, auto&) { return true; };
    }
    size_t count_in_wire(const char* name) {
        std::string all = wire();
        size_t count = 0;
        for (size_t at = 0; (at = all.find(name, at)) != all.npos; ++at)
            ++count;
        return count;
    }

    // Places a call in each direction. The phone's call is answered and ends by a DISCONNECT, the
    // office's call is refused.
    void call_both_ways(app_line& phone) {
        app_call& caller = phone.dial({.media = app_media(channels_command::proposal)});
        EXPECT_EQ(office.offer().reference, 1u);
        app_call& callee = office.accept();
        callee.send(sig_event_conn{.media = app_media(channels_command::select, 5000)});
        EXPECT_EQ(first_port_of(caller.last<sig_event_conn>().media), 5000);

        app_call& back = office.dial(voice_to("12", 1), with_channel::no);
        app_call& rung = phone.accept(with_channel::no);
        rung.send(sig_event_alert{});
        connections_in_use = mem_client_count_is("h323_socket", 2) ? 1 : 2;
        rung.send(sig_event_rel{.cause = cause_ie::of(cause_user_busy)});
        EXPECT_EQ(back.received(), "SIG_ALERT SIG_REL");

        caller.send(sig_event_disc{.cause = cause_ie::of(cause_normal)});
        EXPECT_EQ(callee.last<sig_event_disc>().cause.value(), cause_normal);
        callee.send(sig_event_rel{});
        for (app_call* side : {&caller, &callee})
            EXPECT_TRUE(side->received_until_release().ends_with("SIG_REL"));
    }

    h323_registrar& gatekeeper = b.add_gatekeeper();
    app_line& office = *gatekeeper.line;
    int connections_in_use = 0;
};

TEST_F(h323_registration, from_discovery_to_unregistration) {
    signaling_config anywhere = anna(anna_key);
    anywhere.addr = {};
    app_line& phone = a.create_line(anywhere);
    a.provider().tune(phone.sig(), {.user_flags = 1});
    phone.send(ras_event_start{octets("hello")});
    phone.listen();
    EXPECT_EQ(wire(), "GRQ GCF RRQ RCF");
    const auto& asked = gatekeeper.last<ras_event_registration>();
    EXPECT_EQ(std::tuple(asked.authenticated, asked.v6, asked.gateway, asked.flags, asked.parameter,
                         asked.product),
              std::tuple(1u, true, false, 1u, octets("hello"), octets("PRODUCT")));
    const auto& up = phone.last<ras_event_registration_up>();
    EXPECT_EQ(std::tuple(up.addr, up.name.utf8(), up.own_peer, up.v6, hex(up.alias)),
              std::tuple(b.addr, "gk", true, true, hex(anywhere.alias)));

    run_for(120 * 45 - 1);
    EXPECT_EQ(wire(), "");
    a.provider().set_user_agent(phone.sig(), "newer");
    run_for(1);
    EXPECT_EQ(wire(), "RRQ RCF");
    EXPECT_EQ(gatekeeper.last<ras_event_update>().data, octets("newer"));

    call_both_ways(phone);
    EXPECT_EQ(wire(), "ARQ ACF SETUP CONNECT SETUP ARQ ACF ALERTING DRQ RELEASE DCF "
                      "DISCONNECT RELEASE DRQ DCF");
    EXPECT_EQ(connections_in_use, 2);

    phone.send(ras_event_unregister{"Moved"});
    EXPECT_EQ(wire(), "URQ UCF");
    EXPECT_EQ(phone.received(), "RAS_REGISTRATION_UP RAS_UNREGISTER_CONFIRM");
    EXPECT_EQ(gatekeeper.received(),
              "RAS_DISCOVERY RAS_REGISTRATION RAS_UPDATE RAS_UNREGISTRATION");
    EXPECT_EQ(a.logged(),
              "EP 0 REGISTRATION-UP(192.0.2.2:1719),GK-ID=gk,H323=anna,E164=12\n"
              "EP 0 REGISTRATION-DN(192.0.2.2:1719),GK-ID=gk,H323=anna,E164=12,Reason=Moved\n");
    const std::string who = lib_string("(192.0.2.1:%u),H323=anna,E164=12\n", asked.port);
    EXPECT_EQ(b.logged(), "GK 0 DISCOVER-IN" + who + "GK 0 DISCOVER-OK" + who + "GK 0 REGISTER-IN" +
                              who + "GK 0 REGISTER-OK" + who + "GK 0 UNREGISTER-IN" + who);
    run_for(200 * ticks_per_second);
    EXPECT_EQ(wire(), "");
}

// A phone that begins to ring first asks its gatekeeper for admission.
TEST_F(h323_registration, a_phone_may_name_its_media_before_its_admission) {
    const std::unique_ptr<module_entity> media = start_module<module_entity>("media", "MEDIA");
    const remembering_rtp::in_use rtp;
    app_line& phone = a.add_line(anna(anna_key));
    for (const h323_phone_kind& kind : h323_phone_kinds) {
        SCOPED_TRACE(kind.name);
        office.call_options = phone.call_options = kind.call_options;
        app_call& caller = office.dial(
            {.reference = 1,
             .media = {channel_rig::own_media(), channels_command::proposal, any_channel}});
        app_call& callee = phone.accept();
        const call_media answer{channel_rig::own_media(), channels_command::select, any_channel};
        callee.send(callee.partner, sig_event_alert{});
        callee.send_media(answer); // arrives before the gatekeeper's answer
        callee.send(sig_event_conn{.media = answer});
        const auto &from = caller.last<sig_event_media_info>(),
                   &to = callee.last<sig_event_media_info>();
        EXPECT_EQ(std::pair(from.remote_port, to.remote_port),
                  std::pair(to.local_port, from.local_port));

        caller.send(sig_event_rel{});
        for (app_call* side : {&caller, &callee}) {
            side->channel.send(channel_event_media_reject{});
            EXPECT_TRUE(side->received_until_release().ends_with("SIG_REL"));
        }
    }
}

TEST_F(h323_registration, over_a_connection_shared_by_all_calls) {
    app_line& own = b.add_line({.addr = ip_addr::v4(203, 0, 113, 1),
                                .mask = ip_addr::v4(255, 255, 255, 255),
                                .voip_type = voip_type::registrar});
    app_line& phone = a.add_line(anna(anna_key, voip_option::ras_over_h225));
    EXPECT_EQ(wire(), "(GRQ) (GCF) (RRQ) (RCF)");
    call_both_ways(phone);
    EXPECT_EQ(wire(), "SETUP CONNECT SETUP ALERTING RELEASE DISCONNECT RELEASE");
    EXPECT_EQ(connections_in_use, 1);

    gatekeeper.line = &own; // this line accepts the next registration
    net.unplug(a.addr);
    net.plug_in(a.addr);
    serial_queue_run();
    EXPECT_EQ(gatekeeper.last<ras_event_unregistration>().reference, 1u);
    EXPECT_EQ(phone.last<ras_event_registration_down>().reason, 1);
    run_for(60 * ticks_per_second);
    phone.dial(voice_to("1"), with_channel::no);
    EXPECT_EQ(own.offer().reference, 2u);
}

TEST_F(h323_registration, an_endpoint_behind_a_nat_is_called_over_its_own_connection) {
    app_line& phone = a.create_line(anna(anna_key));
    a.provider().tune(phone.sig(), {.signaling_address = ip_addr::v4(198, 51, 100, 7)});
    phone.listen();
    EXPECT_TRUE(phone.last<ras_event_registration_up>().keep_connection);
    call_both_ways(phone);
    EXPECT_EQ(connections_in_use, 1);
    EXPECT_TRUE(mem_client_count_is("h323_socket", 2)); // the connection outlives its calls
}

// We close our connection after each call unless the gatekeeper is from the same vendor.
TEST_F(h323_registration, outlasts_a_call_if_another_vendor_wants_the_connection_kept) {
    gatekeeper.password = {};
    loses = [](auto& message, memory_datagram& datagram) {
        if (const auto* own = std::get_if<ras::registration_confirm>(&message.body)) {
            ras::registration_confirm others = *own;
            others.own_data = {};
            others.maintain_connection = true;
            datagram.data = ras_encode(message.number, others);
        }
        return false;
    };
    app_line& phone = a.add_line(anna());
    phone.dial(voice_to("1"), with_channel::no);
    office.accept(with_channel::no).send(sig_event_rel{});
    EXPECT_TRUE(mem_client_count_is("h323_socket", 0));
    EXPECT_EQ(phone.received(), "RAS_REGISTRATION_UP");
}

TEST_F(h323_registration, a_call_signs_its_complete_messages) {
    app_line& phone = a.add_line(anna(anna_key));
    packet sent;
    net.watch_streams = [&](const memory_datagram& d) { sent = d.data; };
    phone.dial(voice_to("1"), with_channel::no);
    net.watch_streams = nullptr;
    sent.drop_head(4);
    const std::string before_hash = bytes("07 0008816b000206 00 60");
    const auto position = static_cast<int>(sent.str().find(before_hash) + before_hash.size());
    const h235_tokens token{.count = 1, .hash_positions = {position}};
    EXPECT_TRUE(token.prove(sent, std::string_view(anna_key)));
    EXPECT_FALSE(token.prove(sent, "another"));
}

TEST_F(h323_registration, a_wrong_password_is_denied) {
    gatekeeper.line = nullptr;
    app_line& phone = a.add_line(anna("guessed"));
    const auto& who = gatekeeper.last<ras_event_discovery>();
    gatekeeper.send(ras_event_discovery_confirm{who.context, who.addr, who.port,
                                                gatekeeper.password, 0, security_id{7}});
    EXPECT_EQ(wire(), "GRQ GCF RRQ RRJ");
    EXPECT_EQ(last_ras<ras::registration_reject>().reason, 11);
    EXPECT_EQ(ras_seen.back().tokens.count, 0); // an attacker could test passwords on a token
    EXPECT_EQ(gatekeeper.received(), "RAS_DISCOVERY RAS_SECURITY_DENIAL");
    EXPECT_EQ(gatekeeper.last<ras_event_security_denial>().id, security_id{7});
    EXPECT_TRUE(b.logged().ends_with(",Reason=Authentication failed\n"));
    EXPECT_EQ(phone.received(), ""); // the phone trusts only signed messages
}

// The gatekeeper uses the key of a registration as long as the registration lasts. To change the
// key, it ends the registration.
TEST_F(h323_registration, a_new_key_is_used_from_the_next_registration) {
    app_line& phone = a.add_line(anna(anna_key));
    constexpr std::string_view new_key = "another sixteen octets";
    phone.send(ras_event_update_key{.key{byte_view(new_key)}});
    call_both_ways(phone);
    phone.forget();
    gatekeeper.password = octets(new_key);
    gatekeeper.send(ras_event_registration_verify{.unregister = true});
    EXPECT_EQ(phone.received(), "RAS_REGISTRATION_DOWN");
    run_for(6 * ticks_per_second);
    EXPECT_EQ(phone.received(), "RAS_REGISTRATION_UP");
}

TEST_F(h323_registration, tls_is_used_if_the_gatekeeper_allows_it) {
    app_line& phone = a.create_line(anna());
    a.provider().tune(phone.sig(), {.allow_tls = true});
    phone.listen();
    const size_t tls_before = a.tls.socket_count();
    phone.dial(voice_to("1"), with_channel::no);
    office.dial(voice_to("12", 1), with_channel::no);
    EXPECT_EQ(wire(), "RRQ RCF ARQ ACF SETUP SETUP");
    EXPECT_EQ(a.tls.socket_count(), tls_before + 2);
}

TEST_F(h323_registration, vendor_data_survive_a_lost_acknowledgement_and_a_new_registration) {
    app_line& phone = a.create_line(anna(anna_key));
    a.provider().tune(phone.sig(), {.enciphered_data = true});
    phone.listen();
    std::string block;
    while (block.size() < 1200)
        block += "clear text ";
    block.resize(1200);
    memory_datagram first_answer;
    const auto register_again = [&] {
        loses = nullptr;
        gatekeeper.send(ras_event_registration_verify{.unregister = true});
        run_for(5 * ticks_per_second);
    };

    for (int registration = 0; registration < 2; ++registration, register_again()) {
        const context_t reference = gatekeeper.last_reference;
        for (const bool up : {true, false}) {
            std::ignore = wire();
            loses = [&, seen = 0](auto&, const memory_datagram& d) mutable {
                EXPECT_LACKS(d.data.str(), "clear text");
                if (++seen == 2)
                    first_answer = d;
                return seen == 4;
            };
            (up ? phone : office)
                .send(ras_event_tarvelonics_data{up ? 0 : reference, packet(block), 9});
            EXPECT_EQ(count_in_wire("DATA"), 4u);
            net.deliver(first_answer); // a late copy doesn't confirm the second part
            run_for(ticks_per_second);
            EXPECT_EQ(count_in_wire("DATA"), 4u);
            const auto& came = (up ? office : phone).last<ras_event_tarvelonics_data>();
            EXPECT_EQ(std::tuple(came.reference, came.cmd, came.data.str()),
                      std::tuple(up ? reference : 0, 9, block));
        }
    }
    for (const char* first_block : {"x", "y"}) { // both blocks have the number 1
        gatekeeper.send(ras_event_tarvelonics_data{gatekeeper.last_reference, packet(first_block)});
        EXPECT_EQ(phone.last<ras_event_tarvelonics_data>().data.str(), first_block);
        register_again();
    }
}

TEST_F(h323_registration, a_disconnected_call_ends_after_30_seconds_without_an_answer) {
    app_call& caller = a.add_line(anna()).dial({.media = app_media(channels_command::proposal)});
    office.accept().send(sig_event_conn{.media = app_media(channels_command::select, 5000)});
    caller.send(sig_event_disc{.cause = cause_ie::of(cause_normal)});
    run_for(30 * ticks_per_second - 1);
    EXPECT_FALSE(caller.received_until_release().ends_with("SIG_REL"));
    run_for(1);
    EXPECT_EQ(caller.received_until_release(), "SIG_REL");
}

TEST_F(h323_registration, a_silent_endpoint_is_polled_and_removed) {
    a.add_line(anna());
    loses = [](auto& message, auto&) {
        return std::holds_alternative<ras::registration_request>(message.body);
    };
    run_for(120 * ticks_per_second);
    EXPECT_TRUE(wire().ends_with("IRQ IRR")); // an answered poll also keeps the registration

    net.unplug(a.addr);
    office.dial(voice_to("12", 1), with_channel::no);
    net.plug_in(a.addr);
    run_for(ticks_per_second);
    EXPECT_TRUE(wire().starts_with("IRQ IRR")); // after a failed call, it is polled at once

    lose_all();
    run_for((120 + 19) * ticks_per_second - 1);
    EXPECT_EQ(count_in_wire("IRQ"), 19u);
    EXPECT_EQ(gatekeeper.received(), "RAS_REGISTRATION");
    run_for(1);
    EXPECT_EQ(gatekeeper.received(), "RAS_UNREGISTRATION");
    EXPECT_HAS(b.logged(), "GK 0 REGISTRATION-LOST(192.0.2.1:");
}

TEST_F(h323_registration, a_silent_gatekeeper_is_replaced_by_the_alternate) {
    signaling_config config = anna();
    config.addr = ip_addr::v4(192, 0, 2, 99);
    config.alt_gk = b.addr;
    app_line& phone = a.add_line(config);
    for (int second = 0; second < 100 && phone.events.empty(); ++second)
        run_for(ticks_per_second);
    EXPECT_EQ(count_in_wire("RRQ"), 20u);
    EXPECT_EQ(phone.last<ras_event_registration_down>().reason, 1);
    run_for(30 * ticks_per_second);
    EXPECT_TRUE(phone.last<ras_event_registration_up>().standby);

    ip_addr asked;
    loses = [&](auto&, const memory_datagram& d) {
        asked = d.to.addr;
        return true;
    };
    run_for(120 * 45 + 21 * ticks_per_second);
    EXPECT_EQ(phone.received(), "RAS_REGISTRATION_DOWN RAS_REGISTRATION_UP RAS_REGISTRATION_DOWN");
    EXPECT_FALSE(last_ras<ras::registration_request>().keep_alive);
    EXPECT_EQ(asked, config.addr); // the first gatekeeper is tried again immediately
    EXPECT_FALSE(last_ras<ras::registration_request>().gatekeeper_id); // "gk" names the alternate
    EXPECT_TRUE(a.logged().ends_with(",Reason=Keep-Alive Failed\n"));
}

TEST_F(h323_registration, can_be_stopped_and_started_again) {
    app_line& phone = a.add_line(anna());
    phone.send(ras_event_stop{});
    run_for(200 * ticks_per_second);
    EXPECT_EQ(wire(), "RRQ RCF URQ UCF");
    EXPECT_EQ(phone.last<ras_event_registration_down>().reason, 2);
    EXPECT_EQ(phone.dial(voice_to("1"), with_channel::no).received(), "SIG_REL");

    gatekeeper.line = nullptr; // the registration is confirmed only after the next stop
    phone.send(ras_event_start{});
    loses = [](auto& message, auto&) { return message.body.index() == 6; };
    phone.send(ras_event_stop{});
    loses = nullptr;
    gatekeeper.send(ras_event_registration_confirm{
        gatekeeper.last<ras_event_registration>().context, 5, &office.sig()});
    EXPECT_EQ(wire(), "RRQ URQ RCF URQ UCF");
    EXPECT_EQ(gatekeeper.last<ras_event_unregistration>().reference, 5u);
}

TEST_F(h323_registration, nothing_is_sent_after_the_registration_has_ended) {
    lose_all();
    app_line& phone = a.add_line(anna("", voip_option::ras_over_h225));
    app_line& waiting = a.add_line(anna());
    phone.send(ras_event_unregister{});
    waiting.send(ras_event_unregister{});
    run_for(200 * ticks_per_second);
    EXPECT_EQ(wire(), "(RRQ) (RCF) RRQ (URQ) (UCF)");
    EXPECT_EQ(waiting.received(), "RAS_UNREGISTER_CONFIRM");
}

TEST_F(h323_registration, a_device_that_stops_ends_all_its_registrations) {
    app_line& phone = a.add_line(anna());
    phone.send(b.provider(), module_event_stop{3});
    EXPECT_EQ(wire(), "RRQ RCF URQ UCF");
    EXPECT_EQ(phone.last<ras_event_registration_down>().reason, 2);
    run_for(5 * ticks_per_second);
    phone.send(a.provider(), module_event_stop{3});
    EXPECT_EQ(wire(), "RRQ RCF URQ UCF");
    EXPECT_EQ(phone.received(), "RAS_REGISTRATION_UP RAS_REGISTRATION_DOWN RAS_REGISTRATION_UP");
}

TEST_F(h323_registration, a_command_from_the_gatekeeper_runs_once) {
    const auto commands = command_service::start("CMD");
    commands->output_of = [](auto&) { return std::vector{std::string(2040, 'o'), {"more"}}; };
    h323_device radio(net, "C", ip_addr::v4(192, 0, 2, 3));
    radio.add_line(anna(anna_key));
    gatekeeper.send(ras_event_non_standard_info{1, octets("info")});
    EXPECT_EQ(gatekeeper.last<ras_event_non_standard_info>().data.size(), 2028u);
    run_for(10 * ticks_per_second);
    EXPECT_EQ(commands->commands, std::vector<std::string>{"info"});
    EXPECT_EQ(commands->stream_count(), 0u);
}

TEST_F(h323_registration, a_command_is_signed_and_cannot_be_replayed) {
    const auto commands = command_service::start("CMD");
    commands->output_of = [](auto&) { return std::vector<std::string>{"ok"}; };
    h323_device radio(net, "C", ip_addr::v4(192, 0, 2, 3));
    memory_datagram order;
    loses = [&](const ras_message& m, const memory_datagram& d) {
        if (std::holds_alternative<ras::info_request>(m.body))
            order = d;
        return false;
    };
    const auto runs_again = [&] {
        const size_t before = commands->commands.size();
        net.deliver(order);
        run_for(ticks_per_second);
        return commands->commands.size() > before;
    };
    radio.add_line(anna(anna_key));
    gatekeeper.send(ras_event_non_standard_info{1, octets("reset")});
    EXPECT_EQ(commands->commands, std::vector<std::string>{"reset"});
    EXPECT_FALSE(runs_again());
    for (const int clock_is_set : {1'000'000'000, -3600}) {
        the_kernel().date += clock_is_set;
        // The first message only makes the device request the time.
        for (const char* answer : {"", "ok"}) {
            gatekeeper.send(ras_event_non_standard_info{1, octets("reset")});
            EXPECT_EQ(gatekeeper.last<ras_event_non_standard_info>().data, octets(answer));
        }
    }

    radio.lines.clear(); // the device restarts without any state
    radio.stop();
    radio.start();
    the_kernel().date += 20;
    radio.add_line(anna(anna_key));
    run_for(30 * ticks_per_second);
    order.to.port = last_ras<ras::registration_request>().ras_address.port;
    EXPECT_FALSE(runs_again());

    gatekeeper.password = {};
    app_line& open = radio.add_line(anna());
    EXPECT_EQ(open.received(), "RAS_REGISTRATION_UP");
    order.to.port = last_ras<ras::registration_request>().ras_address.port;
    order.data = ras_encode(77, ras::info_request{packet("reset")});
    EXPECT_FALSE(runs_again());
    for (app_line& line : radio.lines)
        line.close();
}

// The gatekeeper may call from another of its addresses if it signs the call.
TEST_F(h323_registration, accepts_only_calls_from_its_gatekeeper) {
    app_line& phone = a.add_line(anna(anna_key));
    const uint16_t port = last_ras<ras::registration_request>().call_address.port;
    std::string sent, garbled;
    net.watch_streams = [&](const memory_datagram& d) {
        constexpr uint8_t wrong = 0;
        packet shared = d.data;
        packet_cursor at;
        sent = shared.str();
        shared.read(at, nullptr, static_cast<int>(sent.find("anna"))); // skips to the caller's name
        shared.write(at, &wrong, 1);
        garbled = shared.str();
    };
    sig_event_setup setup = voice_to("12", 1);
    setup.display = octets("anna");
    office.dial(setup, with_channel::no);
    net.watch_streams = nullptr;
    EXPECT_EQ(phone.listener.received(), "SIG_SETUP");

    memory_host& elsewhere = add_unknown_host();
    const std::pair<std::string, const char*> cases[] = {
        {garbled, ""}, {sent, "SIG_SETUP"}, {sent, ""}, {bytes("0300 0007 08 00 62"), ""}};
    for (const auto& [message, received] : cases) {
        memory_peer other(elsewhere);
        ASSERT_TRUE(other.connect({a.addr, port}));
        other.write(message);
        EXPECT_EQ(phone.listener.received(), received);
    }
    EXPECT_EQ(phone.received(), "RAS_REGISTRATION_UP");
}

TEST_F(h323_registration,
       without_a_password_a_private_gatekeeper_may_call_from_any_of_its_networks) {
    h323_device pbx(net, "C", ip_addr::v4(192, 168, 1, 1));
    app_line& at_pbx = *pbx.add_gatekeeper().line;
    signaling_config open = anna();
    open.addr = pbx.addr;
    app_line& phone = a.add_line(open);
    const uint16_t port = last_ras<ras::registration_request>().call_address.port;
    std::string sent;
    net.watch_streams = [&](const memory_datagram& d) { sent = d.data.str(); };
    at_pbx.dial(voice_to("12", 1), with_channel::no);
    net.watch_streams = nullptr;
    EXPECT_EQ(phone.listener.received(), "SIG_SETUP");

    for (const auto& [source, received] : {std::pair(ip_addr::v4(10, 0, 0, 1), "SIG_SETUP"),
                                           {ip_addr::v4(172, 31, 0, 1), "SIG_SETUP"},
                                           {ip_addr::v4(172, 32, 0, 1), ""}}) {
        memory_peer other(net.add_host(lib_string("FROM_%a", source).c_str(), source));
        ASSERT_TRUE(other.connect({a.addr, port}));
        other.write(sent);
        EXPECT_EQ(phone.listener.received(), received);
    }
    phone.send(ras_event_unregister{});
    pbx.registrars.front().send(ras_event_stop{});
    at_pbx.close();
}

// ---- At a gatekeeper of another vendor

class h323_endpoint : public h323_story {
protected:
    app_line& registered() {
        app_line& phone = a.add_line(anna());
        gatekeeper.answer(ras::registration_confirm{.version = 4, .endpoint_id = {u"ep"}});
        std::ignore = wire();
        return phone;
    }

    ras_peer gatekeeper{b.tcp, 1719, {}};
};

TEST_F(h323_endpoint, dials_digit_by_digit) {
    app_line &far = b.add_line({.port = 1720}), &phone = registered();
    app_call& caller = phone.dial(voice_to("1"), with_channel::no);
    const ras::admission_reject more{ras::admission_reject::incomplete_address};
    gatekeeper.answer(more);
    run_for(20 * ticks_per_second);
    caller.send(sig_event_info{.cdpn = number("2")});
    caller.send(sig_event_info{.cdpn = number("3")}); // arrives while the second ARQ is pending
    gatekeeper.answer(more);
    EXPECT_EQ(hex(last_ras<ras::admission_request>().destination),
              hex(h323_aliases(nullptr, "123")));
    gatekeeper.answer(ras::admission_confirm{.destination = {b.addr, 1720}});
    EXPECT_EQ(wire(), "ARQ ARJ ARQ ARJ ARQ ACF SETUP");
    EXPECT_EQ(far.offer().cdpn.digits(), "123");

    gatekeeper.send(8, ras::disengage_request{{{u"ep"}, 2, call_identifier{9}}}); // another call
    EXPECT_EQ(wire(), "DRQ DCF");
    gatekeeper.send(9, ras::disengage_request{{{u"ep"}, 1, caller.its_call()->conf_id}});
    gatekeeper.answer(ras::disengage_confirm{});
    EXPECT_EQ(wire(), "DRQ DCF DRQ RELEASE DCF");
    EXPECT_EQ(caller.received(), "SIG_REL");

    app_call& gives_up = phone.dial(voice_to("1"), with_channel::no);
    gatekeeper.answer(more);
    gives_up.send(sig_event_disc{.cause = cause_ie::of(cause_normal)});
    EXPECT_EQ(gives_up.received(), "SIG_REL");
}

TEST_F(h323_endpoint, an_admission_is_returned_if_the_destination_is_unreachable) {
    app_line& phone = registered();
    const auto is_sent_to = [&](const ip_addr& nobody) {
        app_call& caller = phone.dial(voice_to("1"), with_channel::no);
        run_for(ticks_per_second); // the first ARQ is lost
        gatekeeper.answer(ras::admission_confirm{.destination = {nobody, 1}});
        EXPECT_EQ(caller.last<sig_event_rel>().cause.value(), cause_channel_unavailable);
        return wire();
    };
    // There are no IPv6 sockets.
    EXPECT_EQ(is_sent_to(str::to_ip("2001:db8::1").address), "ARQ ARQ ACF DRQ");
    // The RRQ checks if the phone is still registered.
    EXPECT_EQ(is_sent_to(b.addr), "ARQ ARQ ACF DRQ RRQ");
}

TEST_F(h323_endpoint, a_call_to_a_host_that_is_switched_off_ends_after_ten_seconds) {
    app_line& phone = registered();
    memory_host& host = add_unknown_host();
    event_recorder<> silence; // never accepts the connection
    socket* listener = host.create_socket(socket_type::stream, 0, silence, 0, "OFF", false);
    silence.send(*listener, socket_event_bind{.port = 1720});
    silence.send(*listener, socket_event_listen{});
    const ras::admission_confirm admitted{.destination = {host.addr(), 1720}};
    phone.dial(voice_to("1"), with_channel::no);
    gatekeeper.answer(admitted);
    run_for(10 * ticks_per_second - 1);
    EXPECT_EQ(wire(), "ARQ ACF");
    run_for(1);
    EXPECT_EQ(wire(), "DRQ RRQ"); // the RRQ checks if the phone is still registered

    for (const bool connecting : {false, true}) { // a caller who hangs up needn't wait
        app_call& hangs_up = phone.dial(voice_to("1"), with_channel::no);
        if (connecting)
            gatekeeper.answer(admitted);
        hangs_up.send(sig_event_rel{});
        EXPECT_EQ(wire(), connecting ? "ARQ ACF DRQ" : "ARQ DRQ");
    }
    host.drop(listener);
}

TEST_F(h323_endpoint, all_answers_wait_for_the_admission) {
    app_line& phone = registered();
    app_line& far = b.add_line({.addr = a.addr});
    b.provider().tune(far.sig(),
                      {.remote_port = last_ras<ras::registration_request>().call_address.port});
    far.dial(voice_to("12"), with_channel::no);
    app_call& callee = phone.accept(with_channel::no);
    callee.send(sig_event_alert{});
    callee.send(sig_event_progress{});
    callee.send(sig_event_rel{});
    gatekeeper.answer(ras::admission_confirm{});
    EXPECT_EQ(wire(), "SETUP ARQ ACF ALERTING PROGRESS DRQ RELEASE");
}

TEST_F(h323_endpoint, a_call_without_admission_ends_on_both_sides) {
    app_line& phone = registered();
    app_call& out = phone.dial(voice_to("1"), with_channel::no);
    gatekeeper.answer(ras::admission_reject{2});
    EXPECT_EQ(wire(), "ARQ ARJ RRQ"); // the RRQ checks if the phone is still registered
    EXPECT_EQ(out.last<sig_event_rel>().cause.value(), cause_channel_unavailable);

    app_line& far = b.add_line({.addr = a.addr});
    b.provider().tune(far.sig(),
                      {.remote_port = last_ras<ras::registration_request>().call_address.port});
    app_call& caller = far.dial(voice_to("12"), with_channel::no);
    phone.accept(with_channel::no).send(sig_event_alert{});
    gatekeeper.answer(ras::admission_reject{2});
    EXPECT_EQ(wire(), "SETUP ARQ ARJ RELEASE");
    EXPECT_EQ(caller.last<sig_event_rel>().cause.value(), cause_channel_unavailable);

    app_call& hangs_up = far.dial(voice_to("12"), with_channel::no);
    phone.accept(with_channel::no).send(sig_event_alert{});
    hangs_up.send(sig_event_rel{});
    EXPECT_EQ(wire(), "SETUP ARQ RELEASE DRQ"); // the phone stops ringing
}

// The gatekeeper checks the endpoint identifier, and accepts only positive random numbers.
TEST_F(h323_endpoint, signs_with_the_identifier_that_it_was_given) {
    kernel.random = 0xfffffff0;
    app_line& phone = a.add_line(anna(anna_key));
    const auto answer = [&](const ras_body& body) {
        gatekeeper.send(gatekeeper.take().number, body, {.key = octets(anna_key)});
    };
    const ras::gatekeeper_confirm found{.ras_address = gatekeeper.here, .wants_password = true};
    answer(found);
    EXPECT_EQ(ras_seen.back().tokens.sender.utf8(), "anna");
    answer(ras::registration_confirm{.version = 4, .endpoint_id = {u"ep"}});

    app_line& far = b.add_line({.port = 1720});
    app_call& caller = phone.dial(voice_to("1"), with_channel::no);
    EXPECT_EQ(ras_seen.back().tokens.sender.utf8(), "ep");
    EXPECT_HAS(ras_seen.back().octets.str(), bytes("04 7ffffff0"));
    answer(ras::admission_confirm{.destination = {b.addr, 1720}});
    far.accept(with_channel::no);
    caller.send(sig_event_rel{});
    EXPECT_EQ(caller.received(), "");
    answer(ras::disengage_reject{}); // a reject ends the call like a confirm
    EXPECT_EQ(caller.received(), "SIG_REL");

    gatekeeper.send(9, ras::unregistration_request{}, {.key = octets(anna_key)});
    run_for(5 * ticks_per_second);
    answer(found);
    EXPECT_EQ(ras_seen.back().tokens.sender.utf8(), "anna"); // until it gets the next identifier
}

TEST_F(h323_endpoint, signs_nothing_for_an_unknown_sender) {
    a.add_line(anna(anna_key));
    ras_peer unknown_host(add_unknown_host(), 1719, gatekeeper.other);
    const uint16_t number = gatekeeper.take().number;
    unknown_host.other = {a.addr, last_ras<ras::gatekeeper_request>().ras_address.port};
    unknown_host.send(
        number, ras::gatekeeper_confirm{.ras_address = unknown_host.here, .wants_password = true});
    EXPECT_EQ(wire(), "GRQ GCF");
    // This confirm names the known gatekeeper, so its source counts as the gatekeeper's second
    // address.
    unknown_host.send(
        number, ras::gatekeeper_confirm{.ras_address = gatekeeper.here, .wants_password = true});
    EXPECT_EQ(wire(), "GCF RRQ");
}

TEST_F(h323_endpoint, ignores_commands_of_an_unknown_sender) {
    app_line& phone = registered();
    ras_peer unknown_host(add_unknown_host(), 1719, gatekeeper.other);
    unknown_host.send(1, ras::unregistration_request{});
    unknown_host.send(2, ras::disengage_request{{{u"ep"}}});
    unknown_host.send(3, ras::info_request{packet("reset")});
    unknown_host.send(4, ras::vendor_message{packet(bytes("0300 41"))});
    EXPECT_EQ(wire(), "URQ DRQ IRQ DATA");
    EXPECT_EQ(phone.received(), "RAS_REGISTRATION_UP");
}

// In a script, the clock stands still, so a signed message has the same bytes each time.
TEST_F(h323_endpoint, the_same_message_ends_two_registrations_but_no_later_one) {
    app_line& phone = a.add_line(anna(anna_key));
    const h235_credentials credentials{.key = octets(anna_key)};
    const auto answer = [&](const ras_body& body) {
        gatekeeper.send(gatekeeper.take().number, body, credentials);
    };
    for (const auto& [seconds_later, result] :
         {std::pair(0, "RAS_REGISTRATION_DOWN"), {0, "RAS_REGISTRATION_DOWN"}, {5, ""}}) {
        answer(ras::gatekeeper_confirm{.ras_address = gatekeeper.here, .wants_password = true});
        the_kernel().date += seconds_later;
        answer(ras::registration_confirm{.version = 4, .endpoint_id = {u"ep"}});
        the_kernel().date -= seconds_later;
        EXPECT_EQ(phone.received(), "RAS_REGISTRATION_UP");
        gatekeeper.send(9, ras::unregistration_request{}, credentials);
        EXPECT_EQ(phone.received(), result);
        run_for(5 * ticks_per_second);
    }
}

TEST_F(h323_endpoint, registers_again_after_an_unsigned_unregistration) {
    app_line& phone = a.add_line(anna(anna_key));
    const auto answer = [&](const ras_body& body) {
        gatekeeper.send(gatekeeper.take().number, body, {.key = octets(anna_key)});
    };
    answer(ras::gatekeeper_confirm{.ras_address = gatekeeper.here, .wants_password = true});
    answer(ras::registration_confirm{.endpoint_id = {u"ep"}}); // without a time to live
    gatekeeper.send(9, ras::unregistration_request{});
    EXPECT_EQ(wire(), "GRQ GCF RRQ RCF URQ RRQ");
    EXPECT_EQ(phone.received(), "RAS_REGISTRATION_UP");
    run_for(30 * ticks_per_second);
    EXPECT_EQ(phone.received(), "RAS_REGISTRATION_DOWN");
}

TEST_F(h323_endpoint, leaves_a_gatekeeper_without_tls) {
    app_line& phone = a.create_line(anna());
    a.provider().tune(phone.sig(), {.allow_tls = true});
    phone.listen();
    gatekeeper.answer(ras::registration_confirm{.endpoint_id = {u"ep"}});
    gatekeeper.answer(ras::unregistration_confirm{});
    EXPECT_EQ(wire(), "RRQ RCF URQ UCF");
    EXPECT_EQ(phone.last<ras_event_registration_down>().reason, 3);
    EXPECT_TRUE(a.logged().starts_with("EP 0 REGISTRATION-CANCEL("));
}

TEST_F(h323_endpoint, a_new_key_is_used_from_the_next_gatekeeper) {
    app_line& phone = a.add_line(anna(anna_key));
    constexpr std::string_view new_key = "another sixteen octets";
    phone.send(ras_event_update_key{.key{byte_view(new_key)}});
    const ras::gatekeeper_confirm gcf{.ras_address = gatekeeper.here, .wants_password = true};
    gatekeeper.answer(gcf);
    EXPECT_TRUE(ras_seen.back().proves(std::string_view(anna_key)));
    gatekeeper.send(gatekeeper.take().number,
                    ras::registration_reject{4, 40, {{gatekeeper.here, {u"other"}}}},
                    {.key = octets(anna_key)});
    gatekeeper.answer(gcf);
    EXPECT_TRUE(ras_seen.back().proves(new_key));
}

TEST_F(h323_endpoint, follows_four_redirections) {
    app_line& phone = a.add_line(anna());
    const ras::registration_reject redirection{4, 40, {{gatekeeper.here, {u"other"}}}};
    for (int i = 0; i < 5; ++i)
        gatekeeper.answer(redirection);
    EXPECT_EQ(wire(), "RRQ RRJ RRQ RRJ RRQ RRJ RRQ RRJ RRQ RRJ");
    EXPECT_EQ(last_ras<ras::registration_request>().gatekeeper_id.utf8(), "other");
    EXPECT_EQ(phone.last<ras_event_registration_down>().reason, 256 + 40);
    run_for(2 * ticks_per_second); // a device that is starting retries soon
    gatekeeper.answer(redirection);
    EXPECT_EQ(wire(), "RRQ RRJ RRQ");
}

// An unregistered phone always begins again with its first gatekeeper.
TEST_F(h323_endpoint, turns_to_its_other_gatekeeper_when_refused_or_unregistered) {
    ras_peer standby(add_unknown_host(), 1719, {});
    signaling_config config = anna();
    config.alt_gk = standby.here.ip;
    ip_addr asked;
    loses = [&](const ras_message& message, const memory_datagram& d) {
        if (std::holds_alternative<ras::registration_request>(message.body))
            asked = d.to.addr;
        return false;
    };
    const ras::registration_confirm confirm{
        .version = 4, .endpoint_id = {u"ep"}, .time_to_live = 60};
    const ras::registration_reject reject{4, 0};

    a.add_line(config);
    gatekeeper.answer(reject);
    run_for(2 * ticks_per_second);
    ASSERT_EQ(asked, standby.here.ip);
    standby.answer(confirm);
    standby.send(9, ras::unregistration_request{});
    run_for(5 * ticks_per_second);
    ASSERT_EQ(asked, b.addr);
    gatekeeper.answer(confirm);
    run_for(60 * 45); // the gatekeeper has restarted, and no longer knows the phone
    gatekeeper.answer(reject);
    EXPECT_EQ(asked, standby.here.ip);
}

TEST_F(h323_endpoint, an_endpoint_that_only_discovers_keeps_asking) {
    app_line& scout = a.create_line({.voip_type = voip_type::discovery});
    scout.send(ras_event_start{});
    EXPECT_EQ(hex(last_ras<ras::gatekeeper_request>().aliases),
              hex(h323_aliases(kernel::get_serial_number())));
    gatekeeper.other = {a.addr, last_ras<ras::gatekeeper_request>().ras_address.port};
    gatekeeper.send(ras_seen.back().number,
                    ras::gatekeeper_confirm{.ras_address = gatekeeper.here});
    run_for(ticks_per_second);
    EXPECT_EQ(wire(), "GRQ GCF GRQ");
    EXPECT_EQ(scout.last<ras_event_discovery_confirm>().port, 1719);
}

} // namespace
