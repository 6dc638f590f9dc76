#include "common/media/t38/t38.h"

#include "test/unit/hex.h"
#include "test/unit/rig/stack_rig.h"

#include <gtest/gtest.h>

using namespace tarv_os;

namespace {

struct t38_end final : serial, t38_user {
    t38_end() : serial("T38") {}
    void serial_timeout(context_t timer) override { callback_timer::expire(timer); }
    void t38_deliver(fax_message m) override {
        events += lib_string("%x%s ", m.control.word, m.data.str());
    }
    void t38_send(packet datagram) override { events += hex(datagram) + " "; }
    void t38_lost() override { events += "lost "; }
    std::string take() { return std::exchange(events, {}); }

    stack_kernel kernel;
    running_time time;
    t38 transport{*this, *this, false, false};
    std::string events;
};

// Returns a datagram with the end of a valid frame, whose data is the last digit of `number`. With
// an odd number, the signal ends, too.
packet frame_datagram(uint16_t number, bool with_secondary = false) {
    const auto message = [](uint16_t n) {
        const auto end = n % 2 ? fax_field::hdlc_fcs_ok_sig_end : fax_field::hdlc_fcs_ok;
        return fax_message{{end, {}}, packet(lib_string(":%u", n % 10))};
    };
    const fax_message before = message(number - 1);
    return udptl_encode(number, message(number), with_secondary ? &before : nullptr, false);
}

} // namespace

TEST(t38, repeats_a_short_message_until_the_next_one_carries_it) {
    t38_end end;
    end.transport.send({fax_indicator::v21_preamble});
    EXPECT_EQ(end.take(), "");
    end.transport.activate(true);
    run_for(4);
    EXPECT_EQ(end.take(), "000001060000 000001060000 ");
    end.transport.send({{fax_field::hdlc_data, {}}, packet("\xff")});
    EXPECT_EQ(end.take(), hex(bytes("0001 06 c001800000ff 0001 01 06")) + " ");

    end.transport.activate(false);
    end.transport.send(
        {{fax_field::hdlc_fcs_ok, fax_carrier::v17_14400}, packet(std::string(31, 'a'))});
    run_for(10);
    EXPECT_EQ(end.take(), "00021dd001800017" + hex(std::string(24, 'a')) + "0000 00030cd001a00006" +
                              hex(std::string(7, 'a')) + "0000 ");
}

TEST(t38, delivers_in_order_and_marks_messages_after_a_gap) {
    const struct {
        // Sequence numbers. A datagram with a negative one also repeats the previous message.
        std::vector<int> numbers;
        const char *at_once, *later;
    } cases[] = {
        {{0, 2, 1, 1, 0}, "200:0 400:1 200:2 ", ""},
        {{0, -2}, "200:0 400:1 200:2 ", ""},
        {{0, 2, -2, 3}, "200:0 400:1 200:2 400:3 ", ""},
        {{0, -3, 4, 6}, "200:0 ", "lost 500:3 200:4 lost 300:6 "},
        {{65534}, "", "lost 300:4 "},
    };
    for (const auto& one : cases) {
        t38_end end;
        end.transport.activate(true);
        for (const int n : one.numbers)
            end.transport.receive(frame_datagram(std::abs(n), n < 0));
        EXPECT_EQ(end.take(), one.at_once);
        run_for(20);
        EXPECT_EQ(end.take(), one.later);
        if (one.numbers[0] != 65534)
            continue;
        for (const int n : {0, 65535, 65534, 1})
            end.transport.receive(frame_datagram(n));
        EXPECT_EQ(end.take(), "400:5 200:0 400:1 ");
    }
}

TEST(t38, limits_the_messages_kept_from_unauthenticated_senders) {
    t38_end end;
    for (int n = 0; n < 1000; ++n)
        end.transport.receive(frame_datagram(n));
    end.transport.activate(true);
    EXPECT_EQ(std::ranges::count(end.take(), ' '), 256);
    for (int n = 2000; n < 3000; ++n)
        end.transport.receive(frame_datagram(n));
    EXPECT_TRUE(mem_client_count_is("t38_oos_packet", 256));
}

TEST(t38, ignores_truncated_datagrams) {
    const stack_kernel kernel;
    const packet whole = frame_datagram(7, true);
    for (int length = 0; length < whole.length(); ++length)
        EXPECT_FALSE(udptl_decode(whole.copy_head(length), false)) << length;
    const auto with_fec = udptl_decode(packet(bytes("0007 01 06 80 0103 01 02aabb")), false);
    EXPECT_TRUE(with_fec && with_fec->primary.size() == 1 && !with_fec->secondary);
}
