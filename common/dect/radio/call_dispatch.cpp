#include "common/dect/radio/call_dispatch.h"

#include "common/dect/radio/radio_parts.h"

namespace tarv_os {

void call_dispatch::offer_from_air(sig_event_setup) {
    if (parts_.radio.air_listener)
        parts_.radio.self.send(*parts_.radio.air_listener,
                               sig_event_accept{.cause = cause_ie::of(27)});
}

void call_dispatch::offer_from_master(dectradio_reg_if& registration, sig_event_setup) {
    if (call* const listener = registration.listen_call())
        parts_.radio.self.send(*listener, sig_event_accept{.cause = cause_ie::of(27)});
}

void call_dispatch::closed(const serial*) {}

void call_dispatch::stop_anonymous_retry(std::string_view) {}

std::string call_dispatch::xml() const {
    return {};
}

std::string call_dispatch::handovers_xml() const {
    return {};
}

} // namespace tarv_os
