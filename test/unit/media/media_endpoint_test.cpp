#include "test/unit/media/fake_channel.h"
#include "test/unit/rig/media_rig.h"

using namespace tarv_os;

namespace {

// Plays the call layer, which connects two endpoints.
struct joining_logic final : serial {
    joining_logic(serial& a, serial& b) : serial("LOGIC"), a(a), b(b) {
        a.bind(*this, 0);
        b.bind(*this, 0);
    }
    void serial_event(serial* sender, event& e) override {
        send(sender == &a ? b : a, std::move(e));
    }
    serial &a, &b;
};

packet local_descriptor(uint32_t id, std::initializer_list<uint16_t> coders) {
    channels made{.type = channels_type::local, .id = id};
    for (const uint16_t coder : coders)
        made.add_coder({.coder = coder, .rate = 8000});
    return made.encode();
}

class media_endpoints : public testing::Test {
protected:
    // Sends the packets described by `story`, and returns the frames played. Each word is a packet
    // with a frame for each character, or half a frame after "h". A number sets the time stamp of
    // the next packet, in frames. "." lets a tick pass.
    std::string play(const std::string& story) {
        std::istringstream words(story);
        for (std::string word; words >> word;) {
            std::string audio;
            if (word[0] == '.')
                for (size_t i = 0; i < word.size(); ++i)
                    one.tick();
            else if (str::is_digit(word[0]))
                timestamp = 0xffffff00 + static_cast<uint32_t>(std::stod(word) * 160);
            else
                for (const char c : word.substr(word[0] == 'h'))
                    audio.append(word[0] == 'h' ? 80 : 160, c);
            if (!audio.empty())
                one.ph_recv(packet(audio), std::exchange(timestamp, timestamp + audio.size()), 8);
        }
        return std::exchange(one.played, {});
    }

    stack_kernel kernel;
    running_time time;
    speaking_endpoint one, other;
    uint32_t timestamp = 0;
};

} // namespace

TEST_F(media_endpoints, play_frames_in_the_order_of_their_time_stamps) {
    const std::pair<const char*, const char*> cases[] = {
        {"0 a . b . c . d ....", "...abcd"},
        {"0 a 2 c 1 b .......", "...abc."},
        {"0 a 2 c ..... 1 b ..", "...a.c."},    // b comes too late
        {"0 a 0 b 40 c .....", "...a."},        // b has the time stamp of a; c comes too early
        {"0 a 1.5 hbcc 1 hx ......", "...abc"}, // packets with half frames
        {"0 ha .....", "....."}};
    for (const auto& [story, played] : cases) {
        one.configure_g711();
        // Plays the rest of earlier audio.
        play(". z ................................................");
        one.configure_g711();
        play(".");
        EXPECT_EQ(play(story), played) << story;
    }
}

TEST_F(media_endpoints, keep_the_delay_within_its_limits_and_follow_a_new_clock) {
    one.configure_g711();
    play(". 0 aaaaaaaaaaaa");
    std::string played;
    for (int i = 0; i < 420; ++i)
        played += play(". a");
    played = play("x ....................");
    EXPECT_EQ(played.find('x'), 13u) << played; // two frames were dropped

    play("9000");
    for (int i = 0; i < 10; ++i)
        played = play("b .");
    EXPECT_EQ(played, "b");
}

TEST_F(media_endpoints, accept_any_packet_time) {
    for (const uint32_t ms : {0u, 1u, 5u, 256u, 257u, 701u, 65535u}) {
        const uint32_t samples = one.configure({media_type::g711a, ms, ms * 8, 0, 60, 120});
        EXPECT_EQ(samples, ms <= 256 ? ms * 8 : 0);
        for (uint32_t i = 0; i < 300; ++i) {
            one.play(jitter_buffer::delivery::play_out);
            one.ph_recv(packet(std::string(7000, 'x')), i * samples + i % 7, 8);
        }
        EXPECT_EQ(str::contains(std::exchange(one.played, {}), "xxx"), samples != 0) << ms;
    }
}

TEST_F(media_endpoints, split_g723_into_frames_by_their_type) {
    one.configure({media_type::g723, 30, 0, 40, 50, 60});
    play(".");
    const std::string frames = '\0' + std::string(23, 'a') + '\1' + std::string(19, 'b') + "\2ccc";
    one.ph_recv(packet(frames + '\0' + "cut"), 0, 4);
    EXPECT_EQ(play("....."), ".abc.");
}

TEST_F(media_endpoints, are_connected_by_local_channels) {
    one.descriptor = local_descriptor(1, {coder::g722, coder::g729, coder::g711a});
    other.descriptor = local_descriptor(2, {coder::g711u, coder::g711a, coder::g722});
    joining_logic logic(one, other);
    event_recorder<> listener;
    listener.partner = &other;
    listener.send(ph_event_dtmf_recv{reinterpret_cast<context_t>(static_cast<serial*>(&listener))});
    // In the second round, the old channels must close first.
    for (int round = 0; round < 2; ++round) {
        logic.send(one, channel_event_unpause{});
        logic.send(other, channel_event_unpause{});
        serial_queue_run();
        EXPECT_TRUE(mem_client_count_is("local_channel", 2));
        EXPECT_EQ(std::exchange(one.init, {}).value().coder, coder::g711a);
        EXPECT_EQ(other.init.value().coder, coder::g711a);
        EXPECT_EQ(std::exchange(other.init, {}).value().peer_id, 1u);

        one.configure_g711();
        other.configure_g711();
        one.to_send = other.to_send = " abc";
        for (int i = 0; i < 8; ++i, serial_queue_run()) {
            one.tick();
            other.tick();
        }
        EXPECT_EQ(std::exchange(other.played, {}), ".... abc");
        one.bearer().rtp_dtmf('c');
        serial_queue_run();
        EXPECT_EQ(listener.last<ph_event_dtmf_far>().digit, 'C');
    }
    EXPECT_FALSE(one.close());
    serial_queue_run();
    EXPECT_TRUE(one.closed && other.close());
    EXPECT_TRUE(mem_client_count_is("local_channel", 0));
}

TEST_F(media_endpoints, answer_every_offer) {
    event_recorder<> lender, second, third, fourth;
    fake_channel lent;
    const auto offer = [&](event_recorder<>& from) {
        from.partner = &one;
        from.send(channel_event_media_initialized{&from});
    };
    const auto lend = [&] {
        lent.bind(one);
        serial_queue_run();
    };
    offer(lender);
    lend();
    offer(second);
    EXPECT_EQ(second.received(), "");
    offer(third);
    EXPECT_EQ(second.received(), "CHANNEL_MEDIA_REJECT");
    lender.send(channel_event_media_unbind{});
    EXPECT_EQ(third.received(), "CHANNEL_MEDIA_BIND");

    lend();
    offer(fourth);
    EXPECT_FALSE(one.close());
    third.send(channel_event_media_unbind{});
    EXPECT_TRUE(one.closed);
    offer(second);
    EXPECT_EQ(fourth.received() + " " + second.received(),
              "CHANNEL_MEDIA_REJECT CHANNEL_MEDIA_REJECT");
}

// The owner knows the call, so it can log whose audio is missing.
TEST_F(media_endpoints, pass_alarms_to_the_owner_of_a_borrowed_channel) {
    event_recorder<> owner;
    fake_channel lent;
    owner.partner = &one;
    owner.send(channel_event_media_initialized{&owner});
    lent.bind(one);
    serial_queue_run();
    if (lent.reports_to)
        lent.reports_to->media_error(0x50001, "No Media Data received", "RTP");
    serial_queue_run();
    EXPECT_EQ(owner.received(), "CHANNEL_MEDIA_BIND LOG_ERROR");
    owner.send(channel_event_media_unbind{});
}

// The owner of a lent channel may end before it has asked for its return, or while it is being
// returned.
TEST_F(media_endpoints, close_a_channel_whose_owner_has_gone) {
    struct lender final : serial, medialib {
        lender() : serial("OWNER"), medialib(static_cast<serial&>(*this)) {}
        void serial_event(serial* sender, event& e) override { lending_event(*sender, e); }
        void initialized(const media_transport&) override { media_initialized(); }
    };
    struct killer final : serial {
        using serial::serial;
        void serial_event(serial*, event&) override { victim.reset(); }
        std::unique_ptr<lender> victim;
    } end("END");
    memory_network net;
    const media_device device(net, "NET", ip_addr::v4(192, 0, 2, 1));
    enum moment : uint8_t { before_return, when_asked_for_return, during_return };
    for (const moment when : {before_return, when_asked_for_return, during_return}) {
        end.victim = std::make_unique<lender>();
        end.victim->serial::bind(one, 0);
        end.victim->media_initialize({.flags = channels::no_ice});
        serial_queue_run();
        if (when != before_return)
            end.victim->media_close();
        if (when == during_return)
            end.send(end, channel_event_pause{});
        else
            end.victim.reset();
        serial_queue_run();
        EXPECT_TRUE(mem_client_count_is("rtp_channel", 0)) << when;
    }
    EXPECT_TRUE(one.close());
}
