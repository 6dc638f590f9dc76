// The answer to a WebDAV request. Nothing is sent after it is complete.
#pragma once

#include "common/os/file_events.h"
#include "common/protocol/http/servlet.h"
#include "common/protocol/http/webdav/dav_request.h"

namespace tarv_os {

class dav_answer {
public:
    dav_answer(const http_head& head, trace_switch trace) : head_(head), trace_(trace) {}

    void start(servlet_context& request);
    void abandon(); // must be called when the client has disconnected
    // Null once the request's servlet is deleted.
    servlet_context* request() const { return request_; }
    bool is_complete() const { return is_complete_; }

    // Sends a complete answer without a body.
    void send(std::string_view status, std::string_view fields = "");
    void send_error(file_result result);
    void send_error() { send("500 Internal Server Error"); }

    // Sends the header, to which it adds date and server. Without a length, the body follows in
    // chunks.
    void begin(std::string_view status, std::string_view fields, std::optional<uint32_t> length,
               std::string_view last_field = "");
    void send_piece(packet bytes, piece which);
    void send_whole(std::string_view status, std::string_view fields, packet body);
    void send_created(std::string_view location);
    static std::string content_fields(const char* type);

private:
    std::string header_of(std::string_view status, std::string_view fields,
                          std::optional<uint32_t> length, std::string_view last_field) const;
    void send_header(const std::string& header, packet body, piece which, bool chunked = false);

    const http_head& head_; // header of the request
    const trace_switch trace_;
    servlet_context* request_ = nullptr;
    bool has_begun_ = false;
    bool is_complete_ = true;
};

} // namespace tarv_os
