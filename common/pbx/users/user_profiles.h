// A user's lists of contacts.
#pragma once

#include "common/pbx/pbx_observers.h"
#include "common/pbx/record/user_record.h"

namespace tarv_os {

// Each change takes effect, and observers are notified, before its function returns. A change of an
// unknown profile or contact does nothing.
class user_profiles {
public:
    static constexpr size_t max_contacts = 1000; // in all profiles together

    explicit user_profiles(pbx_user& user) : user_(user) {}

    const profile_record* find(uint16_t profile) const; // valid until the next change
    const contact_record* find(uint16_t profile, uint16_t contact) const;
    bool contacts_full() const;

    uint16_t add_profile(std::string name); // returns the profile's id
    void rename_profile(uint16_t profile, std::string name);
    void remove_profile(uint16_t profile);
    // A contact needs a name or a number. Returns the id chosen for it, or 0 if it is rejected.
    uint16_t add_contact(uint16_t profile, contact_record contact);
    void update_contact(uint16_t profile, contact_record contact);
    void remove_contact(uint16_t profile, uint16_t contact);
    // Applies a change of profiles or contacts that a phone has sent.
    void contact_command(const packet& xml);

    void add_info(pbx_user_profile_info& info) { observers_.add(info); }
    void notify_differences(const std::vector<profile_record>& before) const;

private:
    void change(const std::function<bool(std::vector<profile_record>&)>& edit);
    void change(uint16_t profile, const std::function<bool(profile_record&)>& edit);

    pbx_user& user_;
    observer_list<pbx_user_profile_info> observers_;
};

} // namespace tarv_os
