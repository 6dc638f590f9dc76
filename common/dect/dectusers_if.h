// The database of the users and handsets of a DECT system, as its master and the radios of the same
// device see it, and the observer that it tells of changes. The module `dectusers` offers it.
#pragma once

#include "common/dect/dectendpoint.h"
#include "common/dect/dectuser_if.h"
#include "common/dect/protocol/dect_message.h"
#include "common/dect/system_settings.h"
#include "common/lib/command_line.h"
#include "common/lib/observer_list.h"

namespace tarv_os {

class location_provider;

// All is told at once, from inside the operation that changes it.
class dectusers_monitor : public observer {
public:
    virtual void admin_password_changed() {}
    virtual void system_arguments_changed() {} // the settings
    virtual void users_loaded() {}             // the directory has been read for the first time

    virtual void handset_added(const dectendpoint&) {}
    virtual void handset_changed(const dectendpoint&, uint16_t /*handset_change*/) {}
    virtual void handset_removed(const dectendpoint&) {} // it ends when all have been told
    virtual void subscription_progress(std::string_view /*ipei*/, bool /*complete*/) {}

    // Adds attributes to the element of a handset in the pages of the administration.
    virtual void write_handset_extras(const dectendpoint&, xml_io&, xml_io::index) {}
    // A form for the handset, with the words of the request; an answer ends the search for one.
    virtual packet check_handset_edit(const dectendpoint&, arguments) { return {}; }

    // To the radio with that registration; for those who have radios.
    virtual void send_to_radio(context_t /*radio*/, const packet& /*message*/) {}

protected:
    ~dectusers_monitor() = default;
};

// The handsets with an IPEI; null for none.
class dect_handsets {
public:
    virtual const dectendpoint* find(std::string_view ipei) const = 0;
    virtual const dectendpoint* find_cki(std::string_view cki) const = 0;
    virtual const dectendpoint* find_number(const party_number& number) const = 0; // of its user
    // The first behind that IPEI; behind the empty one, the first of all.
    virtual const dectendpoint* next(std::string_view ipei) const = 0;

    // Each is also written to the directory. A handset without user keeps the change in memory.
    virtual void store_handset_fc(std::string_view ipei, text state) = 0;
    virtual void store_handset_ac(std::string_view ipei, std::string_view code) = 0;
    virtual void store_handset_master_id(std::string_view ipei, text id) = 0;

    // Takes the handset from its user. False when it has none, or may not be changed here.
    virtual bool unassign_handset(std::string_view ipei) = 0;
    virtual void delete_handset(std::string_view ipei) = 0; // from its user's entry too

protected:
    ~dect_handsets() = default;
};

class dect_subscriptions {
public:
    // What a radio has agreed on with a handset. An unknown handset becomes an anonymous one, also
    // without subscription; an anonymous one whose subscription is empty now is deleted.
    virtual void update_subscription(const users_subscription& agreed, context_t radio) = 0;
    // Somebody wants the handset to subscribe, or has seen it do so.
    virtual void subscription_request(std::string_view ipei) = 0;
    virtual void end_request(std::string_view ipei) = 0;

protected:
    ~dect_subscriptions() = default;
};

// The radios that get news of the handsets, by the handles of their registrations.
class dect_radios {
public:
    enum class kind : uint8_t { dynamic, configured }; // those get the settings unasked
    virtual void radio_registered(context_t radio, kind as) = 0;
    virtual void radio_unregistered(context_t radio) = 0;
    virtual void location_update(std::string_view ipei, context_t radio) = 0; // it is there now

protected:
    ~dect_radios() = default;
};

// What the master of the device is in its system.
struct dect_roles {
    bool master = false; // the active one
    bool standby = false;
    bool deployment = false;
    bool pari_active = false;
};

class dectusers_if : public system_settings_source {
public:
    static constexpr interface_id id = interface_id::dectusers_if;

    virtual const char* system_name() const = 0; // "DECT": the name of the system in the directory
    virtual const char* pbx_name() const = 0;    // "PBX0": that of the directory's part
    virtual text admin_password() const = 0;     // of the PBX, and so of the system; none: not set
    virtual serial* log() const = 0;             // the module that takes alarms, or null
    virtual bool loaded() const = 0;             // the directory has been read

    // Tells the new one of the anonymous handsets that are there.
    virtual void add_users_monitor(dectusers_monitor& monitor) = 0;
    virtual void connect() = 0; // to the directory, and starts to read it

    virtual dect_handsets& handsets() = 0;
    virtual dect_subscriptions& subscriptions() = 0;
    virtual dect_radios& radios() = 0;

    // Of a radio or of another master. The answers go out through the monitors.
    virtual void radio_message(const users_message& message, context_t radio) = 0;
    // A radio's request for a handset, whose key is an IPEI or, with ck_request, a CKI. None when
    // the handset is unknown here.
    virtual std::optional<dect_message> handset_response(const radio_request& request) = 0;
    // A handset without user has dialled. `wait`: more digits may make it a login.
    enum class login_result : uint8_t { wait, not_a_login, logged_in };
    virtual login_result keypad_login(const party_number& identity,
                                      const party_number& dialled) = 0;

    // ---- What the master and the radio of the device tell of themselves
    struct master_choices {
        text id;
        uint32_t users_per_page = 50; // of the directory, read at a time
        bool inband_dtmf = false;
        bool short_busy_tone = false;
    };
    virtual const dect_roles& roles() const = 0;
    virtual void set_roles(const dect_roles& of_master) = 0;
    virtual void set_protocol(text name) = 0;                          // "H323", towards the PBX
    virtual void set_location_provider(location_provider* master) = 0; // null: it has gone
    virtual void take_choices(const master_choices& of_master) = 0;
    virtual void radio_started() = 0;

protected:
    ~dectusers_if() = default;
};

} // namespace tarv_os
