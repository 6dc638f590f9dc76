// Common base of the WebDAV client, its files and its directories. It runs one HTTP request at a
// time.
#pragma once

#include "common/os/file_events.h"
#include "common/os/trace_switch.h"
#include "common/protocol/httpclient/httpclient.h"
#include "common/protocol/httpclient/webdav/webdav_xml.h"

#include <optional>

namespace tarv_os {

struct webdav_traces {
    trace_switch own;
    trace_switch xml;
};

class webdav_requester : httpclient, protected webdav_xml_callback {
public:
    webdav_requester(const webdav_requester&) = delete;

protected:
    webdav_requester(const char* class_name, const char* client_name, webdav_traces traces);
    virtual ~webdav_requester() = default;

    // A request gets its own connection, unless it reuses that of a complete response.
    enum class connection : uint8_t { own, same };
    void request(httpclient_event_request request, connection use = connection::own);
    void propfind(std::string_view url, int depth); // put_entry() receives the responses
    void send_data(packet data);
    bool running() const { return running_; }
    url_context context() const { return context_; } // context of the last request
    unsigned method() const;                         // number of its method, for traces
    void abandon();                                  // ignores further events of the request
    void disconnect();

    // Called with the status of a response. Returns true if the body is wanted; otherwise the
    // request is finished.
    virtual bool accept_status(int status) = 0;
    virtual void on_body(packet) {}
    enum class outcome : uint8_t { complete, failed };
    // Called at the end of the body, and if there was no answer.
    virtual void response_ended(outcome) = 0;
    virtual void body_sent() {}
    virtual std::string step() const { return {}; } // the current step, for traces
    void put_entry(webdav_entry) override {}

    // File results for HTTP statuses. Any other status is an error.
    using results = std::initializer_list<std::pair<int, file_result>>;
    static file_result result_of(int status, results known);
    static std::string trimmed(std::string_view path);
    // Appends a missing "/", unless the path is empty.
    static std::string as_folder(std::string_view path);

    webdav_traces traces;
    const char* const class_name; // name of the derived class, for traces

private:
    void status(url_context context, bool header_complete, int status, int content_length) final;
    void recv_data(url_context context, packet data) final;
    void sent(url_context context) final;
    bool is_current(url_context context) const { return running_ && context == context_; }

    const char* const client_name_;
    httpclient_ptr client_; // null on a device without an HTTP client
    url_context context_ = 0;
    httpclient_method method_{};
    bool running_ = false;
    bool has_status_ = false;
    int64_t remaining_ = 0; // rest of the length that the answer has announced
    std::optional<webdav_xml> reader_;
};

} // namespace tarv_os
