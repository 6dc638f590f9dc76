#include "common/protocol/http/webdav/dav_answer.h"

#include "common/lib/date.h"
#include "common/lib/str.h"

namespace tarv_os {

void dav_answer::start(servlet_context& request) {
    request_ = &request;
    has_begun_ = is_complete_ = false;
}

void dav_answer::abandon() {
    request_ = nullptr;
    is_complete_ = true;
}

void dav_answer::send_header(const std::string& header, packet body, piece which, bool chunked) {
    if (is_complete_)
        return;
    trace_("webdav_backend::send_resp(%u) bytes=%u complete=%u",
           str::to_unsigned(header.substr(header.find(' ')), 10), body.length(),
           which == piece::last);
    const bool too_late = std::exchange(has_begun_, true);
    is_complete_ = too_late || which == piece::last;
    using later = servlet_context::later_content;
    if (too_late)
        request_->abort_answer();
    else
        request_->send(packet(header), std::move(body), which,
                       chunked ? later::chunked : later::plain);
}

void dav_answer::send_piece(packet bytes, piece which) {
    if (is_complete_)
        return;
    trace_("webdav_backend::send_resp() bytes=%u complete=%u", bytes.length(),
           which == piece::last);
    is_complete_ = which == piece::last;
    request_->send_response(std::move(bytes), which);
}

void dav_answer::send(std::string_view status, std::string_view fields) {
    send_header(lib_string("HTTP/1.1 %s\r\n%sContent-Length: 0\r\n\r\n", status, fields), {},
                piece::last);
}

void dav_answer::send_error(file_result result) {
    send(lib_string("500 %s", file_result_name(result)));
}

std::string dav_answer::header_of(std::string_view status, std::string_view fields,
                                  std::optional<uint32_t> length,
                                  std::string_view last_field) const {
    const char* in_chunks = head_.version_11 ? "Transfer-Encoding: chunked\r\n" : "";
    return lib_string("HTTP/1.1 %s\r\nDate: %s\r\nServer: %s / %s\r\n%s%s%s\r\n", status,
                      date_text(kernel::get_date()), kernel::get_product(), kernel::get_version(),
                      fields, length ? lib_string("Content-Length: %u\r\n", *length) : in_chunks,
                      last_field);
}

void dav_answer::send_created(std::string_view location) {
    const std::string url = str::escape_controls(lib_string("http://%s%s", head_.host, location));
    send_header(header_of("201 Created", lib_string("Location: %s\r\n", url), 0, ""), {},
                piece::last);
}

void dav_answer::begin(std::string_view status, std::string_view fields,
                       std::optional<uint32_t> length, std::string_view last_field) {
    send_header(header_of(status, fields, length, last_field), {},
                last_if(length == 0 || head_.method == http_method::head), !length);
}

std::string dav_answer::content_fields(const char* type) {
    return lib_string("Accept-Ranges: bytes\r\nContent-Type: %s\r\n", type);
}

void dav_answer::send_whole(std::string_view status, std::string_view fields, packet body) {
    const std::string header = header_of(status, fields, body.length(), "");
    send_header(header, std::move(body), piece::last);
}

} // namespace tarv_os
