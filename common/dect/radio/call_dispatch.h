// Routes the calls of a radio, from the air side and from the masters.
#pragma once

#include "common/dect/radio/air/dectradio_fty_call.h"
#include "common/dect/radio/air/dectradio_handover_in.h"
#include "common/dect/radio/air/dectradio_handover_out.h"
#include "common/dect/radio/call/dectradio_call.h"

#include <list>
#include <map>

namespace tarv_os {

struct radio_parts;

// Owns the calls, and legs without a call, until they send SERIAL_CLOSE to the radio.
class call_dispatch {
public:
    explicit call_dispatch(radio_parts& parts) : parts_(parts) {}

    void offer_from_air(sig_event_setup setup);
    // `registration` may be one for broadcast calls.
    void offer_from_master(dectradio_reg_if& registration, sig_event_setup setup);
    void closed(const serial* ended); // does nothing if the object isn't a call or leg
    void stop_anonymous_retry(std::string_view ipei);

    void write_xml(xml_body_node info) const; // the element "calls", if there are any
    std::string handovers_xml() const;        // of the handsets that came from other radios

private:
    struct master_offer;
    void refuse(call* listener, uint8_t cause) const;
    void hand_over(master_offer& offer, const event& request);
    bool replace_leg(master_offer& offer, const event& transfer);
    void call_handset(master_offer& offer);
    dectradio_call& add_call_for(const master_offer& offer);
    bool begin_handover(dectradio_reg_if& registration, std::string_view ipei,
                        std::unique_ptr<facility_entity>& entity, sig_event_setup& setup);

    dectradio_call& add_call(dectradio_reg_if& registration, dectradio_call::handset who);
    // Oldest call of the handset that fits, or null.
    template <class Fits>
    dectradio_call* find_call(std::string_view ipei, Fits fits) const;

    radio_parts& parts_;
    std::list<std::unique_ptr<dectradio_call>> calls_;
    // Calls by the IPEI of their handset, except broadcasts.
    std::multimap<std::string, dectradio_call*, std::less<>> by_ipei_;
    std::list<std::unique_ptr<dectradio_fty_call>> facility_calls_;
    std::list<std::unique_ptr<dectradio_handover_out>> handovers_;
    std::list<std::unique_ptr<dectradio_handover_in>> refused_handovers_;
};

} // namespace tarv_os
