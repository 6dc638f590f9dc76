#include "common/lib/packet.h"

#include <gtest/gtest.h>

using namespace tarv_os;

static std::vector<size_t> buffers(const packet& p) {
    std::vector<size_t> sizes;
    packet_cursor at;
    for (auto b = p.next_buffer(at); !b.empty(); b = p.next_buffer(at))
        sizes.push_back(b.size());
    return sizes;
}

using sizes = std::vector<size_t>;

TEST(packet, fills_free_space_in_its_blocks_before_adding_new_ones) {
    packet p(nullptr, 600);
    p.put_tail(std::string(20, 't'));
    EXPECT_EQ(buffers(p), (sizes{512, 96, 12}));
    p.put_head("abc");
    p.put_head(std::string(30, 'h'));
    EXPECT_EQ(buffers(p), (sizes{1, 32, 512, 96, 12}));
    EXPECT_EQ(p.copy_head(33).str(), std::string(30, 'h') + "abc");
}

// A peer may send a message byte by byte.
TEST(packet, joins_small_pieces_in_common_blocks) {
    packet p("a");
    const packet shared = p;
    for (int i = 0; i < 1000; ++i)
        p.join(packet("b"));
    EXPECT_EQ(p.str(), "a" + std::string(1000, 'b'));
    EXPECT_EQ(shared.str(), "a");
    EXPECT_LT(buffers(p).size(), 50u);
}

TEST(packet, copies_share_bytes_until_one_grows) {
    packet original("abc");
    original.set_sort_key(4);
    original.chain_append(packet("next"));
    packet copy = original;
    copy.put_tail("def");
    copy.put_head("x");
    EXPECT_EQ(original.str(), "abc");
    EXPECT_EQ(copy.str(), "xabcdef");
    EXPECT_EQ(copy.sort_key(), 4);
    EXPECT_EQ(copy.next()->str(), "next");
    EXPECT_FALSE(original.bytes_only().next());
}

TEST(packet, returns_as_many_bytes_as_it_has) {
    char area[8] = "-------";
    packet p("abcde");
    EXPECT_EQ(p.look_tail(area, 7), 5);
    EXPECT_STREQ(area, "--abcde");
    EXPECT_EQ(p.get_head(area, 2), 2);
    EXPECT_EQ(p.get_tail(nullptr, 9), 3);
    EXPECT_TRUE(p && p.empty());
    EXPECT_EQ(packet().get_head(area, 2), 0);
}

TEST(packet, lines) {
    packet p("abc\r");
    p.join(packet("\n\ndef"));
    int start, length;
    ASSERT_TRUE(p.find_empty_line(start, length));
    EXPECT_EQ(start, 3);
    EXPECT_EQ(length, 3);
    char line[4] = "old";
    EXPECT_EQ(packet(p).get_line(line, 3), 3);
    EXPECT_STREQ(line, "old");
    EXPECT_EQ(p.get_line(line, 4), 3);
    EXPECT_STREQ(line, "abc");
    EXPECT_EQ(p.get_line(line, 4), 0);
    EXPECT_EQ(packet_get_line_packet(p).str(), "def");
    EXPECT_FALSE(p);
}

TEST(packet, cursor_continues_over_bytes_added_later) {
    packet p("abc");
    packet_cursor at = p.end();
    p.put_tail(std::string(600, 'x'));
    char two[3] = {};
    EXPECT_EQ(p.read(at, two, 2), 2);
    EXPECT_STREQ(two, "xx");
    EXPECT_EQ(p.copy_part(at, 1000).length(), 598);
    EXPECT_EQ(p.read(at, two, 1), 0);
}

TEST(queue, keeps_equal_sort_keys_in_order_of_arrival) {
    queue q;
    for (const char* text : {"5a", "3", "5b"}) {
        packet p(text);
        p.set_sort_key(text[0] - '0');
        q.put_sorted(std::move(p));
    }
    packet chain = q.get_all();
    EXPECT_EQ(chain.str() + chain.next()->str() + chain.next()->next()->str(), "35a5b");
    q.put_tail(std::move(chain));
    EXPECT_EQ(q.count(), 3);
    EXPECT_EQ(q.get_tail().str(), "5b");
}
