// Application sharing at a conference centre. Each operation first asks for the URL to post to.
#pragma once

#include "common/pbx/appshare/http_meeting_client.h"

namespace tarv_os {

class livemeeting_client final : public http_meeting_client {
public:
    MEM_CLASS(livemeeting_client, "livemeeting_client")
    livemeeting_client(serial& user, text base_url, text account, text password);

private:
    std::unique_ptr<hosted_meeting> make_meeting() const override;
    std::optional<httpclient_event_request> request_for(step now,
                                                        const hosted_meeting&) const override;
    bool read_reply(step now, xml_body_element root, hosted_meeting&) override;
    bool read_meeting(xml_body_element options, hosted_meeting&) const;

    const text base_url_;
    const text account_;
    const text password_;
    text posting_url_;
};

} // namespace tarv_os
