#include "common/dect/master/handsets/cki_reservations.h"

#include "common/dect/master/context/master_context.h"
#include "common/lib/str.h"
#include "common/os/callback_timer.h"

namespace tarv_os {

constexpr uint32_t reservation_time = 1500;

class dectmaster_cki_reservation {
public:
    MEM_CLASS(dectmaster_cki_reservation, "dectmaster_cki_reservation")
    dectmaster_cki_reservation(serial& master, std::function<void()> expired)
        : timer_(master, std::move(expired), reservation_time) {}

private:
    callback_timer timer_;
};

cki_reservations::cki_reservations(master_context& master) : master_(master) {}

cki_reservations::~cki_reservations() = default;

bool cki_reservations::is_taken(const std::string& cki) const {
    return master_.users.handsets().find_cki(cki) || by_cki_.contains(cki);
}

// Masters start at different indexes, so that handsets which move between them seldom collide.
static uint32_t first_candidate(std::string_view ipei) {
    constexpr size_t device_digits = 10;
    const uint32_t number =
        ipei.size() > device_digits ? str::to_unsigned(ipei.substr(device_digits)) % 100 : 0;
    const mac_addr mac = kernel::get_mac();
    const uint32_t device = mac == mac_addr() ? kernel::get_random() % 127 : mac.back() & 0x7f;
    return device << 8 | (number / 10 << 4) | number % 10;
}

std::string cki_reservations::reserve(std::string_view ipei) {
    constexpr uint32_t first = 2, last = 0xfeff; // 0 and 1 are reserved by the protocol
    constexpr int candidates = 65536;
    uint32_t candidate = first_candidate(ipei);
    for (int tried = 0; tried < candidates; ++tried, ++candidate) {
        if (candidate < first || candidate > last)
            candidate = first;
        const std::string cki = lib_string("%.4x", candidate);
        if (is_taken(cki))
            continue;
        by_cki_[cki] = std::make_unique<dectmaster_cki_reservation>(
            master_.self, [this, cki] { by_cki_.erase(cki); });
        return cki;
    }
    return {};
}

void cki_reservations::cancel(const std::string& cki) {
    by_cki_.erase(cki);
}

} // namespace tarv_os
