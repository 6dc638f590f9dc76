// Calls between two H.323 modules that need no gatekeeper.
#include "common/media/media_channel.h"
#include "common/os/log_events.h"
#include "common/protocol/h323/h450/h450_entity.h"
#include "common/protocol/h323/tpkt.h"
#include "test/unit/expect_has.h"
#include "test/unit/protocol/h323/h323_stories.h"

using namespace tarv_os;

namespace {

class h323_trunk : public h323_story {
protected:
    static constexpr uint64_t all_elements =
        voip_option::send_facilities | voip_option::send_hlc | voip_option::send_subaddress;

    app_line& from = a.add_line({.addr = b.addr, .port = 1720, .options = all_elements});
    app_line& to = b.add_line({.port = 1720, .options = all_elements});

    app_call& dial(sig_event_setup setup = voice_to("12")) {
        return from.dial(std::move(setup), with_channel::no);
    }
    app_call& accept() {
        app_call& callee = to.accept(with_channel::no);
        EXPECT_EQ(callee.received(), "SIG_ACCEPT_COMPLETE");
        return callee;
    }
};

std::string framed(const std::string& digits) {
    return tpkt_framed(packet(bytes(digits))).str();
}

packet q931_facility(const char* digits) {
    return packet(bytes(digits));
}

TEST_F(h323_trunk, a_call_is_dialled_answered_and_released) {
    app_call& caller = dial();
    app_call& callee = accept();
    caller.send(sig_event_info{.cdpn = number("3")}); // digits wait for the SETUP ACK
    caller.send(sig_event_info{.cdpn = number("4")});
    EXPECT_EQ(wire(), "SETUP");

    callee.send(sig_event_setup_ack{});
    EXPECT_EQ(callee.last<sig_event_info>().cdpn.digits(), "34");
    caller.send(sig_event_info{.cdpn = number("5")});
    EXPECT_EQ(callee.last<sig_event_info>().cdpn.digits(), "5");
    callee.send(sig_event_call_proc{});
    callee.send(sig_event_alert{.in_band_info = true});
    callee.send(sig_event_conn{.cn = number("12345"), .display = octets("Bob")});
    EXPECT_EQ(wire(), "SETUP-ACK INFO INFO CALL-PROC ALERTING CONNECT");
    EXPECT_EQ(caller.received(), "SIG_SETUP_ACK SIG_CALL_PROC SIG_ALERT SIG_CONN");
    EXPECT_EQ(callee.received(), "SIG_INFO SIG_INFO SIG_CONN_ACK");
    EXPECT_TRUE(caller.last<sig_event_alert>().in_band_info);
    EXPECT_EQ(caller.last<sig_event_conn>().cn.digits(), "12345");
    EXPECT_EQ(callee.its_call()->call_id, caller.its_call()->call_id);

    caller.send(sig_event_info{.keypad = octets("7")});
    callee.send(sig_event_info{.display = octets("hello")});
    EXPECT_FALSE(caller.last<sig_event_info>().keypad); // received elements are never sent back
    callee.send(sig_event_user_info{octets("\x04text")});
    caller.send(sig_event_status_inq{});
    EXPECT_EQ(wire(), "INFO INFO USER-INFO STATUS-ENQ STATUS");
    EXPECT_EQ(hex(last(q931_type::status).first(q931_ie::h323_call_state)), "0a");
    EXPECT_EQ(caller.received(), "SIG_INFO SIG_USER_INFO SIG_STATUS");

    caller.send(sig_event_disc{.cause = cause_ie::of(cause_normal), .display = octets("bye")});
    EXPECT_EQ(wire(), "RELEASE");
    EXPECT_EQ(caller.received(), "SIG_REL");
    EXPECT_EQ(callee.received(), "SIG_INFO SIG_REL");
    EXPECT_EQ(callee.last<sig_event_rel>().cause.value(), cause_normal);
    EXPECT_EQ(callee.last<sig_event_rel>().display, octets("bye"));
    EXPECT_TRUE(mem_client_count_is("h323_socket", 0));
}

TEST_F(h323_trunk, a_setup_arrives_with_all_its_elements) {
    const sig_event_setup sent{.bc = {0x88, 0x90},
                               .cgpn = number("R555"),
                               .cdpn = number("12"),
                               .cgps = number("1"),
                               .cdps = number("2"),
                               .sending_complete = true,
                               .source_email = {u"anna"},
                               .dest_email = {u"bob"},
                               .user_user = octets("\x04note"),
                               .llc = octets("\x88\x90"),
                               .hlc = octets("\x91\x81"),
                               .display = octets("Anna"),
                               .facilities = {{q931_facility("91a100")}},
                               .extra_data = packet("own"),
                               .progress = packet(bytes("8083")),
                               .conf_id = call_identifier{1},
                               .call_id = call_identifier{2},
                               .media = {.channel = any_channel},
                               .signal = {0x40},
                               .src_url = "h323:anna@a.example",
                               .dst_url = "h323:bob@b.example"};
    dial(sent);
    const auto values = [](const sig_event_setup& e) {
        return std::tuple(e.bc, e.cgpn, e.cdpn, e.cgps, e.cdps, e.sending_complete, e.source_email,
                          e.dest_email, e.user_user, e.llc, e.hlc, e.display, hex(e.facilities[0]),
                          hex(e.extra_data), hex(e.progress), e.conf_id, e.call_id, e.media.channel,
                          e.signal, e.src_url, e.dst_url, e.hops);
    };
    EXPECT_EQ(values(to.offer()), values(sent));
    EXPECT_EQ(std::pair(to.offer().addr, to.offer().addr2), std::pair(b.addr, a.addr));
    EXPECT_EQ(last_element(q931_type::setup).presentation, 1);
    EXPECT_FALSE(last_element(q931_type::setup).hop_count); // sent only to the same vendor

    // Other devices may write the numbers only in the user-user element.
    const user_user element{.body = h225_body::setup,
                            .version = 5,
                            .source = {"555"},
                            .destination = {"12"},
                            .presentation = 1};
    memory_peer phone(add_unknown_host());
    ASSERT_TRUE(phone.connect({b.addr, 1720}));
    phone.write(tpkt_framed(q931_writer(q931_type::setup, {.value = 1})
                                .add_user_user(user_user_encode(element, generic_layout::published))
                                .finish())
                    .str());
    EXPECT_EQ(lib_string("%n calls %n", to.offer().cgpn, to.offer().cdpn), "R555 calls 12");
}

TEST_F(h323_trunk, a_value_that_does_not_fit_loses_only_itself) {
    dial({.cdpn = party_number(0x80, "12A"),
          .dest_email = {std::u16string(300, u'x')},
          .user_user = octets("\0", 1), // needed in a call without media
          .display = octets(std::string(300, 'd')),
          .src_url = ""});
    const sig_event_setup& offer = to.offer();
    EXPECT_EQ(offer.cdpn.digits(), "12A");
    EXPECT_EQ(offer.dest_email.size(), 256u);
    EXPECT_FALSE(offer.user_user || offer.display || offer.src_url);
    EXPECT_EQ(offer.media.channel, 0);
    EXPECT_TRUE(last_element(q931_type::setup).call_independent);
    EXPECT_FALSE(last_element(q931_type::setup).has_media);
}

TEST_F(h323_trunk, a_call_without_a_destination_is_released_with_cause_44) {
    const auto with = [](auto change) {
        sig_event_setup setup = voice_to("12");
        change(setup);
        return setup;
    };
    for (const sig_event_setup& setup : {
             with([](auto& e) { e.media.channel = 0; }),
             with([](auto& e) { e.addr = ip_addr::v4(192, 0, 2, 99); }),
             with([](auto& e) { e.addr = str::to_ip("2001:db8::1").address; }), // no IPv6 sockets
         }) {
        app_call& caller = dial(setup);
        EXPECT_EQ(caller.received() + wire(), "SIG_REL");
        EXPECT_EQ(hex(caller.last<sig_event_rel>().cause.view()), "84ac");
    }
    // A line without a peer can't place calls.
    EXPECT_EQ(to.dial(voice_to("12"), with_channel::no).received(), "SIG_REL");
}

// After cause 44, each system of a circle would try its next route, and so begin the next round.
TEST_F(h323_trunk, a_call_that_has_gone_in_circles_is_released_with_a_cause_without_retries) {
    sig_event_setup setup = voice_to("12");
    setup.hops = 2;
    app_call& caller = dial(setup);
    EXPECT_EQ(caller.received() + wire(), "SIG_REL");
    EXPECT_FALSE(cause_in_failure_set(caller.last<sig_event_rel>().cause, failure_causes::all));
}

TEST_F(h323_trunk, only_devices_of_the_same_vendor_get_hops_and_vendor_operations) {
    h323_device loop(net, "LOOP", ip_addr::v4(127, 0, 0, 1));
    app_line& self = loop.add_line({.addr = loop.addr, .port = 1720, .options = all_elements});
    const auto apdu = [](int32_t kind) {
        packet made(bytes("60 00 01 00 00 00 00 01 65"));
        made.set_sort_key(kind);
        return made;
    };
    sig_event_setup setup = voice_to("12");
    setup.hops = 10;
    setup.extra_ie = {7};
    setup.facilities = {{apdu(h450_standard_key), apdu(h450_vendor_key), apdu(facility_event_key)}};

    dial(setup);
    EXPECT_EQ(std::tuple(to.offer().hops, to.offer().extra_ie.length, to.offer().facilities.size()),
              std::tuple(64, 0, 1u));
    self.dial(setup, with_channel::no);
    EXPECT_EQ(
        std::tuple(self.offer().hops, self.offer().extra_ie.length, self.offer().facilities.size()),
        std::tuple(8, 1, 2u));
}

TEST_F(h323_trunk, qsig_is_carried_in_its_tunnel) {
    from.call_options = to.call_options = call_option::annex_m1;
    sig_event_setup setup = voice_to("12");
    setup.facilities = {{q931_facility("9faa")}};
    app_call& caller = dial(setup);
    EXPECT_FALSE(last(q931_type::setup).has(q931_ie::facility));
    EXPECT_EQ(hex(last_element(q931_type::setup).qsig[0]), "08020001051c029faa7003803132");
    EXPECT_EQ(hex(to.offer().facilities[0]), "9faa");

    accept().send(sig_event_alert{.notify = {{packet("\x80")}}});
    EXPECT_EQ(hex(last_element(q931_type::alerting).qsig[0]), "0802800101270180");
    EXPECT_EQ(hex(caller.last<sig_event_alert>().notify[0]), "80");
}

TEST_F(h323_trunk, tones_after_a_disconnect_are_announced_by_progress) {
    app_call& caller = dial();
    app_call& callee = accept();
    callee.send(sig_event_conn{});
    callee.send(sig_event_disc{.cause = cause_ie::of(cause_user_busy), .in_band_info = true});
    EXPECT_EQ(wire(), "SETUP CONNECT PROGRESS");
    EXPECT_EQ(caller.received(), "SIG_CONN SIG_DISC");
    EXPECT_EQ(caller.last<sig_event_disc>().cause.value(), cause_user_busy);
    EXPECT_TRUE(caller.last<sig_event_disc>().in_band_info);
}

// The media answer may come before alerting, and SIG_CONN doesn't repeat it.
TEST_F(h323_trunk, early_media_may_be_the_first_answer) {
    app_call& caller = from.dial({.media = app_media(channels_command::proposal)});
    app_call& callee = to.accept();
    callee.send(sig_event_progress{.media = app_media(channels_command::select, 5000)});
    EXPECT_TRUE(wire().starts_with("SETUP CALL-PROC PROGRESS")); // H.245 messages follow
    callee.send(sig_event_conn{});
    EXPECT_EQ(first_port_of(caller.last<sig_event_progress>().media), 5000);
    EXPECT_HAS(caller.received(), "SIG_CONN");
}

// A PBX passes on the media that a phone names in CALL PROCEEDING, but not the message itself.
TEST_F(h323_trunk, a_reply_to_media_before_the_first_answer_arrives_later) {
    app_call& caller = from.dial({.media = app_media(channels_command::proposal)});
    app_call& callee = to.accept();
    callee.send(sig_event_channels{app_media(channels_command::proposal, 5000)});
    EXPECT_EQ(first_port_of(caller.last<sig_event_channels>().media), 5000);
    caller.send(sig_event_channels{app_media(channels_command::proposal, 6000)});
    callee.send(sig_event_alert{});
    EXPECT_EQ(first_port_of(callee.last<sig_event_channels>().media), 6000);
}

TEST_F(h323_trunk, the_options_of_the_call_decide_how_h245_is_carried) {
    using namespace call_option;
    constexpr uint32_t slow = h245_tunneling | no_efc, fast = h245_tunneling | faststart;
    const struct {
        uint32_t options;
        bool symmetric, refused; // symmetric operation requested; fast start refused
        size_t carried;          // number of H.245 messages in the CONNECT
        bool connects;           // H.245 gets its own connection
    } cases[] = {
        {slow, false, true, 2, false},
        {slow | h245_apart, false, true, 0, false},
        {slow | h245_after_conn, false, false, 2, false},
        {fast, true, false, 0, false},
        {fast | h245_after_conn, false, false, 0, false},
        {0, false, true, 0, true},
        {h245_after_conn, false, false, 0, false},
    };
    bool connects = false;
    const auto watch = net.watch_streams;
    net.watch_streams = [&](memory_datagram& sent) {
        if (sent.from.port == 1720 || sent.to.port == 1720)
            watch(sent);
        else
            connects = true;
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.options);
        from.call_options = to.call_options = c.options;
        connects = false;
        from.dial({.media = app_media(channels_command::proposal)});
        to.accept().send(sig_event_conn{.media = app_media(channels_command::select, 5000)});
        const h323_media_message answer = last_element(q931_type::connect).media;
        EXPECT_EQ(last_element(q931_type::setup).media.symmetric_operation, c.symmetric);
        EXPECT_EQ(answer.fast_connect_refused, c.refused);
        EXPECT_EQ(answer.h245.size(), c.carried);
        EXPECT_EQ(connects, c.connects);
    }
    net.watch_streams = watch;
}

// ---- Offers

TEST_F(h323_trunk, the_first_listener_to_accept_gets_the_call) {
    app_call second;
    second.interface = to.partner;
    second.partner = to.sig().create_call(second, 0, 0, "LISTEN", false);
    second.send(sig_event_listen{});
    app_call& caller = dial();
    caller.send(sig_event_facility{.facilities = {{q931_facility("91")}}});
    EXPECT_EQ(second.last<sig_event_setup>().media.command, channels_command::select);

    EXPECT_EQ(to.accept(with_channel::no).received(), "SIG_ACCEPT_COMPLETE SIG_FACILITY");
    app_call& late = to.new_call(with_channel::no);
    second.send(sig_event_accept{.taker = late.its_call()});
    EXPECT_EQ(late.received(), "SIG_ACCEPT_COMPLETE SIG_REL");
    EXPECT_TRUE(late.last<sig_event_accept_complete>().cancelled);

    app_call& refused = dial(); // released when no listener is left
    to.listener.send(sig_event_accept{.cause = cause_ie::of(cause_user_busy)});
    EXPECT_EQ(refused.received(), "");
    second.send(sig_event_listen_cancel{});
    EXPECT_EQ(refused.received(), "SIG_REL");
    second.close();
}

TEST_F(h323_trunk, accepting_an_ended_call_returns_its_cause) {
    dial().send(sig_event_rel{.cause = cause_ie::of(cause_answered_elsewhere)});
    app_call& callee = to.accept();
    EXPECT_EQ(callee.received_until_release(), "SIG_ACCEPT_COMPLETE SIG_REL");
    EXPECT_EQ(callee.last<sig_event_rel>().cause.value(), cause_answered_elsewhere);
}

TEST_F(h323_trunk, closing_a_call_object_early_ends_its_call) {
    const std::pair<event, const char*> phases[] = {{sig_event_alert{}, "ALERTING"},
                                                    {sig_event_conn{}, "CONNECT"}};
    for (const auto& [answer, message] : phases)
        for (const bool by_caller : {true, false}) {
            app_call &caller = dial(), &callee = accept();
            callee.send(answer.clone());
            (by_caller ? caller : callee).close();
            EXPECT_EQ(wire(), lib_string("SETUP %s RELEASE", message));
            const app_call& left = by_caller ? callee : caller;
            EXPECT_EQ(left.last<sig_event_rel>().cause.value(), cause_normal);
        }
    // A caller that closes after its release must not send a second one.
    app_call &caller = dial(), &callee = accept();
    caller.send(caller.partner, sig_event_rel{});
    caller.close();
    EXPECT_EQ(wire(), "SETUP RELEASE");
    EXPECT_EQ(callee.received(), "SIG_REL");
}

TEST_F(h323_trunk, data_too_large_for_any_message_still_end_the_call) {
    packet operation(std::string(70000, 'x'));
    operation.set_sort_key(h450_standard_key);
    packet_list facilities;
    facilities.add(operation);
    for (const bool connects : {true, false}) {
        app_call &caller = dial(), &callee = accept();
        callee.send(connects ? event(sig_event_conn{.facilities = facilities})
                             : sig_event_rel{cause_ie::of(cause_user_busy), {}, {}, facilities});
        EXPECT_EQ(wire(), "SETUP RELEASE");
        EXPECT_EQ(caller.last<sig_event_rel>().cause.value(),
                  connects ? cause_channel_unavailable : cause_user_busy);
        EXPECT_EQ(callee.received(), "SIG_REL");
    }
    sig_event_setup setup = voice_to("12");
    setup.facilities = facilities;
    EXPECT_EQ(from.dial(setup, with_channel::no).received(), "SIG_REL");
}

// ---- Timers

TEST_F(h323_trunk, a_setup_without_answer_ends_after_24_seconds) {
    app_call& caller = from.dial({.media = app_media(channels_command::proposal)});
    run_for(1199);
    EXPECT_EQ(wire(), "SETUP");
    run_for(1);
    EXPECT_EQ(wire(), "RELEASE");
    EXPECT_EQ(caller.received_until_release(), "LOG_ERROR SIG_REL");
    EXPECT_EQ(caller.last<log_event_error>().message, "Signaling Timeout(1->33)");
    EXPECT_EQ(caller.last<sig_event_rel>().cause.value(), cause_channel_unavailable);
}

TEST_F(h323_trunk, each_digit_extends_the_wait_by_two_minutes) {
    app_call& caller = dial();
    accept().send(sig_event_setup_ack{});
    run_for(5999);
    caller.send(sig_event_info{.cdpn = number("3")});
    run_for(5999);
    EXPECT_EQ(caller.received(), "SIG_SETUP_ACK");
    run_for(1);
    EXPECT_EQ(caller.last<sig_event_rel>().cause.value(), cause_invalid_number);
}

TEST_F(h323_trunk, a_call_stops_waiting_for_a_channel_that_has_closed) {
    app_call& caller = from.dial(voice_to("12")); // the SETUP waits for the caller's media
    EXPECT_EQ(wire(), "");
    caller.send(sig_event_rel{});
    EXPECT_EQ(caller.received_until_release(), "SIG_REL");
}

TEST_F(h323_trunk, a_call_without_media_continues_without_its_channel) {
    app_call& caller = from.dial(voice_to("12"));
    caller.send(sig_event_channels{});
    EXPECT_EQ(caller.channel.received(), "PH-DEACTIVATE");
    EXPECT_EQ(wire(), "");
    caller.close_channel();
    EXPECT_EQ(wire(), "SETUP");
}

TEST_F(h323_trunk, encrypted_media_need_processing_budget) {
    channels offer = channels::decode(app_media(channels_command::proposal).channels);
    offer.key.suite = srtp_suite::aes128_32;
    kernel.srtp_mips = 5;
    const int before = std::exchange(the_kernel().max_mips, the_kernel().mips + 9);
    const sig_event_setup setup{.media = {offer.encode(), channels_command::proposal, any_channel}};
    app_call& first = dial(setup);
    EXPECT_EQ(hex(dial(setup).last<sig_event_rel>().cause.view()), "80a2");
    first.send(sig_event_rel{});
    first.close();
    EXPECT_EQ(dial(setup).received(), "");
    the_kernel().max_mips = before;
}

TEST_F(h323_trunk, a_call_continues_without_media_if_there_is_no_channel) {
    const rtp_channel_factory real =
        std::exchange(rtp_channels,
                      [](media_user&, const rtp_channel_config&,
                         const media_services&) -> media_channel* { return nullptr; });
    from.dial({.cdpn = number("12"),
               .media = app_media(channels_command::proposal, 0, channels_type::local)});
    EXPECT_EQ(wire(), "SETUP");
    rtp_channels = real;
}

// ---- Messages outside calls

TEST_F(h323_trunk, a_facility_and_a_status_enquiry_need_no_call) {
    from.send(sig_event_facility{.facilities = {{q931_facility("91a1")}}, .cgpn = number("5")});
    EXPECT_EQ(wire(), "FACILITY");
    EXPECT_EQ(from.received(), "SIG_CEI_DISCONNECT");
    EXPECT_EQ(hex(to.last<sig_event_facility>().facilities[0]), "91a1");
    EXPECT_EQ(to.last<sig_event_facility>().cgpn.digits(), "5");

    from.send(sig_event_status_inq{});
    EXPECT_EQ(wire(), "STATUS-ENQ RELEASE");
    EXPECT_EQ(hex(from.last<sig_event_rel>().cause.view()), "80d1");
    EXPECT_TRUE(mem_client_count_is("h323_call", 0));
}

TEST_F(h323_trunk, only_ten_status_enquiries_may_be_pending) {
    memory_peer deaf(add_unknown_host());
    deaf.listen(1720);
    app_line& hung = a.add_line({.addr = ip_addr::v4(192, 0, 2, 66)});
    a.provider().tune(hung.sig(), {.connections = connection_policy::keep_outgoing});
    for (int n = 0; n < 20; ++n)
        hung.send(sig_event_status_inq{});
    EXPECT_TRUE(mem_client_count_is("h323_call", 10));
    deaf.reset();
}

// ---- Connections

TEST_F(h323_trunk, a_kept_connection_carries_calls_both_ways_but_only_to_its_peer) {
    h323_device third(net, "C", ip_addr::v4(192, 0, 2, 3));
    app_line& other = third.add_line({.port = 1720});
    a.provider().tune(from.sig(), {.connections = connection_policy::keep});
    b.provider().tune(to.sig(), {.connections = connection_policy::keep});
    app_call& first = dial();
    accept().send(sig_event_conn{});

    sig_event_setup back = voice_to("5"); // has the same call reference value as the first call
    back.addr = a.addr;
    app_call& second = to.dial(back, with_channel::no);
    EXPECT_TRUE(mem_client_count_is("h323_socket", 2));
    from.listener.send(sig_event_accept{});
    EXPECT_EQ(second.received(), "SIG_REL");
    EXPECT_EQ(first.received(), "SIG_CONN");

    back.addr = third.addr;
    dial(back);
    EXPECT_EQ(other.listener.received(), "SIG_SETUP");
}

TEST_F(h323_trunk, a_trunk_replaced_during_a_call_leaves_further_calls_to_the_new_one) {
    a.provider().tune(from.sig(), {.connections = connection_policy::keep});
    app_call& first = dial();
    app_call& callee = accept();
    callee.send(sig_event_conn{});

    app_line& successor = b.add_line({.addr = a.addr, .port = 1720});
    to.listener.send(sig_event_listen_cancel{});
    app_call& second = dial();
    successor.accept(with_channel::no).send(sig_event_conn{});
    EXPECT_EQ(second.received(), "SIG_CONN");
    EXPECT_TRUE(mem_client_count_is("h323_socket", 2)); // one connection
    first.send(sig_event_rel{});
    EXPECT_EQ(callee.received(), "SIG_CONN_ACK SIG_REL");
    EXPECT_EQ(second.received(), "");
}

TEST_F(h323_trunk, nothing_is_sent_to_a_peer_whose_certificate_has_another_name) {
    for (const auto& [name, sent] : {std::pair("b.example", "SETUP"), {"evil.example", ""}}) {
        b.tls.certificate_name = name;
        app_line& secure = a.create_line({.addr = b.addr});
        a.provider().set_peer_name(secure.sig(), "b.example");
        a.provider().tune(secure.sig(), {.remote_port = 1300,
                                         .connections = connection_policy::keep_outgoing,
                                         .allow_tls = true});
        // The second call starts while the connection is being set up.
        for (int call = 0; call < 2; ++call)
            secure.send(secure.new_call(with_channel::no).partner, voice_to("12"));
        EXPECT_EQ(wire(), *sent ? "SETUP SETUP" : "");
    }
}

TEST_F(h323_trunk, an_unknown_peer_can_affect_only_its_own_calls) {
    from.close();
    app_line& open = a.add_line({.port = 1720});
    sig_event_setup setup = voice_to("12");
    setup.addr = b.addr;
    app_call& caller = open.dial(setup, with_channel::no);
    app_call& callee = accept();
    memory_host& host = add_unknown_host();

    const struct {
        const char* message;
        const char* answer = "";
    } cases[] = {
        {"08 02 8001 5a"},                         // releases a call that device `a` has placed
        {"08 02 8001 07"},                         // answers a call that device `a` has placed
        {"08 02 0001 5a"},                         // releases a call offered to device `b`
        {"08"},                                    // ends before its call reference
        {"08 02 00"},                              // ends inside its call reference
        {"08 01 01 05"},                           // a call reference of one octet
        {"08 00 05"},                              // no call reference
        {"08 02 0001 07", "80d1"},                 // an unknown call
        {"08 02 0001 05", "84a2"},                 // a SETUP without its mandatory element
        {"08 02 0001 05 7e 0003 05 20b8", "84a2"}, // a SETUP with a malformed mandatory element
    };
    for (const ip_addr& target : {a.addr, b.addr}) {
        memory_peer unknown_host(host);
        ASSERT_TRUE(unknown_host.connect({target, 1720}));
        for (const auto& [message, answer] : cases) {
            unknown_host.write(framed(message));
            const bool answered = !unknown_host.read().empty();
            EXPECT_EQ(answered ? hex(last(q931_type::release_complete).first(q931_ie::cause)) : "",
                      answer)
                << message;
        }
        unknown_host.write(bytes("03 00 0004"));
        EXPECT_FALSE(unknown_host.connected());
    }
    EXPECT_EQ(caller.received() + callee.received(), "");
}

TEST_F(h323_trunk, a_peer_that_never_reads_its_answers_is_disconnected) {
    // A CONNECT for an unknown call gets an answer.
    const std::string question = framed("08 02 0001 07");
    memory_peer unknown_host(add_unknown_host());
    ASSERT_TRUE(unknown_host.connect({b.addr, 1720}));
    net.watch_streams = nullptr;
    unknown_host.write(question);
    net.is_jammed = true;
    int asked = 0;
    for (; unknown_host.connected() && asked < 10000; ++asked)
        unknown_host.write(question);
    net.is_jammed = false;
    EXPECT_GT(asked, 1000); // peers that only read slowly are tolerated
    EXPECT_LT(asked, 1100);
}

TEST_F(h323_trunk, a_message_in_the_wrong_state_ends_its_call) {
    memory_host& host = add_unknown_host();
    memory_peer peer(host);
    peer.listen(1720);
    sig_event_setup setup{.addr = host.addr(), .media = app_media(channels_command::proposal)};
    app_call& caller = from.dial(setup);
    peer.write(framed("08 02 8001 0d")); // a SETUP ACK has no mandatory element
    peer.write(framed("08 02 8001 0d"));
    EXPECT_EQ(wire(), "SETUP SETUP-ACK SETUP-ACK RELEASE");
    EXPECT_EQ(caller.received_until_release(), "SIG_SETUP_ACK LOG_ERROR SIG_REL");
    EXPECT_EQ(caller.last<log_event_error>().message, "Unexpected Message(d), State=2");

    app_call& second = from.dial(setup);
    peer.write(framed("08 02 8002 07")); // this CONNECT lacks its mandatory element
    EXPECT_EQ(second.received_until_release(), "SIG_REL");
    EXPECT_FALSE(peer.connected());
}

// After a release the peer no longer answers in H.245.
TEST_F(h323_trunk, a_release_or_four_seconds_end_the_wait_for_the_end_of_h245) {
    memory_peer peer(add_unknown_host());
    peer.listen(1720);
    uint16_t reference = 0;
    const auto peer_sends = [&](q931_type type, h225_body body) {
        const user_user element{
            .body = body, .version = 5, .has_media = true, .media = {.tunneling = true}};
        peer.write(
            tpkt_framed(q931_writer(type, {.flag = true, .value = reference})
                            .add_user_user(user_user_encode(element, generic_layout::published))
                            .finish())
                .str());
    };
    for (const bool releases : {true, false}) {
        ++reference;
        app_call& caller = from.dial(
            {.addr = ip_addr::v4(192, 0, 2, 66), .media = app_media(channels_command::proposal)});
        peer_sends(q931_type::connect, h225_body::connect);
        peer_sends(q931_type::progress, h225_body::progress); // only announces tones
        caller.send(sig_event_rel{});
        run_for(4 * ticks_per_second - 1);
        EXPECT_EQ(caller.received_until_release(), "SIG_CONN");
        releases ? peer_sends(q931_type::release_complete, h225_body::release_complete)
                 : run_for(1);
        EXPECT_EQ(caller.received_until_release(), releases ? "SIG_REL" : "LOG_ERROR SIG_REL");
    }
}

TEST_F(h323_trunk, call_references_can_run_out) {
    a.provider().tune(from.sig(), {.connections = connection_policy::keep_outgoing});
    memory_peer sink(add_unknown_host());
    sink.listen(1720);
    net.watch_streams = nullptr;
    sig_event_setup setup = voice_to("1");
    setup.addr = ip_addr::v4(192, 0, 2, 66);
    std::vector<serial*> held;
    event_recorder<> user;
    for (int i = 0; i < 0x7fff; ++i)
        user.send(held.emplace_back(from.sig().create_call(user, 0, 0, "CALL", false)), setup);
    EXPECT_EQ(dial(setup).last<sig_event_rel>().cause.value(), cause_channel_unavailable);
    EXPECT_EQ(user.received(), "");
    user.send(*held.front(), sig_event_rel{});
    serial_queue_run();
    EXPECT_EQ(dial(setup).received(), ""); // the reference of an ended call is free again

    sink.reset();
    for (serial* each : held)
        user.send(from.partner, serial_event_close{each});
}

} // namespace
