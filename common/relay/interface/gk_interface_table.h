// The interfaces of a relay, and the protocol stacks that they use.
#pragma once

#include "common/relay/config/interface_reader.h"
#include "common/relay/interface/gk_interface.h"
#include "common/voip/ras_event.h"

namespace tarv_os {

struct vars_record;

// Services that the relay, which handles the calls, provides to the interfaces.
class interface_user {
public:
    virtual serial& call_serial() = 0; // receives the incoming calls
    // Returns null if the relay has no feature codes.
    virtual std::unique_ptr<dtmffty_ep> new_fty_endpoint(const gk_interface& of) = 0;
    virtual void dummy_call(gk_interface& registered) = 0;

protected:
    ~interface_user() = default;
};

class gk_interface_table {
public:
    static constexpr size_t slots = 64, max_providers = 8;

    // `gk` receives the events of the signalings, and is the sender of alarms.
    gk_interface_table(serial& gk, interface_user& user, serial* log)
        : gk_(gk), user_(user), log_(log) {}

    // ---- Providers

    void add_provider(voip_provider* provider); // ignores null
    std::vector<voip_provider*> providers() const;
    voip_provider* provider_of_gatekeeper(const serial* gatekeeper) const; // null if unknown
    bool is_private(const ip_addr& addr) const;
    void set_gk_id(const text& id);

    // ---- Configuration

    void add(interface_line line); // ignores the line if its id is in use or no slot is free
    // Removes all interfaces before a new configuration. A new interface with the same id continues
    // to use the signaling, if that still has the right settings.
    void clear_config();
    void end_features();

    // ---- Finding; null if none

    std::vector<gk_interface*> all() const; // sorted by slot
    gk_interface* find(const id8& id) const;
    // Finds an interface by the context of its listener, even while the interface is being removed.
    gk_interface* find_listening(context_t context) const;
    party_number alias_number(const ucs2_text& name) const; // number of a registered endpoint
    ucs2_text alias_name(const party_number& number) const;

    // ---- Events of the stacks

    void link_info(gk_interface& interface, const sig_event_link_info& info);
    void listener_closed(gk_interface& interface, serial* listener);
    void registration_up(ras_event_registration_up& e, serial* sender);
    void registration_down(ras_event_registration_down& e, serial* sender);
    void unregister_confirmed(ras_event_unregister_confirm&, serial* sender);

private:
    struct provider_entry {
        serial_ptr<voip_provider> provider;
        serial_ref gatekeeper;
    };
    // The signaling of a removed interface that stays registered until its calls have ended.
    struct former_registration {
        interface_settings settings;
        serial_ptr<signaling> sig;
    };

    voip_provider* provider_for(voip_protocol protocol) const;
    gk_interface* make(interface_settings settings);
    void start_port(gk_interface& port, signaling& line);
    void start_gateway(gk_interface& gateway);
    void start_sip(gk_interface& trunk);
    void start_registration(gk_interface& registration, const gk_interface& owner);
    void start_gatekeeper(const voip_provider& provider);
    static std::optional<vars_record> read_password(gk_interface& interface);
    bool open_signaling(gk_interface& interface, const char* name, const id8& alias_id, bool trace,
                        const std::optional<vars_record>& password);
    gk_interface* predecessor_of(const gk_interface& interface) const;
    serial_ptr<call> listen(gk_interface& interface, uint32_t options, const char* name,
                            bool trace = false);
    gk_interface* find_signaling(const serial* sender) const;
    bool stays_registered(const gk_interface& removed) const;
    void end_former_registrations(const interface_settings& wanted);
    void remove_closed(const gk_interface& removed);
    void raise_alarm(gk_interface& interface, uint32_t code, const char* message,
                     packet details = {});
    void clear_alarm(gk_interface& interface);

    serial& gk_;
    interface_user& user_;
    const serial_ref log_;
    text gk_id_ = "";
    std::vector<provider_entry> providers_;
    std::vector<std::shared_ptr<gk_interface>> interfaces_; // sorted by slot
    // Interfaces whose signaling is still closing.
    std::vector<std::shared_ptr<gk_interface>> removed_;
    std::vector<former_registration> former_;
};

} // namespace tarv_os
