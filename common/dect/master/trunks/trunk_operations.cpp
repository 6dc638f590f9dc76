#include "common/dect/master/trunks/trunk_operations.h"

#include "common/lib/oid.h"

#include <algorithm>

namespace tarv_os {

constexpr int32_t facility_element_key = 0;

static packet_list facility_element(byte_view bytes) {
    packet made;
    made.put_tail(bytes);
    made.set_sort_key(facility_element_key);
    return {{made}};
}

sig_event_facility location_registration(const party_number& handset) {
    static_assert(maker_enterprise_number >= 1 << 7 && maker_enterprise_number < 1 << 14);
    constexpr uint8_t maker[] = {0x80 | maker_enterprise_number >> 7,
                                 maker_enterprise_number & 0x7f};
    // Invoke id 55, operation 1.6.1 of the maker, with an empty sequence.
    constexpr uint8_t invoke[] = {0x91,     0xa1, 0x11, 0x02, 0x01, 0x37, 0x06,
                                  0x0a,     0x2b, 0x06, 0x01, 0x04, 0x01, maker[0],
                                  maker[1], 0x01, 0x06, 0x01, 0x30, 0x00};
    return {.facilities = facility_element(invoke), .cgpn = handset};
}

sig_event_facility trunk_status(bool in_use) {
    const uint8_t status[] = {0x91, 0x00, in_use};
    return {.facilities = facility_element(status)};
}

trunk_operation read_trunk_operation(const sig_event_facility& e) {
    static constexpr uint8_t status_inquiry[] = {0x91, 0x01};
    // Invoke id 55, message-waiting operation 0.4.0.745.1.3; the count follows.
    static constexpr uint8_t messages_waiting[] = {
        0x91, 0xa1, 0x17, 0x02, 0x01, 0x37, 0x06, 0x06, 0x04, 0x00, 0x85, 0x69, 0x01,
        0x03, 0x30, 0x0a, 0xa2, 0x03, 0x0a, 0x01, 0x01, 0xa3, 0x03, 0x02, 0x01};
    const auto element = std::ranges::find(e.facilities, facility_element_key, &packet::sort_key);
    const std::string received = element == e.facilities.end() ? "" : element->str();
    const auto begins_with = [&](byte_view what) {
        return received.starts_with(what.characters());
    };
    trunk_operation operation{.asks_for_status = begins_with(status_inquiry)};
    if (begins_with(messages_waiting) && received.size() > std::size(messages_waiting))
        operation.messages = static_cast<uint8_t>(received[std::size(messages_waiting)]);
    return operation;
}

} // namespace tarv_os
