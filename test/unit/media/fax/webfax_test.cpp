#include "test/unit/expect_has.h"
#include "test/unit/media/fax/fax_call.h"
#include "test/unit/media/fax/fax_pages.h"

using namespace tarv_os;

namespace {

using tampering = fax_call::tampering;
const tampering untouched = [](std::string&) {};

// Of every `of` frames that begin with these hexadecimal digits, damages the address of the first
// `times`.
tampering damaging(const char* digits, int times, int of = 1000) {
    return [=, start = bytes(digits), seen = 0](std::string& ifp) mutable {
        if (const size_t at = ifp.find(start); at != ifp.npos && seen++ % of < times)
            ifp[at] = 0x55;
    };
}

// Damages `count` packets of training checks or of pages without error correction, after the first
// `spared` ones.
tampering garbling(int spared, int count) {
    return [=](std::string& ifp) mutable {
        if (ifp.size() > 15 && uint8_t(ifp[2]) == 0xe0 && spared-- <= 0 && count-- > 0)
            ifp[10] = ifp[11] = ifp[12] = 0x37;
    };
}

} // namespace

TEST(webfax, sends_pages_to_an_independent_terminal) {
    const struct {
        const char* name;
        bool ecm;
        tampering tamper = untouched;
        int bit_rate = 14400;
        size_t dense_lines = 3;
        const char* options = "";
    } cases[] = {
        {"plain", false},
        {"error correction", true},
        {"no error correction here", true, untouched, 4800, 3, "&disable-ECM&modem=V27"},
        {"two blocks", true, untouched, 14400, 300},
        {"a frame lost twice", true, damaging("ffc060 40", 2)},
        {"a frame lost until the modem is slower", true, damaging("ffc060 40", 4), 12000},
        {"a frame of each page lost three times", true, damaging("ffc060 40", 3, 4)},
        {"a damaged RCP", true, damaging("ffc061", 1)},
        {"a bad training", false, garbling(20, 100), 12000},
    };
    for (const auto& one : cases) {
        SCOPED_TRACE(one.name);
        const far::page first = test_page(one.dense_lines, 4), second = test_page(100);
        far::page doubled;
        for (const far::row& row : second)
            doubled.insert(doubled.end(), 2, row);
        fax_call call;
        call.drive->files["/out.sff"] =
            sff_start + sff_page_of(first) + sff_page_of(second, 0) + sff_end;
        call.order("/out.sff?direction=out", 4);
        call.order(std::string("going&subscriber-id=+49 (555) 01#00") + one.options);
        call.connect(coder::t38udp);
        far::fax peer({}, {one.ecm});
        call.talk_to(peer, one.tamper);

        EXPECT_EQ(call.received,
                  "connected?remote-subscriber-id=+49 555 0199\ntransmitting?page=1\n"
                  "transmitting?page=2&pages=2\ncompleted?pages=2\nDISC\n");
        EXPECT_EQ(peer.outcome(), "OK");
        EXPECT_EQ(peer.peer_identity(), "+49 555 0100");
        EXPECT_EQ(peer.bit_rate(), one.bit_rate);
        EXPECT_EQ(str::contains(call.kernel.debug, "FCD frame 0 (0,1)"), one.dense_lines > 100);
        EXPECT_TRUE(peer.received() == std::vector({first, doubled}));
    }
}

TEST(webfax, receives_pages_from_an_independent_terminal) {
    const struct {
        const char* name;
        far::fax::settings how;
        tampering tamper = untouched;
        size_t dense_lines = 3;
        const char* traced = "event CFR";
    } cases[] = {
        {"plain", {false}},
        {"data in end marks", {false, true}},
        {"error correction", {true}},
        {"two blocks", {true}, untouched, 300, "PPS-NULL"},
        {"a frame lost twice", {true}, damaging("ffc060 40", 2), 3, "event PPR"},
        {"a frame lost until the modem is slower",
         {true},
         damaging("ffc060 40", 5),
         3,
         "event CTR"},
        {"a damaged RCP", {true, true}, damaging("ffc061", 1)},
        {"a bad training", {false}, garbling(20, 1), 3, "event FTT"},
    };
    for (const auto& one : cases) {
        SCOPED_TRACE(one.name);
        const std::vector<far::page> pages{test_page(one.dense_lines, 4), test_page(100)};
        fax_call call;
        call.connect(coder::t38udp);
        run_for(119 * ticks_per_second); // the fax may outlast the time limit for its start
        call.order("/in.sff?direction=incoming&trace=true");
        far::fax peer(pages, one.how);
        call.talk_to(peer, one.tamper);

        EXPECT_EQ(call.received, "connected?remote-subscriber-id=+49 555 0199\nreceiving?page=1\n"
                                 "receiving?page=2\ncompleted?pages=2\nDISC\n");
        EXPECT_EQ(peer.outcome(), "OK");
        EXPECT_TRUE(pages_of_sff(call.drive->files["/in.sff"]) == pages);
        EXPECT_HAS(call.kernel.debug, one.traced);
    }
}

TEST(webfax, sends_a_bad_page_again_and_confirms_no_bad_page) {
    const far::page page = test_page(100), damaged = test_page(101);
    {
        fax_call call;
        call.drive->files["/out.sff"] =
            sff_start + sff_page_of(page) + sff_page_of(damaged) + sff_page_of(page) + sff_end;
        call.order("/out.sff?direction=outgoing&trace=true");
        call.connect(coder::t38udp);
        far::fax peer({}, {});
        call.talk_to(peer, garbling(310, 60));
        EXPECT_TRUE(call.received.ends_with("completed?pages=3\nDISC\n")) << call.received;
        EXPECT_TRUE(peer.received() == std::vector({page, damaged, page}));
        EXPECT_HAS(call.kernel.debug, "t30: State II <- state response-rec: RTN.");
    }
    for (const bool ecm : {false, true}) {
        fax_call call;
        call.order("/in.sff?direction=incoming&trace=true");
        call.connect(coder::t38udp);
        far::fax peer({page}, {ecm});
        call.talk_to(peer, ecm ? damaging("ffc060 40", 1000) : garbling(55, 1000));
        EXPECT_LACKS(call.received, "completed");
        EXPECT_LACKS(call.kernel.debug, "Transmit event MCF");
        EXPECT_HAS(call.kernel.debug, ecm ? "event PPR" : "event RTN");
    }
}

TEST(webfax, reports_the_cause_of_a_failure) {
    const std::string good = sff_start + sff_page_of(test_page(3)) + sff_end;
    const struct {
        const char* url;
        std::string file;
        const char* result;
        bool answered = true;
        uint16_t coder = coder::t38udp;
        tampering tamper = untouched;
    } cases[] = {
        {"/none?direction=outgoing", "", "error?cause=file-open&description=file not found"},
        {"/f?direction=outgoing", "",
         "aborted?cause=file-read&description=empty file or read error"},
        {"/f?direction=outgoing", good.substr(0, 50),
         "error?cause=file-type&description=unexpected file end"},
        {"/f?direction=outgoing", (good + std::string(8192, 0)).substr(0, 8192), ""},
        {"/f?direction=outgoing&direction=incoming", good,
         "error?cause=uui&description=illegal direction change"},
        {"/f?direction=outgoing", good, "aborted?cause=no-response&description=", false},
        {"/f?direction=incoming", "", "aborted?cause=no-response&description=", false},
        {"/f?direction=incoming", "", "aborted?cause=timeout&description=T.38 connection", false,
         coder::g729},
        {"/f?direction=outgoing", good,
         "aborted?cause=bad-connection&description=error correction aborted, max. tries", true,
         coder::t38udp, damaging("ffc060 00", 1000)},
    };
    for (const auto& one : cases) {
        fax_call call;
        call.drive->files["/f"] = one.file;
        call.order(one.url);
        call.connect(one.coder);
        far::fax peer({}, {true});
        if (one.answered)
            call.talk_to(peer, one.tamper);
        else
            run_for(121 * 50);
        EXPECT_TRUE(call.received.ends_with(lib_string("DISC%s\n", one.result))) << one.url << '\n'
                                                                                 << call.received;
    }

    fax_call call;
    call.drive->largest_file = 100;
    call.order("/in.sff?direction=incoming");
    call.connect(coder::t38udp);
    far::fax peer({test_page(500)}, {});
    call.talk_to(peer, untouched);
    EXPECT_TRUE(call.received.ends_with(
        "page=1\nDISCerror?cause=file-write&description=file system out of space\n"))
        << call.received;
}

TEST(webfax, reports_a_failure_even_if_the_far_side_hangs_up_first) {
    fax_call call;
    call.drive->files["/f"] = sff_start + sff_page_of(test_page(3)) + sff_end;
    call.order("/f?direction=outgoing");
    call.connect(coder::t38udp);
    far::fax peer({}, {true});
    for (int tick = 0; tick < 200 * 50 && !peer.ended(); ++tick)
        call.exchange(peer, damaging("ffc060 00", 1000));
    call.hang_up();
    EXPECT_TRUE(call.received.ends_with("page=1\naborted?cause=bad-connection&description=error "
                                        "correction aborted, max. tries\n"))
        << call.received;
}

TEST(webfax, stops_asking_a_call_that_always_answers_with_audio) {
    fax_call call;
    call.order("/in.sff?direction=incoming");
    call.connect(coder::g711a);
    size_t answered = 0;
    while (answered < call.received.size() && answered < 1000) {
        answered = call.received.size();
        call.send_event(channel_event_init{{.coder = coder::g711a}});
    }
    EXPECT_LT(answered, 1000u);
    run_for(121 * 50);
    EXPECT_TRUE(call.received.ends_with("DISCaborted?cause=timeout&description=T.38 connection\n"))
        << call.received;
}

TEST(webfax, sends_the_calling_tone_until_it_requests_t38) {
    const struct {
        uint16_t coder, packet_ms;
        size_t payload, packets;
    } cases[] = {
        {coder::g711a, 0, 480, 99}, {coder::g729a, 25, 20, 299}, {coder::g723_63, 70, 48, 99}};
    for (const auto& one : cases) {
        fax_call call;
        EXPECT_EQ(modman::create_channel(16, call, 0, "SECOND", nullptr), nullptr);
        call.drive->files["/f"] = sff_start;
        call.order("/f?direction=outgoing");
        call.connect(one.coder, one.packet_ms);
        call.order("CONNECTED");
        run_for(299);
        EXPECT_EQ(call.received, "");
        run_for(100);
        EXPECT_EQ(call.received, "CHANNEL_INIT\n");

        const std::vector<memory_datagram> sent = call.far_port.take_datagrams();
        EXPECT_EQ(sent.size(), one.packets);
        std::string audio;
        for (const memory_datagram& d : sent)
            audio += d.data.str().substr(12);
        EXPECT_EQ(audio.size(), one.packets * one.payload);
        if (one.coder != coder::g711a)
            continue;
        int periods = 0;
        for (size_t i = 1; i < 4000; ++i)
            periods += audio[i] & ~audio[i - 1] & 0x80 ? 1 : 0;
        EXPECT_NEAR(periods, 550, 2);
        EXPECT_EQ(audio.substr(4000, 24000), std::string(24000, '\xd5'));
        EXPECT_EQ(audio.substr(28000, 4000), audio.substr(0, 4000));
    }
}

TEST(webfax, uses_the_modem_of_a_signal_processor_until_the_call_has_t38) {
    struct dsp_channel final : event_recorder<>, channel_ctrl {
        void* get_interface(interface_id) override { return static_cast<channel_ctrl*>(this); }
        coder_list get_coders() override { return {{coder::g711u}, true}; }
    };
    struct dsp_driver final : resource_driver {
        serial* create_channel(int type, serial& user, context_t, const char*, serial*) override {
            dsp_channel* made = type == 17 ? &audio : type == 18 ? &modem : nullptr;
            if (made)
                made->partner = &user;
            return made;
        }
        serial& driver_serial() override { return closes; }
        dsp_channel audio, modem;
        event_recorder<> closes;
    } dsp;
    modman::register_driver(dsp);
    fax_call call(19);
    EXPECT_EQ(get_interface<channel_ctrl>(*call.channel.get())->get_coders().coders.size(), 1u);
    call.send_event(channel_event_init{{.coder = coder::g711u}});
    call.send_event(channel_event_connect{});
    call.order("/in.sff?direction=incoming");
    run_for(10);
    EXPECT_EQ(dsp.audio.received(), "CHANNEL_INIT CHANNEL_PCM_INFO");
    EXPECT_EQ(dsp.modem.received(), "CHANNEL_INIT CHANNEL_CONNECT CHANNEL_PCM_INFO PH-FAX-SEND");
    EXPECT_EQ(hex(dsp.modem.last<ph_event_fax_send>().data), "000001040000"); // CED

    call.send_event(channel_event_init{{.coder = coder::t38tcp}});
    for (dsp_channel* each : {&dsp.audio, &dsp.modem}) {
        EXPECT_EQ(each->received(), "CHANNEL_DISCONNECT");
        each->send(ph_event_deactivate{});
        EXPECT_EQ(dsp.closes.last<serial_event_close>().closing, each);
    }
    EXPECT_EQ(call.received, "CHANNEL_UNPAUSE_DONE\n");
}
