// The user's settings that a client shows, and the map of this folder.
//
//   client_diversions.cpp  call diversions
//   client_reporting.cpp   access to the reporting application
#pragma once

#include "common/pbx/pbx_observers.h"

#include <string>

namespace tarv_os {

class pbx_client_session;
class xml_body_writer;

class pbx_client_settings final : private pbx_registration_info, private pbx_user_config_info {
public:
    explicit pbx_client_settings(pbx_client_session& session) : session_(session) {}

    // Called at login, before and after the contacts are reported.
    void report_site();
    void report_user();
    void observe(); // called at login; reports the existing registrations, and then each change

private:
    void reg_added(pbx_registration& registration) override;
    void reg_deleted(pbx_registration& registration) override;
    void reg_changed(pbx_registration& registration) override;
    void config_changed() override;
    void unallowed_changed() override;

    void report_devices() const;
    void report_forwarding();
    void report_mobility();
    // Sends the update if it differs from the last one. The first update is sent only if it has
    // content.
    void report_change(std::string& last, xml_body_writer& update, bool has_content) const;

    pbx_client_session& session_;
    std::string forwarding_, mobility_; // the last updates sent
    std::string unallowed_; // name of the watcher that was last reported as having no rights
};

} // namespace tarv_os
