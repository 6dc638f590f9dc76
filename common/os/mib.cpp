#include "common/os/mib.h"

#include "common/lib/format.h"
#include "common/os/debug.h"
#include "common/os/kernel.h"

#include <algorithm>

namespace tarv_os {

constexpr size_t max_string = 255;
static const std::vector<uint32_t> instance{0}; // last part of a scalar's name

// Indices of the alternatives of mib_value and mib_group::storage.
enum : size_t { no_value, number_value, string_value, oid_value, address_value };

static size_t alternative(mib_type type) {
    switch (type) {
    case mib_type::none:
    case mib_type::null:
        return no_value;
    case mib_type::integer:
    case mib_type::counter:
    case mib_type::gauge:
    case mib_type::ticks:
        return number_value;
    case mib_type::octets:
    case mib_type::opaque:
        return string_value;
    case mib_type::oid:
        return oid_value;
    case mib_type::address:
        return address_value;
    }
    return no_value;
}

// ---- Values

packet mib_var::to_packet() const {
    packet to(&type, 1);
    if (const auto* number = std::get_if<uint32_t>(&value))
        to.put_tail(number, sizeof *number);
    else if (const auto* bytes = std::get_if<octets>(&value))
        to.put_tail(*bytes);
    else if (const auto* address = std::get_if<ip_addr>(&value))
        to.put_tail(address->bytes);
    else if (const auto* identifier = std::get_if<oid>(&value)) {
        to.put_tail(&identifier->length, 1);
        to.put_tail(identifier->contents.data(), identifier->length);
    }
    return to;
}

mib_var mib_var::from_packet(packet from) {
    mib_var made;
    from.get_head(&made.type, 1);
    const auto take = [&from](void* to, int n) { return from.get_head(to, n) == n; };
    switch (alternative(made.type)) {
    case number_value:
        if (uint32_t number = 0; take(&number, sizeof number))
            made.value = number;
        break;
    case string_value: {
        const std::string bytes = from.str();
        made.value = octets(bytes);
        break;
    }
    case oid_value:
        if (oid name; take(&name.length, 1) && name.length <= name.contents.size() &&
                      take(name.contents.data(), name.length))
            made.value = name;
        break;
    case address_value:
        if (ip_addr address; take(address.bytes.data(), address.bytes.size()))
            made.value = address;
        break;
    }
    return made.value.index() == alternative(made.type) ? made : mib_var{};
}

// ---- Groups

mib_group::mib_group(kind kind, const oid& prefix, std::vector<variable> variables)
    : kind_(kind), prefix_(prefix), variables_(std::move(variables)) {
    for (variable& v : variables_)
        std::visit(
            [&](auto at) {
                if constexpr (std::is_pointer_v<decltype(at)>) {
                    if (at && v.at.index() == alternative(v.type)) {
                        *at = {};
                    } else {
                        debug::printf("agnt(F): fatal(%i)!", 381);
                        v.at = {};
                    }
                }
            },
            v.at);
}

void mib_group::register_mib(serial* agent, serial* sender, context_t context, uint32_t from,
                             uint32_t to) const {
    if (!agent || !sender)
        return;
    mib_event_register registration{.context = context, .prefix = prefix_, .from = from, .to = to};
    std::vector<uint32_t> arcs = prefix_.decode();
    if (arcs.size() > 6 && arcs[6] == maker_enterprise_number)
        if (const uint32_t device = kernel::get_enterprise_number()) {
            arcs[6] = device;
            registration.prefix.set(arcs);
        }
    sender->send(*agent, std::move(registration));
}

const mib_group::variable* mib_group::find(uint32_t id) const {
    const auto found = std::ranges::find(variables_, id, &variable::id);
    return found == variables_.end() ? nullptr : &*found;
}

std::optional<mib_var> mib_group::read(const variable& v) const {
    return get_var(v.id, std::visit(
                             [](auto at) -> mib_value {
                                 if constexpr (std::is_pointer_v<decltype(at)>)
                                     return *at;
                                 else
                                     return at;
                             },
                             v.at));
}

// ---- Scalars

std::optional<mib_binding> mib_group::get(const oid& name) const {
    if (kind_ != kind::scalars)
        assertion_failed("");
    const std::optional<mib_cell> wanted = split_oid(name);
    if (!wanted || wanted->row != instance)
        return {};
    return binding(find(wanted->column));
}

std::optional<mib_binding> mib_group::get_next(const oid& name) const {
    if (kind_ != kind::scalars)
        assertion_failed("");
    if (variables_.empty())
        return {};
    if (name == prefix_)
        return binding(&variables_.front());
    const std::optional<mib_cell> last = split_oid(name);
    const variable* next = last ? find(last->column) : nullptr;
    if (!next || last->row.empty())
        return binding(next);
    if (last->row != instance || next == &variables_.back())
        return {};
    return binding(next + 1);
}

std::optional<mib_binding> mib_group::binding(const variable* v) const {
    std::optional<mib_var> var = v ? read(*v) : std::nullopt;
    if (!var)
        return {};
    return mib_binding{make_oid({v->id, instance}), std::move(*var)};
}

// ---- Tables

std::optional<mib_var> mib_group::get_by_id(uint8_t id) const {
    if (kind_ != kind::table)
        assertion_failed("");
    const variable* v = find(id);
    return v ? read(*v) : std::nullopt;
}

std::optional<mib_var> mib_group::get_var(uint8_t id, mib_value value) const {
    const variable* v = find(id);
    const bool readable = v && (v->allowed == access::read || v->allowed == access::read_write);
    if (!readable || value.index() != alternative(v->type) || value.index() == 0)
        return {};
    return mib_var{v->type, std::move(value)};
}

std::optional<mib_cell> mib_group::split_oid(const oid& name) const {
    const std::vector<uint32_t> arcs = name.match_prefix(prefix_);
    if (arcs.empty())
        return {};
    return mib_cell{arcs[0], {arcs.begin() + 1, arcs.end()}};
}

oid mib_group::make_oid(const mib_cell& cell) const {
    std::vector<uint32_t> arcs = prefix_.decode();
    arcs.push_back(cell.column);
    arcs.insert(arcs.end(), cell.row.begin(), cell.row.end());
    oid made;
    made.set(arcs);
    return made;
}

// ---- Setters

// Returns the place where the variable keeps its value, or null if the variable doesn't exist or
// holds another type.
template <class T>
T* mib_group::value_of(uint8_t id) {
    const variable* v = find(id);
    T* const* at = v ? std::get_if<T*>(&v->at) : nullptr;
    return at ? *at : nullptr;
}

bool mib_group::set_text(uint8_t id, std::string_view text) {
    const variable* v = find(id);
    return v && v->type == mib_type::octets && set_bytes(id, byte_view(text));
}

bool mib_group::set_bytes(uint8_t id, std::span<const uint8_t> bytes) {
    octets* value = value_of<octets>(id);
    if (!value || bytes.size() > max_string)
        return false;
    *value = octets(bytes);
    return true;
}

bool mib_group::set_oid(uint8_t id, std::span<const uint32_t> arcs) {
    oid* value = value_of<oid>(id);
    oid made;
    if (!value || arcs.size() < 2 || !made.set(arcs))
        return false;
    *value = made;
    return true;
}

bool mib_group::bind_value(uint8_t id, uint32_t& at) {
    if (!value_of<uint32_t>(id))
        return false;
    std::ranges::find(variables_, id, &variable::id)->at = &at;
    return true;
}

// ---- Events

void mib_event_register::trace(trace_text& out) const {
    out.print("MIB_REGISTER  ctx=(%i,0x%x) oid=%o", context, context, prefix);
    if (from && to)
        out.print(".[%i-%i]", from, to);
}

void mib_event_get_result::trace(trace_text& out) const {
    out.print("MIB_GET_RESULT(sid=%i,vb=%i) err=%i", sid, vb, err);
}

void mib_event_getnext_result::trace(trace_text& out) const {
    out.print("MIB_GETNEXT_RESULT(sid=%i,vb=%i) err=%i ", sid, vb, err);
    if (err == mib_error::none)
        out.print("oid=%o", name);
}

void mib_event_set_result::trace(trace_text& out) const {
    out.print("MIB_SET_RESULT(sid=%i,vb=%i) err=%i ", sid, vb, err);
}

void mib_event_trap::trace(trace_text& out) const {
    out.print("MIB_TRAP: gen=0x%x spec=0x%x", generic, specific);
}

} // namespace tarv_os
