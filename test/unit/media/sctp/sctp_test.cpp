#include "common/media/sctp/sctp_rtc.h"
#include "test/unit/hex.h"
#include "test/unit/rig/stack_rig.h"

#include <arpa/inet.h>
#include <deque>
#include <gtest/gtest.h>
#include <random>
#include <usrsctp.h>

using namespace tarv_os;

namespace {

struct sctp_end : serial, sctp_user {
    sctp_end() : serial("SCTP") {}
    void serial_timeout(context_t timer) override { callback_timer::expire(timer); }
    void sctp_send(packet whole) override { sent.push_back(whole.str()); }
    void sctp_deliver(packet message) override { delivered += message.str() + ";"; }

    stack_kernel kernel;
    running_time time;
    sctp_rtc association{*this, *this, true};
    std::deque<std::string> sent;
    std::string delivered;
};

// An SCTP association to which the test sends single chunks.
struct scripted_sctp : sctp_end {
    explicit scripted_sctp(uint32_t first_tsn) {
        answer_to(sctp_chunk_type::init, lib_string("00000007 00010000 0010 0010 %08x", first_tsn));
        byte_reader(std::string_view(sent.back()).substr(16)).u32(tag);
    }
    // Sends a chunk to the association, and returns its answer.
    std::string answer_to(sctp_chunk_type type, const std::string& digits, uint8_t flags = 0) {
        const size_t before = sent.size();
        association.receive(sctp_packet_of(tag, {type, flags, bytes(digits)}));
        return sent.size() > before ? hex(sent.back().substr(12)) : "";
    }
    std::string data(uint32_t tsn, const std::string& text, uint8_t flags = 3) {
        return answer_to(sctp_chunk_type::data,
                         lib_string("%08x 0000000000000035", tsn) + hex(text), flags);
    }
    uint32_t tag = 0;
};

} // namespace

TEST(sctp, has_the_checksum_of_rfc_3720) {
    EXPECT_EQ(crc32c(std::string(32, '\0')), 0x8a9136aa);
}

TEST(sctp, works_with_usrsctp) {
    static std::deque<std::string> to_us;
    sctp_end end;
    usrsctp_init_nothreads(
        0,
        [](void*, void* data, size_t length, uint8_t, uint8_t) {
            to_us.emplace_back(static_cast<char*>(data), length);
            return 0;
        },
        nullptr);
    usrsctp_register_address(&end);
    auto* peer = usrsctp_socket(AF_CONN, SOCK_STREAM, IPPROTO_SCTP, nullptr, nullptr, 0, nullptr);
    usrsctp_set_non_blocking(peer, 1);
    sockaddr_conn address{.sconn_family = AF_CONN, .sconn_port = htons(5000), .sconn_addr = &end};
    ASSERT_EQ(usrsctp_bind(peer, reinterpret_cast<sockaddr*>(&address), sizeof address), 0);
    address.sconn_port = htons(6000);
    usrsctp_connect(peer, reinterpret_cast<sockaddr*>(&address), sizeof address);
    const auto talk = [&](int rounds) {
        for (; rounds--; run_for(2), usrsctp_handle_timers(40))
            while (!to_us.empty() || !end.sent.empty()) {
                for (const std::string& one : std::exchange(to_us, {}))
                    end.association.receive(packet(one));
                for (const std::string& one : std::exchange(end.sent, {}))
                    usrsctp_conninput(&end, one.data(), one.size(), 0);
            }
    };
    const auto message_of = [](size_t length) {
        std::string text;
        while (text.size() < length)
            text += std::to_string(text.size());
        return text.substr(0, length);
    };
    talk(2);

    const std::string in = message_of(20000), out = message_of(2500);
    ASSERT_EQ(
        usrsctp_sendv(peer, in.data(), in.size(), nullptr, 0, nullptr, 0, SCTP_SENDV_NOINFO, 0),
        20000);
    talk(50);
    EXPECT_TRUE(end.delivered == in + ";") << end.kernel.debug;

    end.association.sctp_send_application_data(packet(out));
    ASSERT_EQ(end.sent.size(), 3u);
    end.sent.erase(end.sent.begin() + 1);
    talk(20);
    std::string got(4000, '\0');
    socklen_t no_info = 0;
    unsigned info_type = 0;
    int flags = 0;
    got.resize(std::max<ssize_t>(0, usrsctp_recvv(peer, got.data(), got.size(), nullptr, nullptr,
                                                  nullptr, &no_info, &info_type, &flags)));
    EXPECT_TRUE(got == out) << end.kernel.debug;
    EXPECT_TRUE(mem_client_count_is("tx_sctp_packets", 0));

    usrsctp_close(peer);
    talk(50);
    usrsctp_deregister_address(&end);
    EXPECT_EQ(usrsctp_finish(), 0); // the shutdown is complete
}

TEST(sctp, acknowledges_gaps_and_delivers_in_order_when_tsns_wrap) {
    scripted_sctp end(0xfffffffe);
    EXPECT_EQ(hex(end.sent.back().substr(20, 8)), "00014000000a0010");
    EXPECT_EQ(end.answer_to(sctp_chunk_type::cookie_echo, hex(std::string(228, 'x'))), "");
    EXPECT_EQ(end.answer_to(sctp_chunk_type::heartbeat, "0001000578"), "050000090001000578000000");

    end.data(0xfffffffe, "a");
    EXPECT_EQ(end.data(0, "c"), hex(bytes("03000014 fffffffe 00013fff 0001 0000 00020002")));
    EXPECT_EQ(end.data(0, "c"), "");
    EXPECT_EQ(end.data(1, "d"),
              hex(bytes("03000018 fffffffe 00013ffe 0001 0001 00020003 00000000")));
    end.data(0xffffffff, "b");
    end.data(1, "d");
    end.data(2, "no start", 1);
    end.data(3, "no end", 2);
    end.data(4, "e", 2);
    end.data(5, "f", 1);
    EXPECT_EQ(end.delivered, "a;b;c;d;ef;");

    for (uint32_t tsn = 7; tsn < 200; ++tsn)
        end.data(tsn, std::string(1024, 'x'));
    EXPECT_TRUE(mem_client_count_is("rx_sctp_packets", 80));
    end.tag = 0;
    end.answer_to(sctp_chunk_type::init, "00000007 00010000 0010 0010 00000001");
    EXPECT_TRUE(mem_client_count_is("rx_sctp_packets", 0));
}

TEST(sctp, survives_truncated_and_random_chunks) {
    std::mt19937 chance(2);
    scripted_sctp end(0);
    for (int round = 0; round < 5000; ++round, run_for(round % 50 == 0)) {
        std::string value(chance() % 40, '\0');
        for (char& c : value)
            c = static_cast<char>(chance() % 4 ? 0 : chance());
        const auto type = static_cast<sctp_chunk_type>(round % 2 ? 0 : 2 + chance() % 10);
        std::string whole = sctp_packet_of(end.tag, {type, uint8_t(chance()), value}).str();
        whole[15] ^= chance() % 8 ? 0 : static_cast<char>(chance());
        whole.resize(std::max<size_t>(12, whole.size() - chance() % 3));
        std::ranges::reverse_copy(network_order(sctp_checksum(whole)), whole.begin() + 8);
        end.association.receive(packet(whole.substr(0, round % 100 ? whole.size() : round / 100)));
        end.association.sctp_send_application_data(packet(value));
    }
    EXPECT_FALSE(end.delivered.empty());
}
