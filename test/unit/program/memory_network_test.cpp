// Tests of the network in memory. Many other tests rely on it to lose, reorder and close as
// configured.
#include "test/unit/rig/memory/memory_network.h"

#include "test/unit/rig/stack_rig.h"

#include <gtest/gtest.h>

namespace tarv_os {
namespace {

struct two_hosts_in_memory : testing::Test {
    no_script script;
    memory_network net;
    memory_host& left = net.add_host("LEFT", ip_addr::v4(192, 0, 2, 1));
    memory_host& right = net.add_host("RIGHT", ip_addr::v4(192, 0, 2, 2));
    memory_peer client{left}, server{right};
};

TEST_F(two_hosts_in_memory, datagrams_are_delivered_lost_doubled_or_overtaken) {
    using enum datagram_fate;
    net.fate = [](memory_datagram& d) {
        return std::array{lost, reordered, duplicated, arrives}[d.data.str()[0] - 'a'];
    };
    client.bind_datagrams(0);
    server.bind_datagrams(5004);
    for (const char* data : {"a", "b", "c", "d"})
        client.send_to({right.addr(), 5004}, data);
    std::string came;
    for (const memory_datagram& each : server.take_datagrams())
        came += each.data.str();
    EXPECT_EQ(came, "ccbd");
}

TEST_F(two_hosts_in_memory, a_connection_can_be_refused_half_closed_and_lost) {
    EXPECT_FALSE(client.connect({right.addr(), 80}));
    server.listen(80);
    ASSERT_TRUE(client.connect({right.addr(), 80}));
    client.write("question");
    client.close();
    EXPECT_EQ(server.read(), "question");
    EXPECT_FALSE(server.connected());
    server.write("answer");
    server.close();
    EXPECT_EQ(client.read(), "answer");
    EXPECT_FALSE(client.connected());

    ASSERT_TRUE(client.connect({right.addr(), 80}));
    net.unplug(right.addr());
    serial_queue_run();
    EXPECT_FALSE(client.connected() || server.connected());
    EXPECT_FALSE(client.connect({right.addr(), 80}));
}

TEST_F(two_hosts_in_memory, a_slow_network_keeps_the_order_of_a_connection) {
    const running_time time;
    net.delay = [](const ip_addr&, const ip_addr&) { return 3; };
    server.listen(80);
    EXPECT_FALSE(client.connect({right.addr(), 80}));
    run_for(6);
    ASSERT_TRUE(client.connected());
    client.write("one ");
    server.write("answer");
    run_for(1);
    client.write("two");
    client.close();
    EXPECT_EQ(server.read() + client.read(), "");
    run_for(2);
    EXPECT_EQ(server.read() + client.read(), "one answer");
    EXPECT_TRUE(server.connected());
    run_for(1);
    EXPECT_EQ(server.read(), "two");
    EXPECT_FALSE(server.connected());
}

} // namespace
} // namespace tarv_os
