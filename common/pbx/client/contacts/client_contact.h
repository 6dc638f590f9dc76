// A contact of the selected profile, with its state and presence.
#pragma once

#include "common/pbx/client/contacts/client_contact_calls.h"
#include "common/pbx/record/user_parts.h"

namespace tarv_os {

// Owned by pbx_client_contacts.
class pbx_client_contact final : private pbx_presence_info {
public:
    MEM_CLASS(pbx_client_contact, "pbx_client_contact")
    pbx_client_contact(pbx_client_session& session, contact_record record);
    ~pbx_client_contact();

    uint16_t id() const { return record_.id; }
    void change(contact_record record);
    client_contact_calls& calls() { return calls_; }

private:
    // The user sees each text only with a right: `online` for the two statuses, `activity` and
    // `note` for the others.
    struct presence_texts {
        text phone_status, im_status;
        text activity;
        text note;
    };

    void monitor_state(const endpoint_addr& target, bool up, uint32_t rights) override;
    void presence_flags(uint32_t rights) override;
    void presence_update(const std::vector<fty_event_presence_notify>& entries) override;

    void report(const char* element) const;
    presence_texts visible() const;
    void report_presence() const;
    void start();
    void stop();

    pbx_client_session& session_;
    contact_record record_;
    client_contact_calls calls_;
    uint32_t rights_ = 0;
    presence_texts presence_;
    monitor_handle monitor_;
};

} // namespace tarv_os
