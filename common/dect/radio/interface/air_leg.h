// The leg of a radio call towards the handset, and its interface to the call.
#pragma once

#include "common/lib/document/xml_body.h"
#include "common/os/log_events.h"
#include "common/os/retire.h"
#include "common/voip/sig_event.h"

#include <memory>

namespace tarv_os {

class dectradio_reg_if;
class facility_entity;
class radio_master_leg;

enum class air_state : uint8_t {
    init,
    setup_sent,
    setup_received,
    setup_ack_sent,
    setup_ack_received,
    call_proc_sent,
    alerting, // the handset makes a call, and hears the ringback tone
    ringing,  // the handset is called, and rings
    connected,
    disc_sent,
    disc_received,
    released
};

enum class call_direction : uint8_t { to_handset, from_handset };

class air_leg : public retirable {
public:
    virtual air_state state() const = 0;
    virtual call_direction direction() const = 0;
    virtual bool was_connected() const = 0;
    virtual bool has_air_call() const = 0; // the handset is at this radio
    virtual bool has_media() const = 0;    // master legs can exchange media with the handset

    // These functions send events to the handset, and drop an event that doesn't fit the state.
    // handle_setup() also takes a setup that comes from the handset.
    virtual void handle_setup(sig_event_setup setup) = 0;
    virtual void to_air(event e, std::vector<event> facilities = {}) = 0;
    virtual void show(std::string_view display) = 0; // does nothing for an empty text
    virtual void play(uint8_t signal) = 0;
    virtual void inband_digits(sig_event_info digits) = 0;
    virtual void send_facility(event facility) = 0;

    virtual void to_media(event e) = 0; // handles an event from a master leg's channel
    virtual void pause_media() = 0;
    virtual void unpause_media() = 0;
    virtual packet channels() const = 0; // what the handset can receive; null before media are up

    // Another radio takes the handset over. False if the call can't be handed over now; then the
    // arguments are unchanged. Otherwise the leg answers the setup, also if it lacks resources.
    virtual bool handover_request(dectradio_reg_if& registration, sig_event_setup& setup,
                                  std::unique_ptr<facility_entity>& entity,
                                  const event& handover) = 0;

    virtual void write_xml(xml_body_node call) const = 0; // the element "dect"
};

// The radio call that owns the leg. Any of these functions may end the leg, which is then retired.
class air_leg_owner {
public:
    // Handles an event from the handset. After SIG_REL the leg has ended and sends no more events.
    virtual void from_air(event e, std::vector<event> facilities) = 0;
    virtual void media_from_air(event e) = 0;
    virtual void fault(log_event_error fault) = 0;

    virtual radio_master_leg* media_leg() const = 0; // leg that the handset hears, or null
    virtual uint8_t signal() const = 0;              // the handset's present signal; 0x3f: none

protected:
    ~air_leg_owner() = default;
};

} // namespace tarv_os
