#include "common/protocol/httpclient/webdav/webdav_requester.h"

#include "common/lib/str.h"

namespace tarv_os {

constexpr std::string_view propfind_body =
    "<?xml version=\"1.0\" encoding=\"utf-8\" ?><propfind xmlns=\"DAV:\"><prop><resourcetype/>"
    "<getcontentlength/><creationdate/><getlastmodified/></prop></propfind>\r\n\r\n";

static url_context next_webdav_context = 0x10000000;

webdav_requester::webdav_requester(const char* class_name, const char* client_name,
                                   webdav_traces traces)
    : traces(traces), class_name(class_name), client_name_(client_name) {
    if (the_httpclient_provider)
        client_ = the_httpclient_provider->create_httpclient(*this, client_name_);
}

void webdav_requester::request(httpclient_event_request request, connection use) {
    if (!client_ && the_httpclient_provider) // the provider was started later
        client_ = the_httpclient_provider->create_httpclient(*this, client_name_);
    if (!client_)
        return response_ended(outcome::failed);
    if (use == connection::own || running_ || !context_) // each context has its own connection
        context_ = next_webdav_context++;
    if (request.method == httpclient_method::propfind)
        reader_.emplace(static_cast<webdav_xml_callback&>(*this), traces.xml);
    else
        reader_.reset();
    running_ = true;
    has_status_ = false;
    method_ = request.method;
    client_->request(context_, std::move(request));
}

unsigned webdav_requester::method() const {
    static constexpr uint8_t numbers[] = {0, 1, 3, 2, 5, 7, 8, 9, 10, 4};
    return numbers[static_cast<int>(method_)];
}

void webdav_requester::propfind(std::string_view url, int depth) {
    request(
        {.method = httpclient_method::propfind,
         .url = url,
         .header = lib_string("Depth: %i\r\nContent-Type: text/xml; charset=\"utf-8\"\r\n", depth),
         .body = packet(propfind_body),
         .content_length = propfind_body.size()});
}

void webdav_requester::send_data(packet data) {
    if (running_)
        client_->send_data(context_, std::move(data));
}

void webdav_requester::abandon() {
    running_ = false;
    context_ = 0;
}

void webdav_requester::disconnect() {
    const url_context context = context_;
    abandon();
    client_->disc(context);
}

void webdav_requester::status(url_context context, bool, int status, int content_length) {
    if (traces.own)
        traces.own("%s::status(0x%X) status=%i%s ...", class_name, context, status, step());
    if (!is_current(context))
        return debug::printf("%s::status(0x%X) ERROR: Wrong transaction context!", class_name,
                             context);
    if (status < 200)
        return;
    abandon();
    // A second status means that the HTTP client has given up within the body.
    if (std::exchange(has_status_, true))
        return response_ended(outcome::failed);
    remaining_ = content_length;
    if (accept_status(status)) {
        running_ = true;
        context_ = context;
    }
}

void webdav_requester::recv_data(url_context context, packet data) {
    if (traces.own)
        traces.own("%s::recv_data(0x%X) data=0x%X len=%u%s ...", class_name, context, bool(data),
                   data.length(), step());
    if (!is_current(context)) {
        if (data) // keep reading, to notice when the server closes the connection
            client_->recv_next(context);
        return;
    }
    if (!data) {
        running_ = false;
        return response_ended(has_status_ && remaining_ <= 0 ? outcome::complete : outcome::failed);
    }
    remaining_ -= data.length();
    if (!reader_) {
        on_body(std::move(data));
    } else if (!reader_->read(std::move(data))) {
        disconnect();
        return response_ended(outcome::failed);
    }
    if (is_current(context))
        client_->recv_next(context);
}

void webdav_requester::sent(url_context context) {
    if (!is_current(context))
        return debug::printf("%s::sent(0x%X) ERROR: Wrong transaction context!", class_name,
                             context);
    body_sent();
}

file_result webdav_requester::result_of(int status, results known) {
    for (const auto& [each, result] : known)
        if (each == status)
            return result;
    return file_result::error;
}

std::string webdav_requester::trimmed(std::string_view path) {
    return std::string(path.substr(0, path.find_last_not_of(" \t\n\v\f\r") + 1));
}

std::string webdav_requester::as_folder(std::string_view path) {
    const std::string folder = trimmed(path);
    return folder.empty() || folder.ends_with('/') ? folder : folder + '/';
}

} // namespace tarv_os
