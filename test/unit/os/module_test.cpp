#include "common/os/module.h"

#include <gtest/gtest.h>

using namespace tarv_os;

namespace {

struct instance final : module_entity, serial {
    explicit instance(arguments args) : module_entity(args[0]), serial("INSTANCE") {}
    bool configure(arguments args) { return args.size() > 1; }
    serial* get_serial() override { return this; }
    bool cmd(arguments args) override {
        commands += args[0];
        return true;
    }
    std::string commands;
};
module_of<instance> instance_kind("test_instance");

instance* find(const char* name) {
    return static_cast<instance*>(modman::find(name));
}

struct driver final : resource_driver, serial {
    driver(int type) : serial("DRIVER"), type(type) { modman::register_driver(*this); }
    serial* create_channel(int wanted, serial&, context_t, const char*, serial*) override {
        return wanted == type ? this : nullptr;
    }
    serial& driver_serial() override { return *this; }
    void serial_event(serial* sender, event&) override { closes += sender == &modman::manager(); }
    const int type;
    int closes = 0;
};

} // namespace

TEST(modman, names_match_exactly_except_for_a_second_start) {
    const char* const lower[] = {"test_instance", "M0"};
    const char* const upper[] = {"test_instance", "m0"};
    modman::start(lower);
    instance* first = find("M0");
    ASSERT_TRUE(first);
    modman::start(upper);
    modman::start(arguments(lower).first(1));
    EXPECT_FALSE(find("m0"));

    modman::start_cmdline("test_instance M0");
    modman::start_cmdline("test_instance");
    modman::start_cmdline("TEST_INSTANCE M1");
    EXPECT_FALSE(find("M1"));
    EXPECT_TRUE(modman::cmd_cmdline("M0 a b"));
    EXPECT_FALSE(modman::cmd_cmdline("M0"));
    EXPECT_FALSE(modman::cmd_cmdline("m0 a"));
    EXPECT_EQ(first->commands, "a");
    EXPECT_EQ(modman::find_serial("M0"), first);

    delete first;
    instance* second = find("M0");
    ASSERT_TRUE(second && second != first);
    EXPECT_EQ(instance_kind.update(lower, *second), second);
    EXPECT_EQ(instance_kind.update(arguments(lower).first(1), *second), nullptr);
    delete second;
    EXPECT_FALSE(find("M0"));
    EXPECT_FALSE(modman::find_serial(nullptr));
}

TEST(modman, asks_the_drivers_for_channels_in_the_order_of_registration) {
    serial owner("OWNER");
    const auto create = [&](int type) {
        return modman::create_channel(type, owner, 0, "CHANNEL", nullptr);
    };
    EXPECT_FALSE(create(7));
    driver other(6), first(7), second(7);
    { driver gone(8); }
    EXPECT_EQ(create(7), &first);
    EXPECT_FALSE(create(8));
    owner.send(modman::manager(), serial_event_close{&first});
    serial_queue_run();
    EXPECT_EQ(other.closes + first.closes + second.closes, 3);
}
