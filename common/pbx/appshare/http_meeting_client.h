// Base class for application sharing by an HTTP service. An operation takes one or two requests,
// each in its own HTTP session. Only one operation runs at a time.
#pragma once

#include "common/lib/document/xml_body.h"
#include "common/os/serial_ptr.h"
#include "common/pbx/appshare/appshare.h"
#include "common/protocol/httpclient/httpclient.h"

namespace tarv_os {

struct hosted_meeting : appshare_meeting {
    const text& presenter_url() const override { return presenter; }
    const text& attendee_url() const override { return attendee; }

    text id; // assigned by the service
    text name;
    text title;
    text presenter;
    text attendee;
};

class http_meeting_client : public serial {
public:
    ~http_meeting_client() override;

protected:
    enum class step : uint8_t { create_first, create_second, delete_first, delete_second };
    struct names {
        const char* of_serial;
        const char* of_sessions;
        const char* in_assertions;
    };

    http_meeting_client(serial& user, const names& named);

    virtual std::unique_ptr<hosted_meeting> make_meeting() const = 0;
    // Returns the HTTP request for a step. None if the service doesn't need a second step.
    virtual std::optional<httpclient_event_request> request_for(step now,
                                                                const hosted_meeting&) const = 0;
    // Returns false for an invalid reply. The root is empty if the reply isn't XML.
    virtual bool read_reply(step now, xml_body_element root, hosted_meeting&) = 0;

    static httpclient_event_request post_of(text url, xml_body_writer& document);

private:
    enum class state : uint8_t { idle, first_request, second_request, failed, closed };

    void serial_event(serial* sender, event& e) override;
    void on_create(appshare_event_create& request, serial_ref& sender);
    void on_delete(appshare_event_delete& request, serial_ref& sender);
    void on_close(appshare_event_close&, serial_ref& sender);
    void on_status(httpclient_event_status& answer);
    void on_data(httpclient_event_recv_result& piece);
    void on_session_closed(httpclient_event_close_result&);

    void expect(bool holds, const char* at) const;
    step current_step() const;
    bool open_session();
    void end_session();
    void begin(std::shared_ptr<hosted_meeting> meeting);
    void set_failed(appshare_error code, uint32_t value = 0);
    void finish();

    const serial_ref user_;
    const names names_;
    state state_ = state::idle;
    bool creating_ = false; // the operation under way: creates or deletes a meeting
    std::shared_ptr<hosted_meeting> meeting_;
    serial_ptr<httpclient_provider> provider_;
    serial_ref session_;
    std::string body_;
    appshare_error error_ = appshare_error::none;
    uint32_t error_value_ = 0;
};

} // namespace tarv_os
