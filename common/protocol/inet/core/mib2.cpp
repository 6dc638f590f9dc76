#include "common/protocol/inet/core/mib2.h"

namespace tarv_os {

// ---- Scalars

void mib2_register(serial& agent, serial& stack, uint32_t group, uint32_t from, uint32_t to) {
    mib_group(mib_group::kind::scalars, oid_make(1, 3, 6, 1, 2, 1, group), {})
        .register_mib(&agent, &stack, mib2_code(group, from), from, to);
}

mib2_scalars::mib2_scalars(uint32_t group, uint8_t from, uint8_t to,
                           std::initializer_list<other> others)
    : group_(group), from_(from), values_(to - from + 1),
      names_(mib_group::kind::scalars, oid_make(1, 3, 6, 1, 2, 1, group), variables(others)) {
    for (const other& scalar : others)
        (*this)[scalar.id] = scalar.value;
}

std::vector<mib_group::variable> mib2_scalars::variables(std::initializer_list<other> others) {
    std::vector<mib_group::variable> all;
    for (uint32_t& value : values_)
        all.push_back({static_cast<uint8_t>(from_ + all.size()), mib_type::counter, &value});
    for (const other& scalar : others)
        all[scalar.id - from_].type = scalar.type;
    return all;
}

void mib2_scalars::register_mib(serial& agent, serial& stack) const {
    mib2_register(agent, stack, group_, from_, from_ + values_.size() - 1);
}

std::optional<mib_binding> mib2_scalars::lookup(const mib_request& request) const {
    return request.next ? names_.get_next(request.name) : names_.get(request.name);
}

// ---- Tables

mib2_table::mib2_table(uint32_t group, uint32_t id, uint32_t columns, next_row_function next_row,
                       cell_function cell)
    : code_(mib2_code(group, id)), columns_(columns),
      entry_(oid_make(1, 3, 6, 1, 2, 1, group, id, 1)), names_(mib_group::kind::table, entry_, {}),
      next_row_(std::move(next_row)), cell_(std::move(cell)) {}

void mib2_table::register_mib(serial& agent, serial& stack) const {
    names_.register_mib(&agent, &stack, code_);
}

std::optional<mib_cell> mib2_table::cell_named(const oid& name) const {
    std::optional<mib_cell> cell = names_.split_oid(name);
    return cell && cell->column >= 1 && cell->column <= columns_ ? cell : std::nullopt;
}

std::optional<mib_binding> mib2_table::lookup(const mib_request& request) const {
    if (!request.next) {
        const std::optional<mib_cell> cell = cell_named(request.name);
        std::optional<mib_var> value = cell ? cell_(*cell) : std::nullopt;
        return value ? std::optional(mib_binding{request.name, std::move(*value)}) : std::nullopt;
    }
    mib_cell at = names_.split_oid(request.name).value_or(mib_cell{});
    if (!names_.split_oid(request.name) && request.name.decode() > entry_.decode())
        return {}; // the request goes past the end of the table
    for (at.column = std::max(at.column, 1u); at.column <= columns_;) {
        std::optional<row> next = next_row_(at.row);
        if (!next) {
            at = {at.column + 1};
            continue;
        }
        at.row = std::move(*next);
        const oid name = names_.make_oid(at); // empty when the index is too long for one
        if (std::optional<mib_var> value = cell_(at); value && name.length)
            return mib_binding{name, std::move(*value)};
    }
    return {};
}

} // namespace tarv_os
