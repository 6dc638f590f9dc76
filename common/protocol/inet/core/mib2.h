// Support for serving the groups of MIB-II (RFC 1213).
#pragma once

#include "common/os/mib.h"

#include <functional>

namespace tarv_os {

namespace mib2_group {
enum : uint32_t { interfaces = 2, ip = 4, icmp = 5, tcp = 6, udp = 7 };
}

// An SNMP request: get or get-next.
struct mib_request {
    context_t code; // code of the registration, from mib2_code()
    oid name;
    bool next;
};

// Makes the code that identifies a registration with the SNMP agent.
constexpr context_t mib2_code(uint32_t group, uint32_t first_id) {
    return group << 16 | first_id;
}

// Registers the scalars from one id to another; without ids, the whole group.
void mib2_register(serial& agent, serial& stack, uint32_t group, uint32_t from = 0,
                   uint32_t to = 0);

inline mib_var mib_integer(uint32_t value) {
    return {mib_type::integer, value};
}
inline mib_var mib_address(const ip_addr& value) {
    return {mib_type::address, value};
}

// The scalars of a group from one id to another. They are counters, except for the `others`.
class mib2_scalars {
public:
    struct other {
        uint8_t id;
        mib_type type;
        uint32_t value = 0;
    };
    mib2_scalars(uint32_t group, uint8_t from, uint8_t to,
                 std::initializer_list<other> others = {});
    mib2_scalars(const mib2_scalars&) = delete;

    uint32_t& operator[](uint8_t id) { return values_[id - from_]; }
    context_t code() const { return mib2_code(group_, from_); }

    void register_mib(serial& agent, serial& stack) const;
    std::optional<mib_binding> lookup(const mib_request& request) const;

private:
    std::vector<mib_group::variable> variables(std::initializer_list<other> others);

    const uint32_t group_;
    const uint8_t from_;
    std::vector<uint32_t> values_;
    mib_group names_;
};

// A MIB table. Its owner provides the rows and cells.
class mib2_table {
public:
    using row = std::vector<uint32_t>; // the index of a row
    // Returns the index of the row after `after`, or the first one if `after` is empty. Returns
    // null at the end.
    using next_row_function = std::function<std::optional<row>(const row& after)>;
    using cell_function = std::function<std::optional<mib_var>(const mib_cell&)>;

    mib2_table(uint32_t group, uint32_t id, uint32_t columns, next_row_function next_row,
               cell_function cell);

    context_t code() const { return code_; }
    void register_mib(serial& agent, serial& stack) const;
    std::optional<mib_binding> lookup(const mib_request& request) const;

private:
    std::optional<mib_cell> cell_named(const oid& name) const;

    const context_t code_;
    const uint32_t columns_;
    const oid entry_;
    const mib_group names_;
    next_row_function next_row_;
    cell_function cell_;
};

} // namespace tarv_os
