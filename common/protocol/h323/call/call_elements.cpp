#include "common/protocol/h323/call/call_elements.h"

namespace tarv_os {

void add_facilities(q931_writer& message, const packet_list& facilities) {
    for (const packet& facility : facilities)
        if (facility.sort_key() == q931_facility_key)
            message.add(q931_ie::facility, facility.str());
}

void add_progress(q931_writer& message, const packet& progress) {
    const std::string pairs = progress.str();
    byte_reader in(pairs);
    for (byte_view indicator; in.bytes(2, indicator);)
        message.add(q931_ie::progress, indicator);
}

packet get_progress(const q931_message& message) {
    packet pairs;
    for (const packet& indicator : message.all(q931_ie::progress))
        if (indicator.length() >= 2)
            pairs.join(indicator.copy_head(2));
    return pairs;
}

cause_ie get_cause(const q931_message& message) {
    constexpr uint8_t last_of_group = 0x80;
    byte_reader in(message.first(q931_ie::cause));
    uint8_t location = 0, value = 0, diagnostic = 0;
    if (!in.u8(location) || !in.skip(location & last_of_group ? 0 : 1) || !in.u8(value))
        return {};
    location |= last_of_group;
    value |= last_of_group;
    return in.u8(diagnostic) ? cause_ie{location, value, diagnostic} : cause_ie{location, value};
}

} // namespace tarv_os
