// Application sharing at a meeting service. One request creates a meeting, a second one gets its
// URLs.
#pragma once

#include "common/pbx/appshare/http_meeting_client.h"

namespace tarv_os {

class webex_client final : public http_meeting_client {
public:
    MEM_CLASS(webex_client, "webex_client")
    webex_client(serial& user, const text& site_url, text site, text account, text password,
                 text meeting_password = {});

private:
    std::unique_ptr<hosted_meeting> make_meeting() const override;
    std::optional<httpclient_event_request> request_for(step now,
                                                        const hosted_meeting&) const override;
    bool read_reply(step now, xml_body_element root, hosted_meeting&) override;

    const text service_url_;
    const text site_;
    const text account_;
    const text password_;
    const text meeting_password_;
};

} // namespace tarv_os
