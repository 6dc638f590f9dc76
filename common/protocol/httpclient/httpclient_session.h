// The event interface of the HTTP client, for one request at a time.
#pragma once

#include "common/protocol/httpclient/httpclient.h"

namespace tarv_os {

// A session for one user. Deleting it ends its requests.
class httpclient_session final : public serial, httpclient {
public:
    MEM_CLASS(httpclient_session, "httpclient_session")

    httpclient_session(httpclient_provider& provider, serial& user, const char* name, bool traced);

private:
    void serial_event(serial* sender, event& e) override;
    void status(url_context, bool header_complete, int status, int content_length) override;
    void recv_data(url_context, packet data) override;
    void sent(url_context) override;

    serial_ref user_; // null after the user has sent HTTPCLIENT_CLOSE
    const httpclient_ptr client_;
};

} // namespace tarv_os
