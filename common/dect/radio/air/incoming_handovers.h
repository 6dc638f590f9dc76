// Other radios that have taken over a handset's call, or are about to.
#pragma once

#include "common/dect/radio/air/air_media.h"
#include "common/dect/radio/air/dectradio_handover_in.h"
#include "common/voip/fty_event.h"

namespace tarv_os {

// When a new radio asks for the call, the handset must confirm that it moves. It is asked over its
// air call at this radio, and at all radios to which it has moved. The first answer decides.
class incoming_handovers {
public:
    struct handover_context {
        radio_context& radio;
        std::string ipei;
        serial& self; // serial of the air leg
        air_leg& handset;
        air_leg_owner& call;
        handover_in_owner& owner;
        air_media& media;
    };
    explicit incoming_handovers(handover_context context) : context_(std::move(context)) {}

    bool start(dectradio_reg_if& registration, sig_event_setup& setup,
               std::unique_ptr<facility_entity>& entity, const event& handover);

    bool any() const { return !legs_.empty(); } // true if a leg still has a call
    size_t count() const { return legs_.size(); }
    bool all_closed() const { return legs_.empty() && closing_.empty(); }

    // Sends an event for the handset to the other radios.
    void send(const event& e, const packet_list& facilities = {});
    void send_facility(const event& facility);
    void send_channels(); // the master has sent a new media description

    // Handles facilities from the handset. `from` is the other radio that has sent them, or null
    // for the air call at this radio.
    void on_facilities(dectradio_handover_in* from, const std::vector<event>& facilities);
    void air_call_released();
    void leg_released(dectradio_handover_in& leg);
    void leg_closed(dectradio_handover_in& leg);

    void write_xml(xml_body_node dect) const;

private:
    bool pending() const;                        // a request for confirmation is open
    bool end_request(dectradio_handover_in* at); // false if no request was open there
    void reject_new_radio();                     // does nothing while an answer is still pending
    void on_result(const fty_event_tarvelonics_handover_result& result);
    call_media master_media() const; // description from the master
    void hand_over(dectradio_handover_in& to, event result);
    void complete(dectradio_handover_in& leg, const event& completion);

    handover_context context_;
    std::vector<std::unique_ptr<dectradio_handover_in>> legs_;    // oldest first
    std::vector<std::unique_ptr<dectradio_handover_in>> closing_; // legs whose calls have ended
    dectradio_handover_in* new_leg_ = nullptr; // the new radio, which waits for an answer
    bool handset_asked_ = false;               // the handset was asked over its air call
};

} // namespace tarv_os
