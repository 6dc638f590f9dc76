// The table of interfaces and registrations for the SNMP agent. The index of a row is the
// interface's slot. Aliases have a second index: their number in the interface. Both count from 1.
#pragma once

#include "common/os/mib.h"
#include "common/relay/interface/gk_registrar.h"

namespace tarv_os {

class relay_mib {
public:
    relay_mib(serial& relay, const gk_interface_table& interfaces, const gk_registrar& registrar);

    void get(mib_event_get& e, serial* agent);
    void get_next(mib_event_getnext& e, serial* agent);
    void set(mib_event_set& e, serial* agent);

private:
    std::optional<mib_var> read(const mib_cell& cell) const;
    std::optional<std::vector<uint32_t>> row_after(const std::vector<uint32_t>& row) const;

    serial& relay_;
    const gk_interface_table& interfaces_;
    const gk_registrar& registrar_;
    const mib_group table_;
};

} // namespace tarv_os
