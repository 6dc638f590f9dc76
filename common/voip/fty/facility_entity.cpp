#include "common/os/debug.h"
#include "common/voip/signaling.h"

namespace tarv_os {

std::unique_ptr<facility_entity> signaling::create_facility_entity(serial& user, context_t context,
                                                                   uint16_t level, const char* name,
                                                                   bool trace) {
    auto made = std::make_unique<local_facility_entity>(name, level, trace, owner());
    made->bind(user, context);
    return made;
}

packet_list facility_entity::encode_list(const std::vector<event>& facilities) {
    packet_list packets;
    for (const event& facility : facilities)
        if (packet encoded = encode(facility))
            packets.add(std::move(encoded));
    return packets;
}

std::vector<event> facility_entity::decode_list(const packet_list& packets) {
    std::vector<event> facilities;
    for (const packet& p : packets)
        if (event decoded = decode(p))
            facilities.push_back(std::move(decoded));
    return facilities;
}

packet local_facility_entity::encode(const event& facility) {
    if (trace)
        debug::print_event(facility);
    return event_to_packet(facility.clone());
}

event local_facility_entity::decode(const packet& p) {
    event held = fty_packet_get_event(p);
    if (trace && held)
        debug::print_event(held);
    return held;
}

std::vector<event> event_list(event only) {
    std::vector<event> list;
    list.push_back(std::move(only));
    return list;
}

packet event_to_packet(event facility) {
    packet made(std::move(facility));
    made.set_sort_key(facility_event_key);
    return made;
}

packet_list event_to_packet(std::vector<event> facilities) {
    packet_list packets;
    for (event& facility : facilities)
        packets.add(event_to_packet(std::move(facility)));
    return packets;
}

event fty_packet_get_event(const packet& p) {
    const event* held = p.sort_key() == facility_event_key ? p.held_event() : nullptr;
    return held ? held->clone() : event();
}

std::vector<event> fty_packets_to_events(const packet_list& packets) {
    std::vector<event> facilities;
    for (const packet& p : packets)
        if (event held = fty_packet_get_event(p))
            facilities.push_back(std::move(held));
    return facilities;
}

packet_list fty_list_convert(const packet_list& packets, facility_entity& from,
                             facility_entity& to) {
    packet_list converted;
    for (const packet& p : packets)
        if (const event facility = from.decode(p))
            if (packet encoded = to.encode(facility))
                converted.add(std::move(encoded));
    return converted;
}

} // namespace tarv_os
