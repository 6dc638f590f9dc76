// The object in the directory that has the system's name and holds its settings.
#pragma once

#include "common/dect/system_settings.h"
#include "common/dect/users/dectuser.h"
#include "common/protocol/ldap/ldap_event.h"

namespace tarv_os {

struct users_context;

class system_object {
public:
    explicit system_object(users_context& database);

    bool exists() const { return static_cast<bool>(record_); }
    bool is(const ldap_entry& entry) const; // a deleted entry may have lost its name
    void follow(const ldap_entry& entry);

    // The settings in use. The settings for radios also contain whether
    // handsets may subscribe at all.
    const system_settings& settings() const { return settings_; }
    system_settings settings_for_radios() const;

    // From a form: takes effect at once, and is written to the directory.
    void set(const system_settings& wanted);
    void set_sys_id(text id);
    void set_inband_dtmf(bool on) { settings_.inband_dtmf = on; }
    void set_short_busy_tone(bool on);

    void write();          // does nothing on a standby master
    void report_changes(); // reports the changes read since the last call

private:
    // Values of the entry that don't belong to this system. Each write must keep them.
    struct values_of_others {
        std::string user; // the element "user" among the values of "pbx"
        std::vector<std::string> pbx;
        std::vector<ldap_attribute> attributes;

        static values_of_others read(const ldap_entry& entry);
        void append_to(ldap_mods& mods) const;
    };

    std::string_view own_id() const; // GUID of the object's entry, or empty
    void remove();
    void read_value(const std::string& value);
    void read_settings(const std::string& value);
    void adopt_sys_id(const text& id);
    bool apply_protocol();

    users_context& database_;
    const uint8_t keying_; // default keying of coders
    system_settings settings_;
    bool settings_read_ = false;
    text configured_sys_id_; // has priority over the stored one
    text stored_sys_id_;

    std::unique_ptr<dectuser> record_; // read like a user's entry; null if there is no such entry
    std::string dect_;                 // the value that the settings were read from
    values_of_others others_;
    // A handset in the entry, to be removed from there.
    std::optional<std::string> misplaced_handset_;
    int cleanups_left_ = 10;
};

} // namespace tarv_os
