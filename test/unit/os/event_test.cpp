#include "common/os/event.h"

#include "common/lib/packet.h"
#include "common/os/retire.h"

#include <gtest/gtest.h>

using namespace tarv_os;

namespace {

struct greeting {
    static constexpr event_type type{0x2101, "GREETING"};
    std::string what;
};

struct question {
    static constexpr query_type type{0x2102, "QUESTION"};
    int asked = 0;
    int answer = 0;
};

struct listener : serial {
    std::vector<std::string> received;
    std::function<void(serial*, event&)> then;

    explicit listener(const char* name) : serial(name) {}
    void serial_event(serial* sender, event& e) override {
        if (!dispatch<&listener::on_greeting, &listener::on_question>(*this, e))
            received.push_back("?");
        if (then)
            then(sender, e);
    }
    void on_greeting(greeting& e) { received.push_back(e.what); }
    void on_question(question& e) { e.answer = e.asked + 1; }
};

} // namespace

TEST(event, events_arrive_in_the_order_of_sending_for_all_receivers) {
    listener a("a"), b("b");
    std::string order;
    a.then = [&](serial*, event& e) {
        order += "a" + e.as<greeting>()->what;
        if (order.size() < 6)
            a.send(a, greeting{"3"});
    };
    b.then = [&](serial*, event& e) { order += "b" + e.as<greeting>()->what; };
    a.send(a, greeting{"1"});
    a.send(b, greeting{"2"});
    EXPECT_EQ(order, "");
    serial_queue_run();
    EXPECT_EQ(order, "a1b2a3");
}

TEST(event, a_forwarded_event_goes_after_the_waiting_ones) {
    listener from("from"), relay("relay"), to("to");
    relay.then = [&](serial*, event& e) { relay.send(to, std::move(e)); };
    from.send(relay, greeting{"1"});
    from.send(to, greeting{"2"});
    from.send(relay, greeting{"3"});
    serial_queue_run();
    EXPECT_EQ(to.received, (std::vector<std::string>{"2", "1", "3"}));
}

TEST(event, events_to_a_deleted_serial_are_dropped_and_events_from_it_arrive) {
    listener a("a");
    auto b = std::make_unique<listener>("b");
    serial* volatile old = b.get(); // volatile hides from g++ that the object is deleted
    serial* sender = nullptr;
    a.then = [&](serial* from, event&) { sender = from; };
    a.send(*b, greeting{"lost"});
    b->send(a, greeting{"last words"});
    b.reset();
    a.send(*old, greeting{"too late"});
    serial_queue_run();
    EXPECT_EQ(a.received, std::vector<std::string>{"last words"});
    EXPECT_EQ(sender, old);
    EXPECT_FALSE(serial_is_alive(old));
    EXPECT_FALSE(serial_is_alive(nullptr));
}

TEST(event, a_late_answer_does_not_reach_a_new_object_at_the_same_address) {
    std::optional<listener> asker("asker");
    const serial_ref remembered(&*asker);
    EXPECT_EQ(remembered.get(), &*asker);
    serial* old = &*asker;
    asker->send(*asker, greeting{"late"});
    asker.emplace("another");
    EXPECT_EQ(&*asker, old);
    EXPECT_EQ(remembered.get(), nullptr);
    serial_queue_run();
    EXPECT_TRUE(asker->received.empty());
}

TEST(event, a_query_is_answered_before_older_events) {
    listener a("a"), b("b");
    a.send(b, greeting{"waits"});
    EXPECT_EQ(a.ask(b, question{.asked = 41}).answer, 42);
    EXPECT_TRUE(b.received.empty());
    serial_queue_run();
}

TEST(event, carries_the_context_of_the_binding) {
    listener user("user"), provider("provider"), other("other");
    context_t context = 0;
    user.then = other.then = [&](serial*, event& e) { context = e.context(); };
    provider.send_bound(greeting{"nobody"});
    EXPECT_TRUE(provider.bind(user, 7));
    EXPECT_FALSE(provider.bind(other, 8));
    provider.send_bound(greeting{});
    serial_queue_run();
    EXPECT_EQ(context, 7u);
    provider.send(other, greeting{});
    serial_queue_run();
    EXPECT_EQ(context, 0u);
}

TEST(event, packet_holds_one_event_and_copies_it) {
    packet p(greeting{"inside"});
    packet copy = p;
    p.held_event()->as<greeting>()->what = "changed";
    EXPECT_EQ(copy.held_event()->as<greeting>()->what, "inside");
    EXPECT_FALSE(copy.held_event()->is<question>());
}

TEST(event, retired_object_outlives_its_handler_but_not_the_next_event) {
    struct mortal : retirable {
        listener& witness;
        explicit mortal(listener& witness) : witness(witness) {}
        ~mortal() override { witness.received.push_back("deleted"); }
    };
    listener a("a"), b("b");
    a.then = [&](serial*, event&) {
        retire(std::make_unique<mortal>(b));
        a.send(b, greeting{"within"});
        serial_queue_run();
        a.send(b, greeting{"next"});
    };
    a.send(a, greeting{});
    serial_queue_run();
    EXPECT_EQ(b.received, (std::vector<std::string>{"within", "deleted", "next"}));
}
