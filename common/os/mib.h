// Management variables that modules publish to the SNMP agent, and the events between the two.
#pragma once

#include "common/lib/ip_addr.h"
#include "common/lib/oid.h"
#include "common/lib/packet.h"
#include "common/os/event.h"

#include <optional>
#include <span>
#include <variant>
#include <vector>

namespace tarv_os {

enum class mib_type : uint8_t {
    none = 0,
    integer = 1,
    octets = 2,
    oid = 3,
    null = 4,
    address = 5,
    counter = 6,
    gauge = 7,
    ticks = 8,
    opaque = 9,
};

// The error status of SNMP.
enum class mib_error : uint8_t { none = 0, no_such_name = 2, read_only = 4, general = 5 };

using mib_value = std::variant<std::monostate, uint32_t, octets, oid, ip_addr>;

// A value as it travels to the agent.
struct mib_var {
    mib_type type = mib_type::none;
    mib_value value;

    packet to_packet() const;
    static mib_var from_packet(packet from); // of type none when it is cut or too long
};

// A variable's full name with its value.
struct mib_binding {
    oid name;
    mib_var var;
};

// Where a table's cell lies below the table's prefix.
struct mib_cell {
    uint32_t column;
    std::vector<uint32_t> row;
};

// The variables below one prefix. Their values live in variables of the module, which outlive the
// group.
class mib_group {
public:
    // Scalars are asked for by full names, a table's rows by column.
    enum class kind : uint8_t { scalars, table };
    enum class access : uint8_t { none = 0, read = 1, write = 2, read_write = 3 };
    // None for a column whose values come from elsewhere.
    using storage = std::variant<std::monostate, uint32_t*, octets*, oid*, ip_addr*>;
    struct variable {
        uint8_t id; // the arc below the prefix, not 0
        mib_type type;
        storage at;
        access allowed = access::read;
    };

    mib_group(kind kind, const oid& prefix, std::vector<variable> variables); // clears the values

    // Tells the agent which names below the prefix, from one id to another, it gets from the
    // sender; without these all. Nothing happens when there is no agent.
    void register_mib(serial* agent, serial* sender, context_t context, uint32_t from = 0,
                      uint32_t to = 0) const;

    // ---- Scalars: "prefix.id.0"
    std::optional<mib_binding> get(const oid& name) const;
    std::optional<mib_binding> get_next(const oid& name) const; // in the order of the variables

    // ---- Tables
    std::optional<mib_var> get_by_id(uint8_t id) const;
    std::optional<mib_var> get_var(uint8_t id, mib_value value) const; // typed like that column
    std::optional<mib_cell> split_oid(const oid& name) const;
    oid make_oid(const mib_cell& cell) const;

    // ---- Changing a value; false when its type or size doesn't fit.
    bool set_text(uint8_t id, std::string_view text);
    bool set_bytes(uint8_t id, std::span<const uint8_t> bytes); // at most 255
    bool set_oid(uint8_t id, std::span<const uint32_t> arcs);
    bool bind_value(uint8_t id, uint32_t& at); // a number that lives elsewhere from now on

private:
    const variable* find(uint32_t id) const;
    template <class T>
    T* value_of(uint8_t id);
    std::optional<mib_var> read(const variable& v) const;
    std::optional<mib_binding> binding(const variable* v) const;

    kind kind_;
    oid prefix_;
    std::vector<variable> variables_;
};

// ---- Events

struct mib_event_start {
    static constexpr event_type type{0xd00, "MIB-START"};
};

struct mib_event_register {
    static constexpr event_type type{0xd01, "MIB_REGISTER"};
    context_t context = 0; // comes with each request
    oid prefix;
    uint32_t from = 0; // ids; 0: all
    uint32_t to = 0;
    void trace(trace_text& out) const;
};

struct mib_event_get {
    static constexpr event_type type{0xd02};
    context_t context = 0; // of the registration
    uint16_t vb = 0;       // both come back with the result
    uint16_t sid = 0;
    oid name;
};

struct mib_event_get_result {
    static constexpr event_type type{0xd03, "MIB_GET_RESULT"};
    uint16_t vb = 0;
    uint16_t sid = 0;
    packet value; // a mib_var
    mib_error err = mib_error::none;
    void trace(trace_text& out) const;
};

struct mib_event_getnext {
    static constexpr event_type type{0xd04};
    context_t context = 0;
    uint16_t vb = 0;
    uint16_t sid = 0;
    oid name;
};

struct mib_event_getnext_result {
    static constexpr event_type type{0xd05, "MIB_GETNEXT_RESULT"};
    uint16_t vb = 0;
    uint16_t sid = 0;
    packet value;
    oid name; // of the variable found
    mib_error err = mib_error::none;
    void trace(trace_text& out) const;
};

struct mib_event_set {
    static constexpr event_type type{0xd06};
    context_t context = 0;
    uint16_t vb = 0;
    uint16_t sid = 0;
    oid name;
    packet value;
};

struct mib_event_set_result {
    static constexpr event_type type{0xd07, "MIB_SET_RESULT"};
    uint16_t vb = 0;
    uint16_t sid = 0;
    mib_error err = mib_error::none;
    void trace(trace_text& out) const;
};

struct mib_event_trap {
    static constexpr event_type type{0xd08, "MIB_TRAP"};
    uint32_t generic = 0;
    uint32_t specific = 0;
    packet bindings;
    void trace(trace_text& out) const;
};

} // namespace tarv_os
