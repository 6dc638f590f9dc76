// Management variables that modules offer to the SNMP agent, and the events between modules and
// agent.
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

// SNMP error status.
enum class mib_error : uint8_t { none = 0, no_such_name = 2, read_only = 4, general = 5 };

using mib_value = std::variant<std::monostate, uint32_t, octets, oid, ip_addr>;

// A value in the form in which it is sent to the agent.
struct mib_var {
    mib_type type = mib_type::none;
    mib_value value;

    packet to_packet() const;
    static mib_var from_packet(packet from); // type none if it is truncated or too long
};

// A variable's full name and its value.
struct mib_binding {
    oid name;
    mib_var var;
};

// Position of a table cell below the table's prefix.
struct mib_cell {
    uint32_t column;
    std::vector<uint32_t> row;
};

// The variables below one prefix. Their values are stored in the module, in variables that must
// outlive the group.
class mib_group {
public:
    // Scalars are requested by full name, the rows of a table by column.
    enum class kind : uint8_t { scalars, table };
    enum class access : uint8_t { none = 0, read = 1, write = 2, read_write = 3 };
    // Where a variable's value is stored; monostate for a column whose values are computed.
    using storage = std::variant<std::monostate, uint32_t*, octets*, oid*, ip_addr*>;
    struct variable {
        uint8_t id; // the arc below the prefix, not 0
        mib_type type;
        storage at;
        access allowed = access::read;
    };

    mib_group(kind kind, const oid& prefix, std::vector<variable> variables); // resets all values

    // Registers the variables with the agent. The agent then requests the names below the prefix
    // from `sender`: those with ids `from` to `to` or, if both are 0, all. Does nothing without an
    // agent.
    void register_mib(serial* agent, serial* sender, context_t context, uint32_t from = 0,
                      uint32_t to = 0) const;

    // ---- Scalars: "prefix.id.0"
    std::optional<mib_binding> get(const oid& name) const;
    // Returns the next variable in declaration order.
    std::optional<mib_binding> get_next(const oid& name) const;

    // ---- Tables
    std::optional<mib_var> get_by_id(uint8_t id) const;
    // Returns the value with the type of the variable's column.
    std::optional<mib_var> get_var(uint8_t id, mib_value value) const;
    std::optional<mib_cell> split_oid(const oid& name) const;
    oid make_oid(const mib_cell& cell) const;

    // ---- Setters: false if the value's type or size doesn't fit
    bool set_text(uint8_t id, std::string_view text);
    bool set_bytes(uint8_t id, std::span<const uint8_t> bytes); // stores at most 255 bytes
    bool set_oid(uint8_t id, std::span<const uint32_t> arcs);
    bool bind_value(uint8_t id, uint32_t& at); // from now on, the number is read from `at`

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
    context_t context = 0; // returned with each request
    oid prefix;
    uint32_t from = 0; // range of ids; 0: all
    uint32_t to = 0;
    void trace(trace_text& out) const;
};

struct mib_event_get {
    static constexpr event_type type{0xd02};
    context_t context = 0; // the context of the registration
    uint16_t vb = 0;       // vb and sid are returned with the result
    uint16_t sid = 0;
    oid name;
};

struct mib_event_get_result {
    static constexpr event_type type{0xd03, "MIB_GET_RESULT"};
    uint16_t vb = 0;
    uint16_t sid = 0;
    packet value; // an encoded mib_var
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
    oid name; // full name of the variable that was found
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
