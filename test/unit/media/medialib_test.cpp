#include "common/os/module.h"
#include "common/voip/ph_event.h"
#include "test/os/kernel.h"
#include "test/unit/debug_recorder.h"
#include "test/unit/kernel_answers.h"
#include "test/unit/media/fake_channel.h"

#include <random>

using namespace tarv_os;

namespace {

// Plays a signalling channel, which offers its media channel, or a media endpoint, which borrows
// it.
struct side final : serial, medialib {
    explicit side(const char* name) : serial(name), medialib(static_cast<serial&>(*this)) {}

    std::string events; // trace of the events, except those by which a channel is lent
    int closes_awaited = 0;
    std::function<void()> after_event = [] {};

    void close() {
        if (!media_close())
            closes_awaited = 1;
    }
    void serial_event(serial* sender, event& e) override {
        if (!lending_event(*sender, e)) {
            trace_text text(500);
            e.trace(text);
            if (const auto* dtmf = e.as<ph_event_rtp_dtmf>())
                text.print(" %c", dtmf->digit);
            events += text.str() + ";";
        }
        after_event();
    }
    void media_closed() override { EXPECT_EQ(closes_awaited--, 1); }
    void bind_request(serial& from) override {
        if (closes_awaited)
            medialib::bind_request(from);
        else
            accept(from);
    }
};

class medialib_channel : public testing::Test {
protected:
    medialib_channel() {
        const char* const line[] = {"MEDIA"};
        media.reset(module::find("media")->create(line));
        rtp_channels = fake_channel::make;
        fake_channel::activated = [](media_user& owner) { // called instead of media_closed()
            static_cast<side&>(owner).closes_awaited = 0;
        };
    }
    ~medialib_channel() {
        rtp_channels = make_rtp_channel;
        fake_channel::all.clear();
        fake_channel::next_kind = fake_channel::kind::rtp;
    }
    std::unique_ptr<module_entity> media;
};

} // namespace

// The lender and the borrower act in random order, even while events between them are still queued.
TEST_F(medialib_channel, is_closed_once_and_never_while_it_is_lent) {
    for (unsigned seed = 0; seed < 20000 && !HasFailure(); ++seed) {
        SCOPED_TRACE(seed);
        std::minstd_rand random(seed);
        const auto chance = [&](unsigned n) { return random() % n == 0; };
        fake_channel::next_kind = chance(4) ? fake_channel::kind::local : fake_channel::kind::rtp;
        side owner("owner"), borrower("taker");
        owner.bind(borrower, 0);
        const auto act = [&] {
            if (chance(3))
                owner.media_initialize({});
            if (chance(20))
                borrower.media_initialize({});
            if (chance(2))
                owner.media_initialized();
            if (chance(6))
                owner.close();
            if (chance(6))
                borrower.close();
            owner.media_sendrecv();
        };
        owner.after_event = borrower.after_event = act;
        for (int i = 0; i < 5; ++i) {
            act();
            if (chance(2))
                serial_queue_run();
        }
        owner.after_event = borrower.after_event = [] {};
        borrower.close();
        owner.close();
        serial_queue_run();
        EXPECT_EQ(owner.closes_awaited + borrower.closes_awaited, 0);
        for (const auto& channel : fake_channel::all)
            EXPECT_TRUE(channel->closed);
        fake_channel::all.clear();
    }
}

TEST_F(medialib_channel, gets_the_operations_that_a_borrower_gets_as_events) {
    side owner("owner"), borrower("taker");
    owner.bind(borrower, 0);
    const auto use = [&] {
        kernel_answers kernel;
        channels own{.audio = {.candidates = {{}}}};
        owner.media_local_config(own, 0, srtp_suite::aes128_80);
        EXPECT_EQ(own.key.tag, 1);
        EXPECT_EQ(own.audio.usr.view().size(), 4);
        owner.bearer().media_config({.media_type = media_type::g711a, .rtp_port = 5004});
        owner.bearer().media_connected();
        owner.bearer().media_disconnected();
        owner.media_sendrecv();
        owner.media_recvonly();
        owner.media_sendonly();
        owner.media_inactive();
        owner.media_recording(true);
        owner.bearer().ph_send(packet("a"), 160, 8);
        owner.bearer().ph_fax_send(3, packet("b"));
        owner.bearer().rtp_dtmf('b');
        serial_queue_run();
        return kernel.debug + std::exchange(borrower.events, "");
    };
    EXPECT_EQ(use(), "PH-RECV-RESULT;PH-FAX-RECV-RESULT(control=0x0);");
    owner.media_initialize({});
    EXPECT_EQ(use(),
              "local_config 22 1;media_config 16 [::]:5004;sendrecv;recvonly;sendonly;inactive;"
              "recording 1;ph_send a 160 8;ph_fax_send 3 b;rtp_dtmf b;");
    owner.media_initialized();
    serial_queue_run();
    EXPECT_EQ(use(), "CHANNEL_MEDIA_LOCAL_CONFIG;CHANNEL_MEDIA_CONFIG (10,[::]:5004,0/0);"
                     "CHANNEL_MEDIA_CONNECTED;CHANNEL_MEDIA_DISCONNECTED;CHANNEL_MEDIA_SENDRECV;"
                     "CHANNEL_MEDIA_RECVONLY;CHANNEL_MEDIA_SENDONLY;CHANNEL_MEDIA_INACTIVE;"
                     "CHANNEL_RECORDING(on=1);PH-SEND;PH-FAX-SEND(control=0x3);PH-RTP-DTMF B;");
    borrower.close();
    serial_queue_run();
    EXPECT_EQ(fake_channel::all.at(0)->reports_to, &owner); // it gets audio and alarms again
    owner.close();
    serial_queue_run();
}

TEST_F(medialib_channel, must_be_closed_before_its_owner_is_destroyed) {
    const auto leak = [] {
        auto owner = std::make_unique<side>("SIP");
        owner->media_initialize({});
        const debug_recorder shown;
        owner.reset();
    };
    EXPECT_EXIT(leak(), testing::ExitedWithCode(1), "channel not closed: handler=SIP.0 mod= ch");
}

TEST_F(medialib_channel, returns_its_processing_budget_when_no_channel_is_created) {
    side owner("owner");
    const int used = the_kernel().mips;
    ASSERT_TRUE(kernel::alloc_mips(3));
    rtp_channels = make_rtp_channel; // creates no channel without a socket provider
    owner.media_initialize({.mips = 3});
    EXPECT_EQ(the_kernel().mips, used);
}
