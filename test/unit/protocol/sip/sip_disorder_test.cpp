// Peer and call layer act at random, or stop answering. The module must continue to work, free all
// objects, and never wait forever.
#include "common/protocol/sip/call/sip_call.h"
#include "common/protocol/sip/call/sip_call_user.h"
#include "common/voip/channel_event.h"
#include "common/voip/ph_event.h"
#include "common/voip/ras_event.h"
#include "test/unit/protocol/sip/sip_rig.h"
#include "test/unit/rig/disorder.h"

using namespace tarv_os;

namespace {

class disorder : chance {
public:
    explicit disorder(unsigned seed)
        : chance(seed),
          rig_(pick({"", "/trace /log", "/session-expires 90 /hold-notify-as-inactive"}),
               pick({sip_protocol::udp, sip_protocol::udp, sip_protocol::tcp})) {
        using enum sip_option;
        const signaling_config config{
            .addr = rig_.peer.addr.addr,
            .port = sip_default_port(),
            .voip_type = pick<uint32_t>({0, 0, as_registrar, as_endpoint, as_endpoint + 1}),
            .options = pick<uint64_t>({0, option_bits(hold_before_transfer),
                                       option_bits(kpml_dialing, secure_call_type)})};
        interface_ = &rig_.add_started(config);
        if (config.voip_type == as_registrar)
            add_phone();
        else if (config.voip_type)
            register_at_peer();
        else if (one_in(2))
            pick({true, false}) ? rig_.connect_incoming(allow) : rig_.connect_outgoing(allow);
    }

    void step() {
        (this->*pick({&disorder::peer_asks, &disorder::peer_asks, &disorder::peer_answers,
                      &disorder::peer_answers, &disorder::app_tells, &disorder::app_tells,
                      &disorder::app_begins, &disorder::app_administers,
                      &disorder::time_passes}))();
        std::ignore = rig_.sent();
        close_what_has_ended();
    }

    void wind_up() {
        fall_silent();
        rig_.listener.send(sig_event_listen_cancel{});
        for (app_call& call : rig_.calls)
            call.send(sig_event_rel{});
        for (int round = 0; round < 10; ++round) {
            rig_.pass(40 * ticks_per_second);
            close_what_has_ended();
        }
        gatekeeper_.send(ras_event_stop{});
        rig_.user.send(ras_event_stop{});
        rig_.pass(100 * ticks_per_second);
        for (const app_call& call : rig_.calls)
            EXPECT_FALSE(call.partner.get()) << "a call was never released";
    }

private:
    // Returns null if the call has ended or only controls another one.
    static const sip_call* active_call(const app_call& app) {
        const auto* user = static_cast<sip_call_user*>(app.its_call());
        const sip_call* call = user ? user->linked_call() : nullptr;
        return call && call->client() && !call->is_control() ? call : nullptr;
    }

    // Completes each CHANNEL_UNPAUSE that is left, as the other party's channel would do. Until
    // then, the SIP call ignores offers and answers of the call layer.
    void finish_unpauses() {
        for (app_call& app : rig_.calls) {
            uint32_t ref = 0;
            for (const event& e : app.channel.events)
                if (const auto* ready = e.as<channel_event_unpause_ack>())
                    ref = ready->ref;
            if (ref)
                app.channel.send(channel_event_unpause_done{
                    ref, app_media(channels_command::proposal).channels});
        }
    }

    // Waits until all timers have expired, and answers the offers that are left. Afterwards, no
    // unanswered request may block others, such as a hold.
    void fall_silent() {
        rig_.pass(600 * ticks_per_second);
        finish_unpauses();
        for (app_call& app : rig_.calls)
            if (const sip_call* call = active_call(app); call && call->exchange.awaits_app())
                app.send_media(app_media(channels_command::select));
        rig_.pass(600 * ticks_per_second);
        for (const app_call& app : rig_.calls) {
            const sip_call* call = active_call(app);
            if (!call)
                continue;
            const sip_call_invites& open = call->invites;
            EXPECT_TRUE(call->state() == sip_call_state::alerting ||
                        (call->exchange.is_idle() && !open.any_open() && !open.update()))
                << "state " << static_cast<int>(call->state()) << ", media "
                << static_cast<int>(call->exchange.media_state())
                << (call->media.peer().offers() ? " of the peer" : " of the call layer")
                << (open.sent() ? ", INVITE sent" : "") << (open.opening() ? ", opening" : "")
                << (open.modifying() ? ", modifying" : "");
        }
    }

    enum class admitted : bool { no, yes };
    static constexpr context_t phone_handle = 5;
    static constexpr const char* allow = "Allow: UPDATE,INFO,REFER,PRACK\r\nSupported: 100rel\r\n";

    void add_phone() {
        rig_.add_registrar(gatekeeper_, "");
        rig_.peer.other = "<sip:100@10.0.0.9>";
        rig_.request("REGISTER");
        answer_registrar(admitted::yes);
        answer_registrar(admitted::yes);
    }
    void register_at_peer() {
        rig_.pass(1);
        const std::string contact = rig_.last("REGISTER").header("Contact");
        rig_.respond("REGISTER", 200, {"Contact: " + contact + "\r\nAllow-Events: reg\r\n"});
    }

    sip_extra extra() {
        const std::string replaces = rig_.peer.call_id + ";to-tag=1;from-tag=p";
        sip_extra made{
            pick<std::string>({"",
                               "",
                               allow,
                               "Require: 100rel\r\nRSeq: 5\r\n",
                               "Session-Expires: 1;refresher=uac\r\n",
                               "Min-SE: 200\r\nRetry-After: 5\r\n",
                               "Refer-To: <sip:300@10.0.0.1>\r\n",
                               "Refer-To: <sip:300@10.0.0.1?Replaces=c1>\r\n",
                               "Replaces: c1\r\n",
                               "Replaces: c2\r\n",
                               "Replaces: " + replaces + "\r\n",
                               "Record-Route: <sip:proxy.example>\r\n",
                               "Record-Route: <sip:" + std::string(4000, 'x') + ">\r\n", // too long

                               "WWW-Authenticate: Digest realm=\"r\",nonce=\"n\"\r\n",
                               "Event: kpml\r\n",
                               "Event: presence\r\nExpires: 60\r\n",
                               "Event: dialog\r\n",
                               "Event: refer\r\n",
                               "Event: message-summary\r\n",
                               "Event: reg\r\n",
                               "Expires: 0\r\n",
                               "Event: presence\r\nSubscription-State: terminated\r\n"})};
        const unsigned version = below(4);
        const auto [type, body] = pick<std::pair<std::string, std::string>>(
            {{},
             {},
             {"application/sdp", sdp_of_peer(version)},
             {"application/sdp", sdp_of_peer(version, {}, 6002)},
             {"application/sdp", sdp_of_peer(version, pick({"a=inactive\r\n", "a=sendonly\r\n"}))},
             {"application/sdp", "v=0\r\nc=IN IP4 10.0.0.9\r\nm=image 7000 udptl t38\r\n"},
             {"application/sdp", "v=0\r\nc=IN IP4 10.0.0.9\r\nm=message 5060 sip null\r\n"},
             {"application/sdp",
              sdp_at("10.0.0.9",
                     pick({"m=audio 0 RTP/AVP 8", "m=text 9 RTP/AVP 98", "m=audio 6000 RTP/AVP 9"}),
                     version)},
             {"application/dtmf-relay", "Signal=5\r\n"},
             {"message/sipfrag", pick({"SIP/2.0 200 OK", "SIP/2.0 486 Busy"})},
             {"text/plain", "Hello"}});
        if (!body.empty())
            made = typed(type, body, made.headers);
        return made;
    }

    // Sometimes changes one byte or cuts off the end. Not used on a stream, where the following
    // messages would be lost.
    std::string spoilt(std::string message) {
        if (rig_.provider().get_protocol() != voip_protocol::sip)
            return message;
        if (one_in(10))
            one_of(message) = pick({'\0', '\n', '<', '"', ';', '9'});
        return one_in(30) ? message.substr(0, below(message.size())) : message;
    }

    void peer_asks() {
        if (one_in(8)) // a response to port 0 can't be sent
            rig_.peer = {.addr = {rig_.peer.addr.addr, pick<uint16_t>({5060, 5060, 5060, 0})},
                         .call_id = pick({"c1", "c2", "c3"}),
                         .other = pick({"<sip:200@10.0.0.1>", "<sip:100@10.0.0.9>"}),
                         .contact = pick({"<sip:100@10.0.0.9>", "<sip:100@10.0.0.9>",
                                          "<sip:100@phone.example>", "*"}),
                         .cseq = rig_.peer.cseq};
        rig_.receive(spoilt(rig_.peer.request(
            pick({"INVITE", "INVITE", "INVITE", "ACK", "ACK", "ACK", "CANCEL", "BYE", "PRACK",
                  "UPDATE", "REFER", "INFO", "NOTIFY", "SUBSCRIBE", "MESSAGE", "PUBLISH",
                  "REGISTER", "REGISTER", "OPTIONS"}),
            extra())));
    }
    void peer_answers() {
        const auto& sent = rig_.messages;
        if (sent.empty())
            return;
        const sip_sent message = sent[sent.size() - 1 - below(std::min<size_t>(sent.size(), 3))];
        if (one_in(2))
            rig_.peer.join(message);
        const unsigned code =
            pick({100, 180, 183, 200, 200, 200, 200, 302, 401, 422, 481, 484, 486, 488, 491, 503});
        if (!message.data.starts_with("SIP/"))
            rig_.receive(spoilt(rig_.peer.response(message, code, extra())));
    }

    call_media media() {
        using enum channels_command;
        if (one_in(3))
            return {.command = pick({none, request, close}), .channel = pick<int16_t>({0, -1})};
        return app_media(pick({select, proposal}), pick<uint16_t>({4000, 4002}),
                         one_in(10) ? channels_type::relay : channels_type::remote);
    }
    packet_list facilities() {
        const party_number number = party_number::from_text("300");
        const event choice[] = {fty_event_remote_hold{},
                                fty_event_remote_retrieve{},
                                fty_event_hold_notify{},
                                fty_event_retrieve_notify{},
                                fty_event_ct_identify{},
                                fty_event_ct_identify_result{},
                                fty_event_ct_initiate{.rerouting = number},
                                fty_event_ct_initiate_result{},
                                fty_event_ct_complete{},
                                fty_event_diversion_callreroute{},
                                fty_event_presence_subscribe{},
                                fty_event_presence_notify{},
                                fty_event_cp_group_indication_on{},
                                fty_event_mwi_activate{},
                                fty_event_im_setup{},
                                fty_event_im_message{},
                                fty_event_tarvelonics_message{}};
        return {{event_to_packet(one_of(choice).clone())}};
    }

    void app_begins() {
        if (!interface_)
            return;
        if (one_in(2) && !rig_.listener.received().empty())
            one_in(5) ? rig_.listener.send(sig_event_accept{}) : void(rig_.accept());
        else if (one_in(3))
            rig_.dial({.cdpn = party_number::from_text(pick({"100", ""})),
                       .facilities = one_in(3) ? facilities() : packet_list(),
                       .reference = phone_handle,
                       .media = media()});
    }
    void app_tells() {
        if (rig_.calls.empty())
            return;
        app_call& call = one_of(rig_.calls);
        if (one_in(10)) {
            const event choice[] = {channel_event_pause{},
                                    channel_event_unpause{},
                                    channel_event_unpause_start{},
                                    channel_event_unpause_done{},
                                    channel_event_media_config_failed{},
                                    ph_event_dtmf{'1'}};
            return call.channel.send(one_of(choice).clone());
        }
        const event choice[] = {sig_event_alert{.media = media(), .in_band_info = one_in(2)},
                                sig_event_progress{.media = media(), .in_band_info = true},
                                sig_event_conn{.media = media()},
                                sig_event_conn{.media = media()},
                                sig_event_channels{.media = media()},
                                sig_event_channels{.media = media()},
                                sig_event_info{.cdpn = party_number::from_text("12")},
                                sig_event_facility{.facilities = facilities()},
                                sig_event_facility{.facilities = facilities()},
                                sig_event_facility{.facilities = facilities()},
                                one_in(2) ? event(sig_event_disc{.in_band_info = one_in(2)})
                                          : event(sig_event_rel{})};
        call.send(one_of(choice).clone());
    }
    void app_administers() {
        if (one_in(6)) // sometimes the registrar's user doesn't answer
            gatekeeper_.events.clear();
        rig_.net.servers_answer = !one_in(4);
        if (!one_in(4))
            return answer_registrar(one_in(4) ? admitted::no : admitted::yes);
        const event choice[] = {ras_event_start{}, ras_event_stop{}, ras_event_unregister{},
                                ras_event_registration_verify{.unregister = one_in(2)}};
        if (one_in(10))
            rig_.admin.send(serial_event_close{.closing = interface_});
        else
            pick({&gatekeeper_, &rig_.user})->send(one_of(choice).clone());
    }
    void answer_registrar(admitted phone) {
        const bool yes = phone == admitted::yes && interface_;
        // Refuses registrations by a redirection to another address, because the sender of a
        // rejected registration is blocked for a while.
        const ip_addr elsewhere = ip_addr::v4(10, 0, 0, 7);
        for (const event& e : std::exchange(gatekeeper_.events, {})) {
            if (const auto* asked = e.as<ras_event_discovery>())
                gatekeeper_.send(yes ? event(ras_event_discovery_confirm{asked->context})
                                     : ras_event_discovery_reject{asked->context, elsewhere});
            if (const auto* asked = e.as<ras_event_registration>())
                gatekeeper_.send(yes ? event(ras_event_registration_confirm{
                                           asked->context, phone_handle, interface_})
                                     : ras_event_registration_reject{asked->context});
        }
    }
    void time_passes() { rig_.pass(pick({1, 25, 110, 250, 1700})); }

    // Closes channels that were deactivated and calls that were released, as the call layer must.
    void close_what_has_ended() {
        for (const event& question : std::exchange(rig_.dns.events, {}))
            rig_.dns.send(dns_event_query_result{.context = question.as<dns_event_query>()->context,
                                                 .result = dns_result::nxdomain});
        for (app_call& call : rig_.calls) {
            if (str::contains(call.received_until_release(), "SIG_REL"))
                call.close();
        }
    }

    sip_rig rig_;
    event_recorder<> gatekeeper_;
    serial_ptr<signaling> interface_;
};

} // namespace

TEST(sip_disorder, every_call_ends_and_no_objects_remain) {
    play_at_random<disorder>(300, 60,
                             {"sip_call", "sip_channel", "sip_client", "sip_subscription",
                              "sip_dns_query_context", "SIPMessage"});
}
