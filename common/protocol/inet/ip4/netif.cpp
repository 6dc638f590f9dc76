#include "common/protocol/inet/ip4/netif.h"

namespace tarv_os {

constexpr int64_t first_real_date = 946684800; // smaller values are seconds since the start

void state_clock::record_change() {
    const int64_t date = kernel::get_date();
    changed_ = date >= first_real_date ? date : kernel::get_uptime();
}

std::optional<int64_t> state_clock::date_of_change() {
    if (changed_ < first_real_date) {
        const int64_t date = kernel::get_date();
        if (date < first_real_date)
            return {};
        changed_ += date - kernel::get_uptime();
    }
    return changed_;
}

int64_t state_clock::seconds_since_change() const {
    const bool is_date = changed_ >= first_real_date;
    return (is_date ? kernel::get_date() : kernel::get_uptime()) - changed_;
}

} // namespace tarv_os
