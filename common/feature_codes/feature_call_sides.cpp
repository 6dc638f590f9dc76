#include "common/feature_codes/feature_call_sides.h"

#include "common/voip/fty_event.h"
#include "common/voip/signaling.h"

namespace tarv_os {

void feature_call_sides::to_network(event e) {
    if (!retired())
        send_network(std::move(e));
}

void feature_call_sides::to_user(event e) {
    if (!retired())
        send_user(std::move(e));
}

void feature_call_sides::play(uint8_t signal) {
    to_user(sig_event_info{.signal = {signal}});
}

void feature_call_sides::disconnect_user(cause_ie cause, uint8_t signal, octets display) {
    to_user(sig_event_disc{.cause = cause, .display = std::move(display), .signal = {signal}});
}

void feature_call_sides::send_result(bool done) {
    disconnect_user(cause_ie::of(cause_normal), done ? call_signal::confirm : call_signal::reorder);
}

void feature_call_sides::reroute(const std::string& number) {
    if (number.empty())
        return;
    to_network(sig_event_facility{encode_network_facility(event_list(
        fty_event_diversion_callreroute{.called = party_number::from_text(number),
                                        .reason = diversion_reason::unconditional,
                                        .counter = 1,
                                        .subscription_option = diversion_notice::with_number}))});
}

void feature_call_sides::convert_for_network(event& e) {
    packet_list* packets = sig_facilities_of(e);
    if (converts_ && packets && !packets->empty())
        *packets = encode_network_facility(decode_user_facility(*packets));
}

void feature_call_sides::convert_for_user(event& e) {
    packet_list* packets = sig_facilities_of(e);
    if (converts_ && packets && !packets->empty())
        *packets = encode_user_facility(decode_network_facility(*packets));
}

} // namespace tarv_os
