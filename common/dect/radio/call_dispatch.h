// Where the calls of a radio go, from the air side and from the masters.
#pragma once

#include "common/dect/radio/registration/dectradio_reg_if.h"
#include "common/voip/sig_event.h"

namespace tarv_os {

struct radio_parts;

class call_dispatch {
public:
    explicit call_dispatch(radio_parts& parts) : parts_(parts) {}

    void offer_from_air(sig_event_setup setup);
    // The registration may be a broadcast one.
    void offer_from_master(dectradio_reg_if& registration, sig_event_setup setup);
    void closed(const serial* ended); // nothing when it is none of these
    void stop_anonymous_retry(std::string_view ipei);
    std::string xml() const; // the element "calls", as a part of a document; empty without any
    std::string handovers_xml() const; // of handsets that came from other radios

private:
    radio_parts& parts_;
};

} // namespace tarv_os
