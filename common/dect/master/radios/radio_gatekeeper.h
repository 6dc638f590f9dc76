// The gatekeepers at which radios and standby masters register, and the signaling for their
// messages and calls.
#pragma once

#include "common/dect/master/radios/radio_admission.h"
#include "common/dect/protocol/dect_message.h"
#include "common/voip/call_handle.h"
#include "common/voip/ras_event.h"

namespace tarv_os {

class dectmaster_reg;
struct master_context;

class radio_gatekeeper {
public:
    explicit radio_gatekeeper(master_context& master) : master_(master) {}

    // Call when the database's settings were loaded or changed: creates or renames the gatekeeper.
    // True if it was created.
    bool update_name();
    // The gatekeeper "RADIOS-UNINIT" for radios without a configuration. `changed`: the mode or
    // PARI has changed.
    void update_unconfigured(bool wanted, bool changed);

    bool running() const { return gatekeeper_.get(); }
    signaling* stack() const { return signaling_; } // null until the gatekeeper is created
    void verify_all();                              // makes all radios register again
    void verify(const dectmaster_reg& radio);       // does nothing if the radio isn't registered

    void gatekeeper_event(event& e);
    void unconfigured_event(event& e);
    void message(ras_event_tarvelonics_data& data); // handles a message of a registered radio
    void send_unconfigured(ras_event_tarvelonics_data message);

private:
    void create_signaling(voip_provider& provider);

    void on_discovery(ras_event_discovery& e);
    void on_registration(ras_event_registration& e);
    void on_unregistration(ras_event_unregistration& e);
    void on_update(ras_event_update& e);
    dect_reason refusal(const ras_event_registration& e, const radio_alias& alias) const;
    void admit_standby(const ras_event_registration& e, const radio_alias& alias);
    void admit_radio(const ras_event_registration& e, const radio_alias& alias);
    void remove_unconfigured(const std::string& name);
    bool make_room_for_unconfigured();
    dectmaster_reg& find_or_add_record(const ras_event_registration& e, const radio_alias& alias);

    void on_unconfigured_discovery(ras_event_discovery& e);
    void on_unconfigured_registration(ras_event_registration& e);
    void on_unconfigured_unregistration(ras_event_unregistration& e);

    // ---- messages_from_radios.cpp
    void standby_message(dectmaster_reg& standby, const dect_message& message);
    void radio_message(dectmaster_reg& radio, dect_message& message);

    master_context& master_;
    serial_ref gatekeeper_;
    serial_ref unconfigured_;
    serial_ptr<signaling> signaling_;
    serial_ptr<call> listener_;
};

} // namespace tarv_os
