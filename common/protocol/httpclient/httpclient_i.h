// A client instance, and the base of its requests.
#pragma once

#include "common/lib/list.h"
#include "common/os/debug.h"
#include "common/os/serial_ptr.h"
#include "common/protocol/httpclient/http_target.h"
#include "common/protocol/httpclient/httpclient.h"
#include "common/protocol/inet/socket.h"

namespace tarv_os {

class httpclient_i;

// Services named in a provider's start line. Each may be missing.
struct httpclient_services {
    // Names of the TCP, TLS and DNS services, in this order.
    explicit httpclient_services(arguments names);

    serial_ptr<socket_provider> tcp, tls;
    serial_ref dns;
};

// A request, and the socket or file that it uses. Once the socket or file is closed, the request
// leaves its instance, and the close receiver deletes the request.
class url_get : public serial, public list_element {
public:
    virtual void send_data(packet data) = 0;
    virtual void recv_next() = 0;
    virtual void close() = 0;
    virtual bool is_idle_at_proxy() const { return false; }

    bool has_ended() const { return end_delivered_; } // its connection may still be open
    bool has_context(url_context wanted) const { return !handed_over_ && context_ == wanted; }
    uint32_t get_error() const { return error_; }

protected:
    url_get(httpclient_i& instance, url_context context, const char* name, uint16_t number);

    // Functions that notify the user, if there still is one.
    void status(int status, int content_length = 0, bool header_complete = true);
    void header_line(std::string line);
    void recv_data(packet data); // passes data to the user; does nothing after the end
    void sent();
    void end_with(int status); // reports the status and the end of the response

    bool is_closing() const;
    void leave();

    httpclient_i* instance_; // null once the request has left its instance
    const url_context context_;
    uint32_t error_ = 0;
    bool end_delivered_ = false;
    bool handed_over_ = false; // another request continues under its context

private:
    httpclient* user_to_tell() const;
};

class httpclient_i final : public httpclient_shadow {
public:
    MEM_CLASS(httpclient_i, "httpclient_i")

    // The provider answers the instance's httpclient_event_get_config.
    static httpclient_ptr create(httpclient_provider& provider, const httpclient_services& services,
                                 httpclient& user, const char* name);

    void request(url_context context, httpclient_event_request request, int redirects) override;
    void send_data(url_context context, packet data) override;
    void recv_next(url_context context) override;
    void disc(url_context context) override;
    void close() override;
    uint32_t get_error(url_context context) override;

private:
    friend class url_get;
    httpclient_i(httpclient_provider& provider, const httpclient_services& services,
                 httpclient& user, const char* name);

    // Newest request with that context. One that has ended is returned only if there is no other.
    url_get* find(url_context context) const;
    url_get* find_for(url_context context, const char* operation) const;
    bool request_local_file(url_context context, httpclient_event_request& request,
                            const http_target& target);
    void request_http(url_context context, httpclient_event_request request, http_target target,
                      int redirects);
    void close_surplus();
    void remove(url_get& request);
    void log(std::string_view what) const;

    const serial_ptr<httpclient_provider> provider_;
    const httpclient_services services_;
    const std::string name_;
    httpclient* user_;       // null after close()
    bool in_close_ = false;  // true inside close(), when the instance must not delete itself
    list<url_get> requests_; // requests of the instance, the newest first
};

} // namespace tarv_os
