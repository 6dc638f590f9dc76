#include "common/dect/master/context/directory_state.h"

namespace tarv_os {

void directory_state::watch(serial& self) {
    if (!the_vars)
        return;
    the_vars->watch("LDAPREP0", "STATUS", -1, self, 0);
    read(the_vars->read("LDAPREP0", "STATUS"));
}

void directory_state::read(const std::optional<vars_record>& record) {
    status_ = record ? text(record->str()) : text();
    usable_ = up() || status_ == "Disabled";
}

} // namespace tarv_os
