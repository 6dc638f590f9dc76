// One of two masters with the same handsets. Each registers at the other's own small gatekeeper.
// Messages between them decide which one is active, and keep the inactive one's copy of the data
// complete.
#pragma once

#include "common/dect/master/peers/anonymous_transfer.h"
#include "common/dect/master/peers/master_registration.h"
#include "common/dect/master/peers/mirror_decision.h"
#include "common/dect/master/peers/mirror_directory.h"
#include "common/lib/document/xml.h"
#include "common/os/callback_timer.h"
#include "common/voip/ras_event.h"

namespace tarv_os {

struct master_context;

// The registration of the other mirror at this master.
struct dectmaster_mirror_registration {
    MEM_CLASS(dectmaster_mirror_registration, "dectmaster_mirror_registration")

    context_t handle = 0;
    uint32_t registered_at = 0; // uptime when the other mirror registered
    ip_addr addr;
    uint16_t port = 0;
    std::string name;
    text device_name;
    text version;
    std::optional<anonymous_transfer> transfer; // none before the first message of the other mirror
};

// Sends SERIAL_CLOSE to the master when the stack and the directory have released its objects.
class dectmaster_mirror final : public serial {
public:
    MEM_CLASS(dectmaster_mirror, "dectmaster_mirror")

    dectmaster_mirror(master_context& master, serial_ref directory_server,
                      serial_ptr<ldapapi> directory);

    void start(); // registers at the other mirror
    void set_name(const std::string& name);
    // Call after a change of the system's name or password, which protect the directory.
    void renew_access();
    void activate(); // call when an administrator activates this mirror
    void release();

    // Stores the present time as "MIRROR-ACTIVE" and returns it.
    static uint32_t store_activation();

    void send_to_peers(packet message);
    const ip_addr& peer() const { return peer_; } // unspecified while there is no connection
    text peer_name() const { return peers_.empty() ? text() : text(peers_.back()->name); }
    void write_xml(xml_io& xml, xml_io::index info) const;
    std::string standbys_document() const;

private:
    using registration = dectmaster_mirror_registration;

    void serial_event(serial* sender, event& e) override;
    void serial_timeout(context_t timer) override { callback_timer::expire(timer); }

    // ---- The gatekeeper for the other mirror
    void on_discovery(ras_event_discovery& e);
    void on_registration(ras_event_registration& e);
    void on_unregistration(ras_event_unregistration& e);
    dect_reason refusal(const ras_event_registration& e) const;
    void refuse(const ras_event_registration& e, dect_reason reason);
    registration* find(context_t handle) const;
    const registration* find_device(std::string_view name) const;
    void send_to(const registration& peer, packet message);

    // ---- Our registration at the other mirror
    void on_up(ras_event_registration_up& e);
    void on_down(ras_event_registration_down& e);

    // ---- Messages
    mirror_message info(mirror_command command) const;
    void send_info();
    void on_message(ras_event_tarvelonics_data& e);
    void handle(const mirror_message& received, registration* from);

    // ---- Activation
    void try_to_activate();
    void deactivate();
    void copy_changed();

    // ---- The inactive mirror's copy
    void send_user_data();
    bool send_user_data(registration& peer); // true if more will follow
    mirror_directory::access directory_access() const;
    void set_up_directory();
    void on_copy_state(ldap_event_replication_update& e);
    void on_copy_closed(ldap_event_replicator_close&);

    // ---- Closing
    void on_unregistered(serial* sender);
    void on_stopped(ras_event_stop_complete&);
    void close_when_released();

    master_context& master_;
    std::string name_; // name of the gatekeeper
    serial_ref gatekeeper_;
    serial_ptr<signaling> server_;
    master_registration client_;
    mirror_directory directory_;
    callback_timer retry_timer_;
    callback_timer sync_timer_;
    mirror_state state_ = mirror_state::inactive;
    uint64_t active_since_ = 0;
    ip_addr peer_;
    uint16_t reason_ = 0;
    std::vector<std::unique_ptr<registration>> peers_;
    bool releasing_ = false;
    bool has_user_data_ = false;
};

} // namespace tarv_os
