// The database of users and handsets, as used by the master and the radios of the same device, and
// the observer that it notifies of changes. The module `dectusers` implements it.
#pragma once

#include "common/dect/dectendpoint.h"
#include "common/dect/dectuser_if.h"
#include "common/dect/protocol/dect_message.h"
#include "common/dect/system_settings.h"
#include "common/lib/command_line.h"
#include "common/lib/observer_list.h"

namespace tarv_os {

class location_provider;

// Notifications come synchronously, from inside the operation that makes the change.
class dectusers_monitor : public observer {
public:
    virtual void admin_password_changed() {}
    virtual void system_arguments_changed() {} // the settings of the system have changed
    virtual void users_loaded() {}             // the directory has been read for the first time

    virtual void handset_added(const dectendpoint&) {}
    virtual void handset_changed(const dectendpoint&, uint16_t /*handset_change*/) {}
    // The handset's record is deleted after this notification.
    virtual void handset_removed(const dectendpoint&) {}
    virtual void subscription_progress(std::string_view /*ipei*/, bool /*complete*/) {}

    // Adds attributes to the handset's element in the administration pages.
    virtual void write_handset_extras(const dectendpoint&, xml_io&, xml_io::index) {}
    // Offers a request for a form of this handset. The first observer that returns an answer has
    // handled the request.
    virtual packet check_handset_edit(const dectendpoint&, arguments) { return {}; }

    // Sends the message to the radio with that registration. Only observers that serve radios
    // implement this function.
    virtual void send_to_radio(context_t /*radio*/, const packet& /*message*/) {}

protected:
    ~dectusers_monitor() = default;
};

// Handsets that have an IPEI. Lookups return null if no handset matches.
class dect_handsets {
public:
    virtual const dectendpoint* find(std::string_view ipei) const = 0;
    virtual const dectendpoint* find_cki(std::string_view cki) const = 0;
    // Finds the handset whose user has this number.
    virtual const dectendpoint* find_number(const party_number& number) const = 0;
    // Returns the handset with the next higher IPEI. For an empty IPEI, returns the first handset.
    virtual const dectendpoint* next(std::string_view ipei) const = 0;

    // Store a property of a handset. If the handset has a user, the property is also written to the
    // directory.
    virtual void store_handset_fc(std::string_view ipei, text state) = 0;
    virtual void store_handset_ac(std::string_view ipei, std::string_view code) = 0;
    virtual void store_handset_master_id(std::string_view ipei, text id) = 0;

    // Takes the handset from its user. Returns false if the handset has no user or may not be
    // changed on this device.
    virtual bool unassign_handset(std::string_view ipei) = 0;
    // Deletes the handset, also from its user's directory entry.
    virtual void delete_handset(std::string_view ipei) = 0;

protected:
    ~dect_handsets() = default;
};

class dect_subscriptions {
public:
    // Stores the subscription agreed on by a radio and a handset. An unknown handset becomes an
    // anonymous one, even without subscription. An anonymous handset is deleted if its subscription
    // is now empty.
    virtual void update_subscription(const users_subscription& agreed, context_t radio) = 0;
    // Lets the handset subscribe for a while with its own code, if the system uses such codes.
    virtual void subscription_request(std::string_view ipei) = 0;
    virtual void end_request(std::string_view ipei) = 0;

protected:
    ~dect_subscriptions() = default;
};

// Radios that are notified of handset changes, identified by the handles of their registrations.
class dect_radios {
public:
    // Configured radios get the settings without a request.
    enum class kind : uint8_t { dynamic, configured };
    virtual void radio_registered(context_t radio, kind as) = 0;
    virtual void radio_unregistered(context_t radio) = 0;
    // Call when a handset has been located at a radio.
    virtual void location_update(std::string_view ipei, context_t radio) = 0;

protected:
    ~dect_radios() = default;
};

// The role of this device's master in its DECT system.
struct dect_roles {
    bool master = false; // this device has the active master
    bool standby = false;
    bool deployment = false;
    bool pari_active = false;
};

class dectusers_if : public system_settings_source {
public:
    static constexpr interface_id id = interface_id::dectusers_if;

    virtual const char* system_name() const = 0; // "DECT": the name of the system in the directory
    virtual const char* pbx_name() const = 0; // "PBX0": the PBX whose part of the directory is used
    virtual text admin_password() const = 0;  // shared by PBX and DECT system; none if not set
    virtual serial* log() const = 0;          // module that receives alarms, or null
    virtual bool loaded() const = 0;          // the directory has been read

    // Also notifies the new monitor of each existing anonymous handset.
    virtual void add_users_monitor(dectusers_monitor& monitor) = 0;
    virtual void connect() = 0; // connects to the directory and starts to read it

    virtual dect_handsets& handsets() = 0;
    virtual dect_subscriptions& subscriptions() = 0;
    virtual dect_radios& radios() = 0;

    // Handles a message from a radio or another master. Replies go out through the monitors.
    virtual void radio_message(const users_message& message, context_t radio) = 0;
    // Answers a radio's request for a handset, identified by its IPEI or, with ck_request, by a
    // CKI. Returns none if the database doesn't have the handset.
    virtual std::optional<dect_message> handset_response(const radio_request& request) = 0;
    // Checks digits dialled at a handset without user. `wait`: more digits may make them a login.
    enum class login_result : uint8_t { wait, not_a_login, logged_in };
    virtual login_result keypad_login(const party_number& identity,
                                      const party_number& dialled) = 0;

    // ---- Reports from the master and the radio of this device
    struct database_options { // from the master's configuration
        text id;
        uint32_t users_per_page = 50; // directory entries read at a time
        bool inband_dtmf = false;
        bool short_busy_tone = false;
    };
    virtual const dect_roles& roles() const = 0;
    virtual void set_roles(const dect_roles& of_master) = 0;
    virtual void set_protocol(text name) = 0; // protocol towards the PBX, such as "H323"
    // Call with null when the master is deleted.
    virtual void set_location_provider(location_provider* master) = 0;
    virtual void set_options(const database_options& of_master) = 0;
    virtual void radio_started() = 0;

protected:
    ~dectusers_if() = default;
};

} // namespace tarv_os
