#include "common/relay/admin/relay_mib.h"

#include "common/lib/str.h"
#include "common/os/module.h"
#include "common/relay/admin/relay_xml.h"

namespace tarv_os {

constexpr uint32_t mib_columns = 9;

static oid relay_table_prefix() {
    return oid_make(1, 3, 6, 1, 4, 1, maker_enterprise_number, 2, 1, 1, 1);
}

static std::vector<mib_group::variable> relay_columns() {
    using enum mib_type;
    std::vector<mib_group::variable> columns;
    for (const mib_type type :
         {octets, integer, address, integer, octets, octets, octets, integer, integer})
        columns.push_back({static_cast<uint8_t>(columns.size() + 1), type});
    return columns;
}

relay_mib::relay_mib(serial& relay, const gk_interface_table& interfaces,
                     const gk_registrar& registrar)
    : relay_(relay), interfaces_(interfaces), registrar_(registrar),
      table_(mib_group::kind::table, relay_table_prefix(), relay_columns()) {
    table_.register_mib(modman::find_serial("SNMP0"), &relay, 0);
}

static mib_value mib_text(std::string_view value) {
    return octets(byte_view(value.empty() ? "-" : value));
}

// A row with one number is an interface, and one with two numbers is an alias of that interface.
// Columns, interfaces and aliases are numbered from 1.
std::optional<mib_var> relay_mib::read(const mib_cell& cell) const {
    const std::vector<gk_interface*> all = interfaces_.all();
    if (cell.column - 1 >= mib_columns || cell.row.size() - 1 > 1 || cell.row[0] - 1 >= all.size())
        return std::nullopt;
    const gk_interface& interface = *all[cell.row[0] - 1];
    const bool is_port = interface.is_port();
    const std::string id = lib_string("%I", interface.id());
    std::array<mib_value, mib_columns> values{mib_text(is_port ? "" : id),
                                              is_port ? 1u : 2u,
                                              ip_addr(),
                                              uint32_t{is_port && interface.is_up()},
                                              mib_text(""),
                                              mib_text(id),
                                              mib_text(""),
                                              cell.row[0],
                                              UINT32_MAX};
    if (cell.row.size() == 2) {
        if (cell.row[1] - 1 >= interface.aliases().all().size())
            return std::nullopt;
        const gk_alias& alias = *interface.aliases().all()[cell.row[1] - 1];
        const gk_registration* holder = registration_of(alias, interface, registrar_);
        constexpr uint32_t kinds[] = {3, 2, 4, 0}; // the numbers in the MIB, by registration kind
        values = {values[0],
                  holder ? kinds[static_cast<size_t>(holder->is)] : 0,
                  holder ? holder->addr : ip_addr(),
                  uint32_t{holder != nullptr},
                  mib_text(alias.number),
                  mib_text(str::ucs2_to_latin1(alias.name)),
                  mib_text(holder ? holder->product : ""),
                  cell.row[0],
                  cell.row[1]};
    }
    return table_.get_var(static_cast<uint8_t>(cell.column), values[cell.column - 1]);
}

std::optional<std::vector<uint32_t>> relay_mib::row_after(const std::vector<uint32_t>& row) const {
    const std::vector<gk_interface*> all = interfaces_.all();
    const uint32_t slot = row.empty() ? 0 : row[0], alias = row.size() > 1 ? row[1] : 0;
    if (slot && slot <= all.size() && alias < all[slot - 1]->aliases().all().size())
        return {{slot, alias + 1}};
    if (slot < all.size())
        return std::vector{slot + 1};
    return std::nullopt;
}

void relay_mib::get(mib_event_get& e, serial* agent) {
    const auto cell = table_.split_oid(e.name);
    const auto value = cell ? read(*cell) : std::nullopt;
    relay_.send(agent, mib_event_get_result{e.vb, e.sid, value ? value->to_packet() : packet(),
                                            value ? mib_error::none : mib_error::no_such_name});
}

void relay_mib::get_next(mib_event_getnext& e, serial* agent) {
    const bool precedes_table = e.name.decode() <= relay_table_prefix().decode();
    mib_cell cell =
        table_.split_oid(e.name).value_or(mib_cell{precedes_table ? 1 : mib_columns + 1});
    if (!cell.column)
        cell = {1};
    // After the last row of a column comes the first row of the next column.
    for (; cell.column <= mib_columns; cell = {cell.column + 1}) {
        if (const auto row = row_after(cell.row)) {
            cell.row = *row;
            return relay_.send(agent, mib_event_getnext_result{e.vb, e.sid, read(cell)->to_packet(),
                                                               table_.make_oid(cell)});
        }
    }
    relay_.send(agent,
                mib_event_getnext_result{.vb = e.vb, .sid = e.sid, .err = mib_error::no_such_name});
}

void relay_mib::set(mib_event_set& e, serial* agent) {
    relay_.send(agent, mib_event_set_result{e.vb, e.sid, mib_error::no_such_name});
}

} // namespace tarv_os
