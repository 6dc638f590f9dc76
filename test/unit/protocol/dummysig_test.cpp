#include "common/protocol/dummysig/dummysig.h"

#include "common/voip/fty_event.h"
#include "test/unit/event_check.h"
#include "test/unit/kernel_answers.h"
#include "test/unit/protocol/soap_client.h"
#include "test/unit/rig/running_time.h"

#include <deque>

using namespace tarv_os;

namespace {

// Records the events from the endpoint.
struct listener : serial {
    using serial::serial;
    void serial_event(serial*, event& e) override { inbox.push_back(std::move(e)); }
    event next() { // returns an empty event if none is left
        serial_queue_run();
        if (inbox.empty())
            return {};
        event e = std::move(inbox.front());
        inbox.pop_front();
        return e;
    }
    std::string next_trace() {
        trace_text text(1000);
        next().trace(text);
        return text.str();
    }
    std::string next_differs(std::string_view xml) { return difference(next(), xml); }
    std::deque<event> inbox;
};

struct channel final : listener, channel_ctrl {
    explicit channel(int type) : listener("CHANNEL"), type(type) {}
    void* get_interface(interface_id wanted) override {
        return wanted == channel_ctrl::id ? static_cast<channel_ctrl*>(this) : nullptr;
    }
    coder_list get_coders() override { return {{coder::g722}}; }
    const int type;
};

struct driver final : listener, resource_driver {
    driver() : listener("DRIVER") { modman::register_driver(*this); }
    serial* create_channel(int type, serial& owner, context_t context, const char*,
                           serial*) override {
        made.emplace_back(type).bind(owner, context);
        return &made.back();
    }
    serial& driver_serial() override { return *this; }
    std::list<channel> made;
};

// The call layer's side of a call.
struct caller : listener {
    explicit caller(signaling& endpoint, int channel_type = 0)
        : listener("CALLER"), call(*endpoint.create_call(*this, 0, 0, "CALL", false)) {
        if (channel_type)
            call.create_channel(channel_type, *this, 0, "CHANNEL", 0);
    }
    void send_event(event e) { send(call, std::move(e)); }
    void send_event(std::string_view xml) { send_event(read_event(element_of(xml))); }
    tarv_os::call& call;
};

struct client : soap_client {
    explicit client(serial& module)
        : soap_client(module, {.admin = true}),
          session(str::to_int(inside("return", call("Initialize")))) {}
    std::string ask(const char* method, const std::string& parameters = "") {
        return call(method, lib_string("<session>%i</session>%s", session, parameters));
    }
    int32_t number(const char* method, const std::string& parameters) {
        return str::to_int(inside("return", ask(method, parameters)));
    }
    std::string poll() { // returns the items of all arrays in the answer
        const std::string answer = ask("Poll");
        return inside("sig", answer) + inside("ch", answer) + inside("dect", answer);
    }
    static std::string inside(const std::string& element, const std::string& xml) {
        const size_t begin = xml.find('>', xml.find("<" + element)) + 1;
        const size_t end = xml.rfind("</" + element + ">");
        return end == xml.npos ? "" : xml.substr(begin, end - begin);
    }

    const int32_t session;
};

class internal_endpoint : public testing::Test {
protected:
    void start(const char* kind) {
        const char* const words[] = {"X", "0", kind};
        module.reset(module::find("dummysig")->create(words));
        endpoint = get_interface<signaling>(*module->get_serial());
    }

    kernel_answers kernel;
    running_time time;
    driver channels;
    std::unique_ptr<module_entity> module;
    signaling* endpoint = nullptr;
};

} // namespace

// ---- Media channels

TEST_F(internal_endpoint, a_channel_is_ready_before_the_call_is_answered) {
    start("announce");
    caller anna(*endpoint, 1);
    channel& media = channels.made.back();
    EXPECT_EQ(media.type, 9);
    anna.send_event(
        sig_event_setup{.user_user = octets("\3closed", 7),
                        .media = {.channels = packet_from_type(channels_type::remote)}});
    EXPECT_TRUE(media.next().is<channel_event_unpause_done>());
    EXPECT_EQ(media.next_differs("<channel_control pd='3' uui='closed'/>"), "");
    EXPECT_EQ(media.next_trace(), "CHANNEL_CONNECT(0,16)");
    EXPECT_FALSE(anna.next());

    media.send(anna.call, channel_event_control_ack{});
    const event answer = anna.next();
    const call_media& offered = answer.as<sig_event_conn>()->media;
    EXPECT_EQ(offered.command, channels_command::proposal);
    EXPECT_EQ(offered.channel, any_channel);
    EXPECT_EQ(channels::decode(offered.channels).coders[0].coder, coder::g722);
}

TEST_F(internal_endpoint, a_channel_clears_the_call) {
    start("echo");
    caller anna(*endpoint);
    const struct {
        const char* control;
        const char* received;
    } cases[] = {
        {"\5\3DISC", "<sig_disc/>"},
        {"\10\4DISCbye", "<sig_disc pd='4' uui='bye'/>"},
        {"\5\3DISK!", "<sig_user_info pd='3' uui='DISK'/>"}, // the length 5 leaves out the "!"
    };
    for (const auto& c : cases) {
        anna.send_event(channel_event_control{packet(c.control)});
        EXPECT_EQ(anna.next_differs(c.received), "") << c.control;
    }
    anna.send_event(channel_event_control{});
    anna.send_event(channel_event_control{packet("\0\3", 2)});
    EXPECT_FALSE(anna.next());
}

TEST_F(internal_endpoint, a_call_is_released_after_its_channel_has_answered_and_closed) {
    start("music");
    for (const bool answers_last : {false, true}) {
        caller anna(*endpoint, 1);
        channel& media = channels.made.back();
        anna.send_event("<sig_setup/>");
        EXPECT_EQ(media.next_differs("<channel_control/>"), "");
        EXPECT_EQ(media.next_trace(), "CHANNEL_CONNECT(0,16)");
        anna.send_event("<sig_disc/>");
        EXPECT_EQ(media.next_trace(), "CHANNEL_DISCONNECT");

        const auto answer = [&] { media.send(anna.call, channel_event_control_ack{}); };
        const auto close = [&] { anna.send_event(serial_event_close{&media}); };
        answers_last ? close() : answer();
        EXPECT_FALSE(anna.next());
        answers_last ? answer() : close();
        EXPECT_EQ(anna.next_differs("<sig_rel cause='16'/>"), "");
        EXPECT_EQ(channels.next().as<serial_event_close>()->closing, &media);
        anna.send_event("<sig_rel/>");
        EXPECT_FALSE(anna.next());
    }
}

TEST_F(internal_endpoint, fax_channels) {
    start("webfax");
    caller anna(*endpoint, 19);
    EXPECT_EQ(channels.made.back().type, 19);
    caller ben(*endpoint, 1);
    channel& media = channels.made.back();
    EXPECT_EQ(media.type, 16);
    ben.send_event("<sig_conn/>");
    EXPECT_EQ(media.next_differs("<channel_control pd='3' uui='CONNECTED'/>"), "");
    ben.send_event("<sig_user_info pd='4' uui='x'/>");
    EXPECT_EQ(media.next_differs("<channel_control pd='4' uui='x'/>"), "");
}

// ---- SOAP clients as the called side

TEST_F(internal_endpoint, clients_are_notified_of_calls) {
    start("soap");
    caller early(*endpoint);
    early.send_event("<sig_setup/>");
    EXPECT_EQ(early.next_differs("<sig_rel cause='18'/>"), "");

    client soap(*module->get_serial());
    caller anna(*endpoint, 1);
    EXPECT_EQ(channels.made.back().next_differs("<channel_control/>"), "");
    anna.send_event(sig_event_setup{
        .cgpn = party_number::from_text("R49"),
        .cdpn = party_number::from_text("+7"),
        .cgps = party_number::from_text("1"),
        .sending_complete = true,
        .source_email = ucs2_text::from_utf8("Anä"),
        .user_user = octets("\3<", 2),
        .display = octets("A\nB", 3),
        .facilities = packet_list({event_to_packet(fty_event_tarvelonics_handover{})})});
    EXPECT_EQ(soap.poll(),
              "<item><cr>2</cr><type>r-setup</type><cgtp>0</cgtp><cgpn>R49</cgpn><cdtp>11</cdtp>"
              "<cdpn>!7</cdpn><cgps>1</cgps><dsp>AB</dsp><uui>!&lt;</uui><src-h323>Anä</src-h323>"
              "<fty>handover:0</fty></item>");
    EXPECT_EQ(channels.made.back().next_trace(), "CHANNEL_CONNECT(0,16)");

    const struct {
        const char* event;
        const char* item;
    } cases[] = {
        {"<sig_setup_ack/>", "<type>r-setup-ack</type>"},
        {"<sig_info cdpn='5' kp='1&#21;' sig='64'/>",
         "<type>r-info</type><cdtp>0</cdtp><cdpn>5</cdpn><sig>64</sig><keypad>1R</keypad>"},
        {"<sig_user_info/>", "<type>r-user-info</type>"},
        {"<sig_facility/>", "<type>r-facility</type>"},
        {"<sig_call_proc/>", "<type>r-call-proc</type>"},
        {"<sig_alert/>", "<type>r-alert</type>"},
        {"<sig_conn/>", "<type>r-conn</type>"},
        {"<sig_disc pd='4' uui='x' cause='17'/>",
         "<type>r-disc</type><uui>*x</uui><cause>User busy</cause>"},
        {"<sig_rel/>", "<type>r-rel</type><cause>No cause</cause>"},
    };
    for (const auto& c : cases) {
        anna.send_event(c.event);
        EXPECT_EQ(soap.poll(), lib_string("<item><cr>2</cr>%s</item>", c.item));
    }
    EXPECT_FALSE(anna.next()); // only the client may clear the call
}

TEST_F(internal_endpoint, clients_answer_calls) {
    start("soap");
    client soap(*module->get_serial());
    caller anna(*endpoint);
    anna.send_event("<sig_setup/>");
    EXPECT_EQ(soap.poll(), "<item><cr>2</cr><type>r-setup</type></item>");
    const struct {
        const char* item;
        const char* event;
    } cases[] = {
        {"<type>x-setup-ack</type>", "<sig_setup_ack channel='-1'/>"},
        {"<type>x-info</type><cdpn>!5</cdpn><cdtp>11</cdtp><keypad>1R</keypad>",
         "<sig_info cdpn='+5' kp='1&#21;'/>"},
        {"<type>x-user-info</type>", "<sig_user_info/>"},
        {"<type>x-call-proc</type>", "<sig_call_proc channel='-1'/>"},
        {"<type>x-progress</type>", "<sig_progress/>"},
        {"<type>x-alert</type>", "<sig_alert channel='-1'/>"},
        {"<type>x-conn</type><cn>R12</cn>", "<sig_conn cn='R12' channel='-1'/>"},
        {"<type>x-facility</type>", "<sig_facility/>"},
        {"<type>x-disc</type><cau>17</cau><uui>!x</uui>", "<sig_disc cause='17' pd='3' uui='x'/>"},
        {"<type>x-rel</type><cau>0x11</cau>", "<sig_rel cause='17'/>"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(soap.number("SigSend", "<cr>2</cr>" + std::string(c.item)), 2);
        EXPECT_EQ(anna.next_differs(c.event), "") << c.item;
    }
    EXPECT_EQ(soap.number("SigSend", "<cr>2</cr><type>x-close</type>"), 2);
    EXPECT_EQ(soap.poll(), "<item><cr>2</cr><type>x-close-ack</type></item>");
    EXPECT_EQ(soap.number("SigSend", "<cr>2</cr><type>x-close</type>"), 0);
    EXPECT_FALSE(anna.next());
}

TEST_F(internal_endpoint, clients_use_channels) {
    start("soap");
    client soap(*module->get_serial());
    caller anna(*endpoint, 1);
    anna.send_event("<sig_setup/>");
    soap.poll();
    channel& media = channels.made.back();
    while (media.next()) {
    }
    const struct {
        const char* method;
        const char* parameters;
        const char* event;
    } cases[] = {
        {"SigSend", "<type>ch-ctrl</type><uui>!x</uui>", "<channel_control pd='3' uui='x'/>"},
        {"FaxSend", "<control>t38-ind-cng</control><content>01fF</content>",
         "<ph_fax_recv_result control='129' hex='01ff'/>"},
        {"FaxSend", "<control>t38</control>", "<ph_fax_recv_result control='65535' hex=''/>"},
        {"CoderChange", "<type>coder_t38udp</type>", "<channel_init model='14' local='true'/>"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(soap.number(c.method, "<cr>2</cr>" + std::string(c.parameters)), 2);
        EXPECT_EQ(media.next_differs(c.event), "") << c.parameters;
    }
    EXPECT_EQ(soap.number("FaxSend", ""), 0);
    EXPECT_EQ(soap.number("CoderChange", "<cr>3</cr>"), 0);
    EXPECT_EQ(soap.request("<s:Envelope><s:Body><SendRtpDtmf xmlns='urn:x'><session>1</session>"
                           "<cr>2</cr><digit>b</digit></SendRtpDtmf></s:Body></s:Envelope>"),
              "<SendRtpDtmfResponse xmlns=\"urn:x\"/>");
    EXPECT_EQ(media.next().as<ph_event_rtp_dtmf>()->digit, 'B');

    media.send(anna.call, ph_event_fax_send{.control = 1792, .data = packet("\1\xff")});
    media.send(anna.call, ph_event_fax_send{.control = 4096, .data = packet("5")});
    media.send(anna.call, ph_event_dtmf{.digit = '#'});
    EXPECT_EQ(
        soap.poll(),
        "<item><cr>2</cr><control>t38-t4-non-ecm-sigend</control><content>01ff</content></item>"
        "<item><cr>2</cr><control>r-dtmf</control><content>35</content></item>"
        "<item><cr>2</cr><control>r-dtmf</control><content>#</content></item>");
}

TEST_F(internal_endpoint, clients_get_thirty_items_at_a_time) {
    start("soap");
    client soap(*module->get_serial());
    caller anna(*endpoint);
    anna.send_event("<sig_setup/>");
    for (int i = 0; i < 30; ++i)
        anna.send_event("<sig_user_info/>");
    serial_queue_run();
    EXPECT_NE(soap.ask("Poll").find("<sig SOAP-ENC:arrayType=\"i:Sig[30]\">"), std::string::npos);
    EXPECT_EQ(soap.poll(), "<item><cr>2</cr><type>r-user-info</type></item>");
}

TEST_F(internal_endpoint, calls_end_with_their_client) {
    start("soap");
    client soap(*module->get_serial());
    caller anna(*endpoint);
    anna.send_event("<sig_setup/>");
    EXPECT_FALSE(anna.next());
    soap.ask("End");
    EXPECT_EQ(anna.next_differs("<sig_rel cause='16'/>"), "");
}

// ---- SOAP clients as the calling side

TEST_F(internal_endpoint, clients_place_calls) {
    start("soap");
    client soap(*module->get_serial());
    caller first(*endpoint), second(*endpoint), busy(*endpoint);
    for (caller* each : {&first, &second, &busy})
        each->send_event("<sig_listen/>");
    EXPECT_EQ(soap.number("SigSend",
                          "<type>x-setup</type><cgpn>R49</cgpn><cdpn>!7</cdpn><cdtp>11</cdtp>"
                          "<src-h323>Anä</src-h323><dsp>A</dsp><uui>*x</uui>"
                          "<fty>leg1:3:0x2:12. Bö .a@b:+4,unknown:,handover,handover:</fty>"),
              2);
    EXPECT_TRUE(first.next().is<sig_event_setup>());
    const event offer = second.next();
    const auto& setup = *offer.as<sig_event_setup>();
    EXPECT_EQ(
        difference(offer, "<sig_setup cgpn='R49' cdpn='+7' source_email='Anä' channel='-1'/>"), "");
    EXPECT_EQ(setup.display, octets("A", 1));
    EXPECT_EQ(setup.hops, 0);
    EXPECT_EQ(setup.user_user, octets("\0x", 2));
    const std::vector<event> facilities = fty_packets_to_events(setup.facilities);
    ASSERT_EQ(facilities.size(), 2u);
    const auto* leg1 = facilities[0].as<fty_event_diverting_leg1>();
    ASSERT_TRUE(leg1);
    EXPECT_EQ(leg1->reason, 3);
    EXPECT_EQ(leg1->subscription_option, 2);
    EXPECT_EQ(leg1->nominated, fty_party::from_text("12", "Bö", "a@b"));
    EXPECT_EQ(leg1->redirecting, fty_party::from_text("+4", "", {}));
    EXPECT_TRUE(facilities[1].is<fty_event_tarvelonics_handover>());

    for (const char* too_early : {"x-alert", "x-close"})
        EXPECT_EQ(soap.number("SigSend", lib_string("<cr>2</cr><type>%s</type>", too_early)), 2);
    busy.send_event(sig_event_accept{.cause = cause_ie::of(cause_user_busy)});
    caller anna(*endpoint), ben(*endpoint);
    second.send_event(sig_event_accept{.taker = &anna.call});
    EXPECT_EQ(anna.next_differs("<sig_accept_complete/>"), "");
    first.send_event(sig_event_accept{.taker = &ben.call});
    EXPECT_EQ(ben.next_differs("<sig_rel/>"), "");
    anna.send_event("<sig_conn/>");
    EXPECT_EQ(soap.poll(), "<item><cr>2</cr><type>r-conn</type></item>");
    soap.number("SigSend", "<cr>2</cr><type>x-disc</type>");
    EXPECT_EQ(anna.next_differs("<sig_disc/>"), "");
}

TEST_F(internal_endpoint, unanswered_calls_can_be_closed) {
    start("soap");
    client soap(*module->get_serial());
    const auto place = [&] { return soap.number("SigSend", "<type>x-setup</type>"); };
    const auto closed = [&](int32_t call, const char* ipei = "") {
        soap.number("SigSend", lib_string("<cr>%i</cr><type>x-close</type>", call));
        return soap.poll() ==
                   lib_string("<item><cr>%i</cr><type>x-close-ack</type>%s</item>", call, ipei) &&
               mem_client_count_is("dummysig_call", 0) &&
               mem_client_count_is("dummysig_soap_call", 0);
    };
    constexpr const char* released = "<item><cr>%i</cr><type>r-rel</type><cause>%s</cause></item>";

    const int32_t unheard = place();
    EXPECT_EQ(soap.poll(), lib_string(released, unheard, "No cause"));
    EXPECT_TRUE(closed(unheard));

    std::optional<caller> listener(std::in_place, *endpoint);
    listener->send_event("<sig_listen/>");
    const int32_t refused = place();
    listener->send_event(sig_event_accept{.cause = cause_ie::of(cause_user_busy)});
    EXPECT_EQ(soap.poll(), lib_string(released, refused, "User busy"));
    EXPECT_TRUE(closed(refused));

    const int32_t cancelled = place();
    listener->inbox.clear();
    listener->send_event("<sig_listen_cancel/>");
    EXPECT_EQ(listener->next_differs("<sig_listen_cancel_complete/>"), "");
    EXPECT_EQ(soap.poll(), lib_string(released, cancelled, "No cause"));
    caller late(*endpoint);
    listener->send_event(sig_event_accept{.taker = &late.call});
    EXPECT_EQ(late.next_differs("<sig_rel/>"), "");
    EXPECT_TRUE(closed(cancelled));

    listener->send_event("<sig_listen/>");
    const int32_t deserted = place();
    listener->send(*endpoint, serial_event_close{&listener->call});
    EXPECT_EQ(soap.poll(), lib_string(released, deserted, "No cause"));
    EXPECT_TRUE(closed(deserted));

    const int32_t unknown = soap.number("SigSend", "<type>x-setup</type><ipei>00</ipei>");
    EXPECT_TRUE(closed(unknown, "<ipei>00</ipei>"));
    EXPECT_NE(kernel.debug.find("no endpoint for ipei=00 found"), std::string::npos);
}

TEST_F(internal_endpoint, events_wait_until_the_call_is_accepted) {
    start("soap");
    caller listener(*endpoint), anna(*endpoint);
    listener.send_event("<sig_listen/>");
    serial_queue_run();
    dummysig_call& call = static_cast<sig*>(endpoint)->new_call();
    call.place({});
    call.send(sig_event_facility{});
    listener.send_event(sig_event_accept{.taker = &anna.call});
    EXPECT_EQ(anna.next_differs("<sig_accept_complete/>"), "");
    EXPECT_EQ(anna.next_differs("<sig_facility/>"), "");
}

TEST_F(internal_endpoint, offered_calls_survive_the_end_of_their_client) {
    start("soap");
    client soap(*module->get_serial());
    caller listener(*endpoint), anna(*endpoint);
    listener.send_event("<sig_listen/>");
    soap.ask("SigSend", "<type>x-setup</type>");
    soap.ask("End");
    listener.send_event(sig_event_accept{.taker = &anna.call});
    EXPECT_EQ(anna.next_differs("<sig_accept_complete/>"), "");
    EXPECT_EQ(anna.next_differs("<sig_rel cause='16'/>"), "");
}

// ---- DECT

class internal_dect_endpoint : public internal_endpoint {
protected:
    internal_dect_endpoint() {
        start("soap");
        endpoint->bind(master, 0);
    }
    void send_event(event e) { master.send(*endpoint, std::move(e)); }
    void add(context_t ref, const char* ipei, const char* display) {
        static constexpr uint8_t subscription[] = {0x0a, 0xff};
        send_event(sig_event_dect_add{.ref = ref,
                                      .ipei = ipei,
                                      .display = display,
                                      .pin = "12",
                                      .subscription = std::span<const uint8_t>(subscription)});
    }
    // An item that describes a handset.
    static std::string item(const char* type, const char* ipei, const char* display,
                            const char* rest = "<seq>0</seq><ack>0</ack><num>0</num>"
                                               "<mail-box-number/>") {
        return lib_string("<item><type>%s</type><ipei>%s</ipei><dsp>%s</dsp><pin>12</pin>"
                          "<subscription>0aff</subscription>%s</item>",
                          type, ipei, display, rest);
    }

    listener master{"MASTER"};
};

TEST_F(internal_dect_endpoint, clients_know_all_handsets) {
    add(9, "0009", "Ben");
    add(5, "0005", "Ann");
    client soap(*module->get_serial());
    EXPECT_EQ(soap.poll(), item("dect-add", "0005", "Ann") + item("dect-add", "0009", "Ben"));
    add(5, "0006", "Anna");
    add(7, "0009", "Carl"); // Carl replaces Ben as the user of this handset
    for (const context_t ref : {9, 7}) {
        send_event(sig_event_dect_del{.ref = ref});
        EXPECT_EQ(master.next_trace(), lib_string("SIG_DECT_DEL_ACK(ref=0x%x)", ref));
    }
    EXPECT_EQ(soap.poll(), item("dect-add", "0006", "Anna") + item("dect-add", "0009", "Carl") +
                               item("dect-del", "0009", "Carl"));

    caller anna(*endpoint);
    anna.send_event("<sig_setup reference='5'/>");
    EXPECT_EQ(soap.poll(), "<item><cr>2</cr><type>r-setup</type><ipei>0006</ipei></item>");
}

TEST_F(internal_dect_endpoint, clients_get_the_messages_of_the_master) {
    add(5, "0005", "Ann");
    client soap(*module->get_serial());
    soap.poll();
    const char* const messages = "<seq>1</seq><ack>2</ack><num>3</num>"
                                 "<mail-box-number>I49</mail-box-number>";
    const auto bare = [](const char* type, const char* ipei = "<ipei/>") {
        return lib_string("<item><type>%s</type>%s<dsp/><pin/><subscription/></item>", type, ipei);
    };
    const struct {
        event said;
        std::string item;
    } cases[] = {
        {sig_event_dect_mwi{
             .ref = 5, .seq = 1, .ack = 2, .num = 3, .number = party_number::from_text("+49")},
         item("dect-mwi", "0005", "Ann", messages)},
        {sig_event_dect_location_update_ack{.ref = 5, .status = 0x104},
         item("dect-location-update-ack", "0005", "Ann",
              (messages + std::string("<status>4</status>")).c_str())},
        {sig_event_dect_location_cancel{.ref = 5},
         item("dect-location-cancel", "0005", "Ann", messages)},
        {sig_event_dect_req_reject{.ipei = "0007"},
         bare("dect-request-reject", "<ipei>0007</ipei>")},
        {sig_event_dect_subscription{.ipei = "0007"}, bare("dect-subscription")},
        {sig_event_dect_config_radio{}, bare("dect-config-radio")},
        {sig_event_dect_master_up{}, bare("dect-master-up")},
        {sig_event_dect_master_down{}, bare("dect-master-down")},
        {sig_event_dect_location_update{}, bare("dect-location-update")},
    };
    for (const auto& c : cases) {
        send_event(c.said.clone());
        EXPECT_EQ(soap.poll(), c.item);
    }
}

TEST_F(internal_dect_endpoint, clients_answer_for_handsets) {
    add(5, "0005", "Ann");
    add(6, "0006", "Ben");
    client soap(*module->get_serial());
    soap.poll();
    const struct {
        const char* request;
        const char* event;
    } cases[] = {
        {"<type>dect-subscription</type><ipei>0007</ipei><subscription>01</subscription>",
         "SIG_DECT_SUBSCRIPTION(ipei=0007,subs_len=1,cki=\"\",cipher_key_len=0)"},
        {"<type>dect-request</type><ipei>0007</ipei><ck-request>true</ck-request>",
         "SIG_DECT_REQ(ipei=0007,ar_request=0,ck_request=1)"},
        {"<type>dect-request</type>", ""},
        {"<type>dect-location-update</type><ipei>0005</ipei>",
         "SIG_DECT_LOCATION_UPDATE(dsp_cap=52,no_of_lines=2,char_per_line=12,cntl_codes=0x8c,"
         "esc=0x1,language=0xff)"},
        {"<type>dect-location-update</type><ipei>0007</ipei>", ""},
        {"<type>dect-location-complete</type><ipei>0005</ipei><language>2</language>"
         "<product-id>P</product-id><sw-version>V</sw-version><oem>O</oem>",
         "SIG_DECT_LOCATION_COMPLETE(ref=0x5, language=0x2, char_coding=0x0, product_id=P, "
         "sw_version=V, oem=O)"},
        {"<type>dect-mwi-ack</type><ipei>0005</ipei><ack>3</ack>", "SIG_DECT_MWI_ACK 3"},
        {"<type>dect-location-cancel</type><ipei>0005</ipei>", "SIG_DECT_LOCATION_CANCEL, err=0"},
        {"<type>dect-location-cancel-cfm</type><ipei>0006</ipei>", "SIG_DECT_LOCATION_CANCEL_CFM"},
        {"<type>dect-location-cancel-cfm</type><ipei>0006</ipei>", ""},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(soap.ask("DectSend", c.request), "<DectSendResponse/>");
        EXPECT_EQ(master.next_trace(), c.event) << c.request;
    }
    EXPECT_EQ(soap.poll(), item("dect-del", "0005", "Ann") + item("dect-del", "0006", "Ben"));
}

TEST_F(internal_dect_endpoint, clients_call_for_handsets) {
    add(5, "0005", "Ann");
    client soap(*module->get_serial());
    caller listener(*endpoint);
    listener.send_event("<sig_listen/>");
    soap.ask("SigSend", "<type>x-setup</type><ipei>0005</ipei>");
    EXPECT_EQ(listener.next_differs("<sig_setup reference='5' channel='-1'/>"), "");
}
