// The user's profiles, the contacts of the selected profile, and the user's own presence.
#pragma once

#include "common/pbx/client/contacts/client_contact.h"

namespace tarv_os {

class pbx_client_contacts final : private pbx_user_profile_info, private pbx_presence_info {
public:
    explicit pbx_client_contacts(pbx_client_session& session);
    ~pbx_client_contacts();

    void report(uint32_t profile); // if there is no such profile, selects the first one
    void observe();

    uint16_t profile() const { return profile_; } // 0 if no profile is selected
    void select(uint16_t profile);
    pbx_client_contact* find(uint16_t contact) const; // null if not found
    void set_presence(const std::string& activity, const std::string& note);

private:
    void profile_added(uint16_t profile) override { select(profile); }
    void profile_changed(uint16_t profile) override;
    void profile_removed(uint16_t profile) override;
    void contact_added(uint16_t profile, uint16_t contact) override;
    void contact_changed(uint16_t profile, uint16_t contact) override;
    void contact_removed(uint16_t profile, uint16_t contact) override;
    void contacts_full(bool full) override;
    void monitor_state(const endpoint_addr& target, bool up, uint32_t rights) override;
    void presence_update(const std::vector<fty_event_presence_notify>& entries) override;

    void add(const contact_record& contact);
    void remove_all();
    void report_profiles() const;
    void report_presence(const std::vector<fty_event_presence_notify>& entries) const;

    pbx_client_session& session_;
    uint16_t profile_ = 0;
    // Contacts in the order of the profile.
    std::list<std::unique_ptr<pbx_client_contact>> contacts_;
    bool full_ = false;
    bool has_im_presence_ = false; // the user has set an activity or a note for chats
    monitor_handle own_presence_;
};

} // namespace tarv_os
