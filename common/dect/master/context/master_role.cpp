#include "common/dect/master/context/master_role.h"

namespace tarv_os {

bool master_role::acting() const {
    switch (mode()) {
    case master_mode::active:
        return true;
    case master_mode::standby:
        return taken_over_;
    case master_mode::mirror:
        return mirror_active_;
    case master_mode::off:
    case master_mode::deployment:
        return false;
    }
    return false;
}

master_state master_role::state(const ip_addr& standby) const {
    using part = master_state::part;
    switch (mode()) {
    case master_mode::off:
        return {};
    case master_mode::active:
        return {.plays = part::master, .other = standby};
    case master_mode::standby:
        return {.plays = part::standby, .taken_over = taken_over_, .other = options_.pri_ip};
    case master_mode::deployment:
        return {.plays = part::deployment};
    case master_mode::mirror:
        return {.plays = acting() ? part::master : part::standby, .other = options_.pri_ip};
    }
    return {};
}

} // namespace tarv_os
