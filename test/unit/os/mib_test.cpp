#include "common/os/mib.h"

#include "test/unit/hex.h"

#include <gtest/gtest.h>

using namespace tarv_os;

namespace {

// Contains the values of the variables below 1.3.6.1.2.1.4.
struct published {
    uint32_t requests = 99, secret = 99;
    octets name;
    oid kind;
    ip_addr addr;
    mib_group group{mib_group::kind::scalars,
                    oid_make(1, 3, 6, 1, 2, 1, 4),
                    {{1, mib_type::counter, &requests},
                     {3, mib_type::octets, &name},
                     {4, mib_type::oid, &kind},
                     {200, mib_type::address, &addr},
                     {9, mib_type::integer, &secret, mib_group::access::write}}};
};

template <class... Arcs>
oid below(Arcs... arcs) {
    return oid_make(1, 3, 6, 1, 2, 1, 4, arcs...);
}

std::string shown(const std::optional<mib_binding>& found) {
    return found ? lib_string("%o ", found->name) + hex(found->var.to_packet().str()) : "none";
}

} // namespace

TEST(mib, a_walk_finds_each_readable_variable_with_its_value) {
    published p;
    EXPECT_EQ(p.requests, 0u);
    p.requests += 0x102;
    p.addr = ip_addr::v4(10, 0, 0, 1);
    EXPECT_TRUE(p.group.set_text(3, "ab"));
    EXPECT_TRUE(p.group.set_oid(4, std::array<uint32_t, 3>{1, 3, 6}));
    struct {
        oid after;
        const char* found;
    } const steps[] = {
        {below(), "1.3.6.1.2.1.4.1.0 0602010000"},
        {below(1), "1.3.6.1.2.1.4.1.0 0602010000"},
        {below(1, 0), "1.3.6.1.2.1.4.3.0 026162"},
        {below(3, 0), "1.3.6.1.2.1.4.4.0 03022b06"},
        {below(4, 0), "1.3.6.1.2.1.4.200.0 0500000000000000000000ffff0a000001"},
        {below(200, 0), "none"}, // data after the end must not be read
        {below(9, 0), "none"},
        {below(1, 1), "none"},
        {below(2, 0), "none"},
        {below(1, 0, 0), "none"},
        {oid_make(1, 3, 6, 1, 2, 1, 5, 1, 0), "none"},
    };
    for (const auto& step : steps)
        EXPECT_EQ(shown(p.group.get_next(step.after)), step.found) << lib_string("%o", step.after);
}

TEST(mib, get_needs_the_full_name) {
    published p;
    EXPECT_EQ(shown(p.group.get(below(1, 0))), "1.3.6.1.2.1.4.1.0 0600000000");
    for (const oid& name : {below(), below(1), below(1, 1), below(257, 0), below(9, 0)})
        EXPECT_EQ(shown(p.group.get(name)), "none") << lib_string("%o", name);
}

TEST(mib, refused_changes_keep_the_value) {
    published p;
    const std::vector<uint8_t> longest(255, 'x'), too_long(256, 'y');
    EXPECT_TRUE(p.group.set_bytes(3, longest));
    EXPECT_FALSE(p.group.set_bytes(3, too_long));
    EXPECT_EQ(p.name.size(), 255u);
    EXPECT_FALSE(p.group.set_bytes(1, longest));
    EXPECT_FALSE(p.group.set_oid(4, std::vector<uint32_t>(40, 1000)));
    EXPECT_EQ(p.kind.length, 0);
    uint32_t elsewhere = 5;
    EXPECT_FALSE(p.group.bind_value(3, elsewhere));
    EXPECT_TRUE(p.group.bind_value(1, elsewhere));
    EXPECT_EQ(shown(p.group.get(below(1, 0))), "1.3.6.1.2.1.4.1.0 0605000000");
}

TEST(mib, a_value_can_be_read_from_its_packet_unless_truncated) {
    const mib_var values[] = {
        {mib_type::gauge, uint32_t{70000}},
        {mib_type::opaque, octets("a\0b", 3)},
        {mib_type::oid, below(1, 0)},
        {mib_type::address, ip_addr::v4(1, 2, 3, 4)},
    };
    for (const mib_var& value : values) {
        const packet whole = value.to_packet();
        const mib_var read = mib_var::from_packet(whole);
        EXPECT_EQ(read.type, value.type);
        EXPECT_TRUE(read.value == value.value) << hex(whole.str());
        const int shortest = value.type == mib_type::opaque ? 1 : whole.length();
        for (int n = 0; n < shortest; ++n)
            EXPECT_EQ(mib_var::from_packet(whole.copy_head(n)).type, mib_type::none) << n;
    }
    EXPECT_EQ(mib_var::from_packet(packet("\x03\x20" + std::string(32, 'x'))).type, mib_type::none);
}

TEST(mib, table_cells_are_found_by_column_and_row) {
    uint32_t index = 0;
    mib_group table(mib_group::kind::table, below(22, 1),
                    {{1, mib_type::integer, &index}, {2, mib_type::octets, {}}});
    index = 3;
    const oid name = below(22, 1, 2, 10, 0, 0, 1);
    const std::optional<mib_cell> cell = table.split_oid(name);
    ASSERT_TRUE(cell);
    EXPECT_EQ(cell->column, 2u);
    EXPECT_EQ(cell->row, (std::vector<uint32_t>{10, 0, 0, 1}));
    EXPECT_EQ(table.make_oid(*cell), name);
    EXPECT_EQ(hex(table.get_by_id(1)->to_packet().str()), "0103000000");
    EXPECT_EQ(hex(table.get_var(2, octets("ab", 2))->to_packet().str()), "026162");
    EXPECT_FALSE(table.get_var(2, uint32_t{1}));
    EXPECT_FALSE(table.get_by_id(2));
}

TEST(mib, group_registers_with_the_agent_if_there_is_one) {
    struct : serial {
        using serial::serial;
        std::vector<mib_event_register> registrations;
        void serial_event(serial*, event& e) override {
            registrations.push_back(*e.as<mib_event_register>());
        }
    } agent("SNMP0");
    serial module("IP");
    published p;
    p.group.register_mib(nullptr, &module, 1);
    p.group.register_mib(&agent, &module, 0x40001, 1, 19);
    serial_queue_run();
    ASSERT_EQ(agent.registrations.size(), 1u);
    EXPECT_EQ(agent.registrations[0].context, 0x40001u);
    EXPECT_EQ(agent.registrations[0].prefix, below());
    EXPECT_EQ(agent.registrations[0].to, 19u);
}
