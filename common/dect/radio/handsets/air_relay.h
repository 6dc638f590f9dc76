// Sends the air side the system's settings, its handsets, and requests from the masters.
#pragma once

#include "common/dect/radio/handsets/handset_copy.h"
#include "common/dect/radio/interface/dectradio_reg_if.h"
#include "common/voip/dect_event.h"

namespace tarv_os {

class dectradio_reg;
struct radio_parts;

class air_relay final : public local_users_monitor {
public:
    explicit air_relay(radio_parts& parts) : parts_(parts) {}

    void send_to_air(event e); // dropped without an air side

    // Sends the settings to the air side. The first call also starts to listen for handsets' calls,
    // and sends a description of each handset.
    void configure();

    // ---- Handsets, which keep their registrations in use
    void move_handset(dectlocalendpoint& handset, context_t registration);
    // Call when the air side has requested the removal.
    void remove_handset(dectlocalendpoint& handset);
    // Returns false if the handset is unknown.
    bool cancel_location(std::string_view ipei, bool with_error);

    // The registration for the handset's calls: at the master that has located the handset at this
    // radio, or at the primary master. Null if there is no such registration.
    dectradio_reg_if* registration_of(const dectlocalendpoint& handset) const;

    // Handles a request for the access rights of a handset, or for the handset with a CKI. If this
    // radio doesn't know the answer, asks the given master, if any.
    void request(const radio_request& wanted, dectradio_reg* master);

    // ---- To the master of the handset
    void send_location(location_step step, const dectlocalendpoint& handset);
    void send(const dectlocalendpoint& handset, dect_message message);

    // ---- All handsets of a registration
    void relocate_handsets(context_t registration);
    void master_lost(context_t registration);
    void cancel_handsets(context_t registration);

private:
    void admin_password_changed() override;
    void system_arguments_changed() override { configure(); }
    void handset_added(dectlocalendpoint& handset) override;
    void handset_changed(dectlocalendpoint& handset, uint16_t changes) override;
    bool handset_removed(dectlocalendpoint& handset, removal how) override;
    void send_to_master(context_t registration, const users_message& message) override;
    void send_to_primary_master(const users_message& message) override;

    sig_event_dect_config_radio settings() const;
    sig_event_dect_add description(const dectlocalendpoint& handset) const;
    text mcid_of(const dectlocalendpoint& handset) const;
    void listen();
    void count(const dectlocalendpoint& handset);
    void leave_registration(context_t registration) const; // after a handset has left it

    radio_parts& parts_;
    // Registrations in use, by the IPEIs of the handsets that their masters have located here.
    // Stays empty if the radio knows all handsets.
    std::map<std::string, registration_use> located_;
};

} // namespace tarv_os
