#include "common/protocol/inet/ip4/netif.h"

namespace tarv_os {

constexpr int64_t first_real_date = 946684800; // 2000-01-01; less are seconds since the start

ip_if_state netif::alarm_state() const {
    return connected()  ? ip_if_state::connected
           : configured ? ip_if_state::configured
                        : ip_if_state::none;
}

void netif::note_state_change() {
    const int64_t date = kernel::get_date();
    state_changed_ = date >= first_real_date ? date : kernel::get_uptime();
}

std::optional<int64_t> netif::date_of_state_change() {
    if (state_changed_ < first_real_date) {
        const int64_t date = kernel::get_date();
        if (date < first_real_date)
            return {};
        state_changed_ += date - kernel::get_uptime();
    }
    return state_changed_;
}

int64_t netif::seconds_in_state() {
    const bool is_date = state_changed_ >= first_real_date;
    return (is_date ? kernel::get_date() : kernel::get_uptime()) - state_changed_;
}

} // namespace tarv_os
