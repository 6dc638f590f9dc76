// The settings of a user that his client shows, and the map of this folder.
//
//   client_diversions.cpp  to whom his calls are diverted
//   client_reporting.cpp   his access to the reporting application
#pragma once

#include "common/pbx/pbx_observers.h"

#include <string>

namespace tarv_os {

class pbx_client_session;
class xml_body_writer;

class pbx_client_settings final : private pbx_registration_info, private pbx_user_config_info {
public:
    explicit pbx_client_settings(pbx_client_session& session) : session_(session) {}

    // At a login, before and behind his contacts.
    void report_site();
    void report_user();
    void observe(); // the registrations are shown at once

private:
    void reg_added(pbx_registration& registration) override;
    void reg_deleted(pbx_registration& registration) override;
    void reg_changed(pbx_registration& registration) override;
    void config_changed() override;
    void unallowed_changed() override;

    void report_devices() const;
    void report_forwarding();
    void report_mobility();
    // If it differs from the last; the first is sent if it says something.
    void report_change(std::string& last, xml_body_writer& update, bool says_something) const;

    pbx_client_session& session_;
    std::string forwarding_; // the last elements that were made of these
    std::string mobility_;
    std::string unallowed_; // the name that was shown last
};

} // namespace tarv_os
