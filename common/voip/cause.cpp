#include "common/voip/cause.h"

#include "common/voip/cause_names.h"

namespace tarv_os {

uint8_t cause_ie::value() const {
    const size_t at = octets[0] & 0x80 ? 1 : 2;
    return at < length ? octets[at] & 0x7f : 0;
}

bool cause_ie::is(uint8_t value) const {
    return (empty() ? cause_normal : this->value()) == (value & 0x7f);
}

std::string cause_ie::text() const {
    return empty() ? "No cause" : cause_text(value());
}

bool cause_in_failure_set(const cause_ie& cause, failure_causes which) {
    static constexpr uint8_t failures[] = {1, 2, 3, 18, 34, 38, 41, 42, 44, 47, 49};
    const uint8_t value = cause.value();
    return std::ranges::count(failures, value) &&
           (which == failure_causes::all || value >= cause_no_circuit);
}

} // namespace tarv_os
