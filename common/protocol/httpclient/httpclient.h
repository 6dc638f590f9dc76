// The HTTP client as its users see it. It fetches and stores by http://, https:// and tftp://.
//
// By events: ask the_httpclient_provider for a session and send it httpclient_event_request. The
// status comes, then a piece of the body for each httpclient_event_recv, and at last one without
// data. By calls: derive from httpclient, and ask the provider for an instance.
//
// The end also comes when the connection is lost. A body is whole if it has the length that the
// status has announced; one in chunks that is cut gets a second status, 502, before its end.
//
// Behind it, in this folder:
//     httpclient_cfg      the module, which knows credentials and proxies
//     httpclient_session  turns events into calls
//     httpclient_i        an instance: chooses a url_get for each request
//     http_get            a connection, with http_target, http_request_text, http_response_head,
//                         http_auth
//     tftp_get, file_get  a TFTP transfer, and a file of the device's own drives
//     webdav/             a WebDAV server as a file provider
#pragma once

#include "common/lib/command_line.h"
#include "common/lib/ip_addr.h"
#include "common/lib/packet.h"
#include "common/os/event.h"

namespace tarv_os {

enum class httpclient_method : int32_t {
    unknown,
    get,
    put,
    post,
    head,
    del,
    copy,
    move,
    mkcol,
    propfind
};
const char* httpclient_method_name(httpclient_method method);

// ---- Events between a session and its user

struct httpclient_event_request {
    static constexpr event_type type{0x2e00, "HTTPCLIENT_REQUEST"};
    httpclient_method method = httpclient_method::get;
    text url;
    text username; // without both of these the configuration gives them
    text password;
    text file_name; // goes behind a path that ends in "/"
    text header;    // whole lines, each with its CR LF
    packet body;    // may hold passwords, so no trace shows it
    // A PUT with more than the body has, or with 0, gets the rest by httpclient_event_send.
    int32_t content_length = 0;
    bool header_escaped = false; // else the path in its Destination line is escaped like the URL's
    void trace(trace_text& out) const;
};

struct httpclient_event_status {
    static constexpr event_type type{0x2e01, "HTTPCLIENT_STATUS"};
    int32_t status = 200; // 502: the server can't be reached, or isn't understood
    bool header_complete = false;
    int32_t content_length = 0; // 0: not announced
    void trace(trace_text& out) const;
};

struct httpclient_event_send {
    static constexpr event_type type{0x2e02, "HTTPCLIENT_SEND"};
    packet body; // none: its end
};

struct httpclient_event_send_result { // more may be sent
    static constexpr event_type type{0x2e03, "HTTPCLIENT_SEND_RESULT"};
};

struct httpclient_event_recv {
    static constexpr event_type type{0x2e04, "HTTPCLIENT_RECV"};
};

struct httpclient_event_recv_result {
    static constexpr event_type type{0x2e05, "HTTPCLIENT_RECV_RESULT"};
    packet data; // none: the response has ended
    void trace(trace_text& out) const;
};

// The session tells nothing more. Its request goes on until it is deleted.
struct httpclient_event_close {
    static constexpr event_type type{0x2e06, "HTTPCLIENT_CLOSE"};
};

struct httpclient_event_close_result {
    static constexpr event_type type{0x2e07, "HTTPCLIENT_CLOSE_RESULT"};
};

// An instance asks the provider how to reach a URL.
struct httpclient_event_get_config {
    static constexpr query_type type{0x2e08, "HTTPCLIENT_GET_CONFIG"};
    bool https = false;
    text url;
    text domain; // none: the URL has an address
    ip_addr addr;

    text user; // the answer from here on
    text password;
    bool use_proxy = false;
    text proxy_name; // none: it has an address
    ip_addr proxy_addr;
    uint16_t proxy_port = 0;
    bool tls_unchecked = false; // any certificate will do
};

// ---- Calls

// The user's own number for a request. Those of one instance that are open at once differ in it.
using url_context = context_t;

// A client instance. It lives until close(), and from there by itself until its requests have
// ended.
class httpclient_shadow {
public:
    // For TFTP `redirects` is how often to repeat: 0 for four times, below 0 for never.
    virtual void request(url_context context, httpclient_event_request request,
                         int redirects = 0) = 0;
    virtual void send_data(url_context context, packet data) = 0; // none ends the body
    virtual void recv_next(url_context context) = 0;
    virtual void disc(url_context context) = 0;          // closes one request
    virtual void close() = 0;                            // closes all; no callback follows
    virtual uint32_t get_error(url_context context) = 0; // why the socket closed, or 0

protected:
    ~httpclient_shadow() = default;
};

// Owns an instance: closes it.
struct httpclient_closer {
    void operator()(httpclient_shadow* instance) const { instance->close(); }
};
using httpclient_ptr = std::unique_ptr<httpclient_shadow, httpclient_closer>;

// The user of an instance.
class httpclient {
public:
    virtual void status(url_context context, bool header_complete, int status,
                        int content_length) = 0;
    virtual void recv_data(url_context context, packet data) = 0; // none: the end
    virtual void header_line(arguments /*words*/) {} // one that the client doesn't know itself
    virtual void sent(url_context) {}                // more of the body may be given

protected:
    ~httpclient() = default;
};

class httpclient_provider : public serial {
public:
    using serial::serial;
    ~httpclient_provider() override;

    virtual httpclient_ptr create_httpclient(httpclient& user, const char* name) = 0;
    // It lives until the call below.
    virtual serial* create_httpclient_session(serial& user, const char* name) = 0;
    virtual void delete_httpclient_session(serial* session) = 0; // nothing for null
};

// The one that was started last; null on a device without one.
inline constinit httpclient_provider* the_httpclient_provider = nullptr;

} // namespace tarv_os
