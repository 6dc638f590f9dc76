#include "common/protocol/inet/ip4/netif.h"

namespace tarv_os {

constexpr int64_t first_real_date = 946684800; // an earlier date means that none has been set

void state_clock::record_change() {
    const int64_t date = kernel::get_date();
    is_date_ = date >= first_real_date;
    changed_ = is_date_ ? date : kernel::get_uptime();
}

std::optional<int64_t> state_clock::date_of_change() {
    if (!is_date_) {
        const int64_t date = kernel::get_date();
        if (date < first_real_date)
            return {};
        changed_ += date - kernel::get_uptime();
        is_date_ = true;
    }
    return changed_;
}

int64_t state_clock::seconds_since_change() const {
    return (is_date_ ? kernel::get_date() : kernel::get_uptime()) - changed_;
}

} // namespace tarv_os
