// Interface of the HTTP client, which reads and writes files by http://, https:// and tftp://.
//
// To use it by events, ask the_httpclient_provider for a session and send that an
// httpclient_event_request. The session returns the status, then the body in pieces, and finally a
// piece without data. After each piece, ask for more by an httpclient_event_recv. To use it by
// calls, derive from httpclient and ask the provider for an instance.
//
// The end is also reported if the connection is lost. A body is complete if it has the length that
// came with the status. If a chunked body is cut short, a second status, 502, comes before the end.
//
// The implementation, in this folder:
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
    text username; // without user name and password, those of the configuration are used
    text password;
    text file_name; // appended to a path that ends in "/"
    text header;    // whole lines, each with its CR LF
    packet body;    // may hold passwords, so no trace shows it
    // If the length of a PUT exceeds `body`, or is 0, the rest follows by httpclient_event_send.
    int32_t content_length = 0;
    // If false, the path in a Destination line is escaped like that of the URL.
    bool header_escaped = false;
    void trace(trace_text& out) const;
};

struct httpclient_event_status {
    static constexpr event_type type{0x2e01, "HTTPCLIENT_STATUS"};
    int32_t status = 200; // 502: the server can't be reached, or isn't understood
    bool header_complete = false;
    int32_t content_length = 0; // length of the body; 0: not announced
    void trace(trace_text& out) const;
};

struct httpclient_event_send {
    static constexpr event_type type{0x2e02, "HTTPCLIENT_SEND"};
    packet body; // data of the body; null at its end
};

struct httpclient_event_send_result { // the user may send more data
    static constexpr event_type type{0x2e03, "HTTPCLIENT_SEND_RESULT"};
};

struct httpclient_event_recv {
    static constexpr event_type type{0x2e04, "HTTPCLIENT_RECV"};
};

struct httpclient_event_recv_result {
    static constexpr event_type type{0x2e05, "HTTPCLIENT_RECV_RESULT"};
    packet data; // data of the response; null at its end
    void trace(trace_text& out) const;
};

// The session sends nothing more. Its request continues until the session is deleted.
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
    text domain; // host name in the URL; null if the URL has an address
    ip_addr addr;

    text user; // set by the receiver, like the following fields
    text password;
    bool use_proxy = false;
    text proxy_name; // host name of the proxy; null if the proxy has an address
    ip_addr proxy_addr;
    uint16_t proxy_port = 0;
    bool tls_unchecked = false; // any certificate is accepted
};

// ---- Calls

// Identifies a request. The user chooses it; it must be unique among the open requests of an
// instance.
using url_context = context_t;

// A client instance. After close() it deletes itself when its requests have ended.
class httpclient_shadow {
public:
    // For TFTP, `redirects` limits the retransmissions: 0 means four, a negative value none.
    virtual void request(url_context context, httpclient_event_request request,
                         int redirects = 0) = 0;
    virtual void send_data(url_context context, packet data) = 0; // null `data` ends the body
    virtual void recv_next(url_context context) = 0;
    virtual void disc(url_context context) = 0;          // closes one request
    virtual void close() = 0;                            // closes all requests; no callback follows
    virtual uint32_t get_error(url_context context) = 0; // why the socket closed, or 0

protected:
    ~httpclient_shadow() = default;
};

// A deleter for smart pointers: closes the instance.
struct httpclient_closer {
    void operator()(httpclient_shadow* instance) const { instance->close(); }
};
using httpclient_ptr = std::unique_ptr<httpclient_shadow, httpclient_closer>;

// Base class for users of a client instance.
class httpclient {
public:
    virtual void status(url_context context, bool header_complete, int status,
                        int content_length) = 0;
    // Null `data` marks the end of the body.
    virtual void recv_data(url_context context, packet data) = 0;
    virtual void header_line(arguments /*words*/) {} // a header that the client doesn't use itself
    virtual void sent(url_context) {}                // more of the body may be sent

protected:
    ~httpclient() = default;
};

class httpclient_provider : public serial {
public:
    using serial::serial;
    ~httpclient_provider() override;

    virtual httpclient_ptr create_httpclient(httpclient& user, const char* name) = 0;
    // Creates a session, which lives until delete_httpclient_session().
    virtual serial* create_httpclient_session(serial& user, const char* name) = 0;
    virtual void delete_httpclient_session(serial* session) = 0; // does nothing for a null session
};

// The provider started last; null if there is none.
inline constinit httpclient_provider* the_httpclient_provider = nullptr;

} // namespace tarv_os
