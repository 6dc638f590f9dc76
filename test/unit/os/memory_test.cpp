#include "common/os/memory.h"

#include "common/lib/format.h"
#include "common/lib/packet.h"

#include <gtest/gtest.h>

using namespace tarv_os;

namespace {

void describe_holder(const void* ticket, packet& into) {
    into.put_tail(*static_cast<const char* const*>(ticket));
}

struct ticket {
    MEM_CLASS_DESCRIBED(ticket, "test_ticket", describe_holder)
    const char* holder = "";
};

// Belongs to the same memory class as `ticket`, but is larger.
struct season_ticket {
    MEM_CLASS(season_ticket, "test_ticket")
    const char* holder = "";
    char days[100];
};

struct teller : serial {
    MEM_CLASS(teller, "test_teller")
    serial* sender_seen = nullptr;
    teller() : serial("teller") {}
    void serial_event(serial* sender, event&) override { sender_seen = sender; }
};

} // namespace

TEST(mem_class, counts_and_lists_living_objects) {
    auto a = std::make_unique<ticket>(), b = std::make_unique<ticket>();
    auto c = std::make_unique<season_ticket>();
    a->holder = "first";
    c->holder = "third";
    EXPECT_EQ(mem_stamp(b.get()), mem_stamp(a.get()) + 1);
    b.reset();
    EXPECT_TRUE(mem_client_count_is("test_ticket", 2));
    EXPECT_TRUE(mem_client_count_is("TEST_ticket", 2));
    EXPECT_FALSE(mem_client_count_is("test_ticket", 3));
    EXPECT_FALSE(mem_client_count_is("test_tick", 2));
    EXPECT_FALSE(mem_client_count_is("unheard_of", 0));
    packet dump;
    mem_client_dump("test_ticket", dump);
    EXPECT_EQ(dump.str(), lib_string("   0(%x): first\r\n   1(%x): third\r\n",
                                     static_cast<void*>(a.get()), static_cast<void*>(c.get())));
}

TEST(mem_class, a_new_serial_is_never_taken_for_the_sender_of_an_old_event) {
    teller receiver;
    auto sender = std::make_unique<teller>();
    const auto old = reinterpret_cast<uintptr_t>(sender.get());
    sender->send(receiver, serial_event_close{});
    sender.reset();
    std::vector<std::unique_ptr<teller>> later(100);
    for (auto& made : later) {
        made = std::make_unique<teller>();
        EXPECT_NE(reinterpret_cast<uintptr_t>(made.get()), old);
    }
    serial_queue_run();
    EXPECT_EQ(reinterpret_cast<uintptr_t>(receiver.sender_seen), old);
}

TEST(mem_block, grows_by_steps_of_32) {
    uint8_t* block = mem_block_alloc_copy("abcdefghijklmnopqrstuvwxyz0123", 30);
    EXPECT_EQ(mem_block_capacity(block), 32u);
    block = mem_block_append(block, block, 10); // appends its own bytes, which move meanwhile
    EXPECT_EQ(mem_block_capacity(block), 64u);
    block = mem_block_insert(block, 1, "--", 2);
    block = mem_block_delete_range(block, 5, 25);
    const std::string_view bytes(reinterpret_cast<char*>(block), mem_block_length(block));
    EXPECT_EQ(bytes, "a--bc23abcdefghij");

    uint8_t* shared = mem_block_addref(block);
    mem_block_free(block);
    EXPECT_EQ(mem_block_shorten(shared, 99), nullptr);
    EXPECT_EQ(mem_block_append(nullptr, nullptr, 5), nullptr);
    EXPECT_EQ(mem_block_strdup(nullptr), nullptr);
}

TEST(text, none_differs_from_the_empty_text) {
    const text none, empty(""), some("some");
    EXPECT_TRUE(!none && empty && none != empty && none == text(nullptr));
    EXPECT_EQ(none.view(), empty.view());
    EXPECT_TRUE(text(some) == "some" && none == static_cast<const char*>(nullptr));
}

TEST(octets, copies_separate_when_one_changes) {
    octets a("abcdef", 6), b = a;
    b.edit()[0] = 'x';
    b.erase(1, 2);
    b.append(a.data(), 2);
    a.insert(3, "--", 2);
    EXPECT_EQ(a, octets("abc--def", 8));
    EXPECT_EQ(b, octets("xdefab", 6));
    a.erase(0, 99);
    EXPECT_TRUE(a && a.empty() && a != octets());
}
