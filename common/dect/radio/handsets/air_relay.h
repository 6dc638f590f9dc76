// What the air side hears of the system: its settings, its handsets, and what the masters want of
// them.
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

    void tell(event e); // dropped without an air side

    // The settings. The first time the radio begins to listen there, and tells the handsets.
    void configure();

    // ---- Handsets, and the uses that they are of their registrations
    void move_handset(dectlocalendpoint& handset, context_t registration);
    void remove_handset(dectlocalendpoint& handset);              // as the air side wants it
    bool cancel_location(std::string_view ipei, bool with_error); // false: it is unknown

    // Where its calls go: the master that counts it here, else the primary one. Null without any.
    dectradio_reg_if* registration_of(const dectlocalendpoint& handset) const;

    // A handset wants to come in, or its CKI is to be known: the registration's master is asked,
    // unless that can be answered here.
    void request(const radio_request& wanted, dectradio_reg* registration);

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
    void leave_registration(context_t registration) const; // which has lost a handset

    radio_parts& parts_;
    // Of each handset that its master counts as located here, by IPEI. A radio with the system
    // argument 0 has only handsets of its own.
    std::map<std::string, registration_use> located_;
};

} // namespace tarv_os
