// What a user's client shows of his diversions, mobiles, devices and registrations.
#pragma once

namespace tarv_os {

class pbx_client_session;

class pbx_client_settings {
public:
    explicit pbx_client_settings(pbx_client_session&) {}

    // At a login, before and behind his contacts.
    void report_site() {} // how to dial, his voicemail, the access to reports
    void report_user() {} // devices, diversions, mobiles, who watches him without rights
    void observe() {}     // the registrations are shown at once
};

} // namespace tarv_os
