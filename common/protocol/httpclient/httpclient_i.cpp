#include "common/protocol/httpclient/httpclient_i.h"

#include "common/lib/str.h"
#include "common/os/module.h"
#include "common/protocol/httpclient/file_get.h"
#include "common/protocol/httpclient/http_get.h"
#include "common/protocol/httpclient/tftp_get.h"

namespace tarv_os {

constexpr size_t max_header_words = 8;

httpclient_services::httpclient_services(arguments names) {
    const auto name = [&](size_t i) { return i < names.size() ? names[i] : nullptr; };
    tcp = modman::find_interface<socket_provider>(name(0));
    tls = modman::find_interface<socket_provider>(name(1));
    dns = modman::find_serial(name(2));
}

// ---- Requests

url_get::url_get(httpclient_i& instance, url_context context, const char* name, uint16_t number)
    : serial(name, number), instance_(&instance), context_(context) {
    instance.requests_.put_head(*this);
    debug::printf("httpclient_i::insert %x", number);
}

httpclient* url_get::user_to_tell() const {
    return instance_ && !handed_over_ ? instance_->user_ : nullptr;
}

bool url_get::is_closing() const {
    return !instance_ || !instance_->user_;
}

void url_get::status(int status, int content_length, bool header_complete) {
    if (httpclient* user = user_to_tell())
        user->status(context_, header_complete, status, content_length);
}

void url_get::header_line(std::string line) {
    if (httpclient* user = user_to_tell())
        user->header_line(lib_tokenize(line.data(), max_header_words, word_rule::quotes).words);
}

void url_get::recv_data(packet data) {
    if (end_delivered_)
        return;
    end_delivered_ = !data;
    if (httpclient* user = user_to_tell())
        user->recv_data(context_, std::move(data));
}

void url_get::sent() {
    if (httpclient* user = user_to_tell())
        user->sent(context_);
}

void url_get::end_with(int code) {
    status(code);
    recv_data({});
}

void url_get::leave() {
    if (!instance_)
        return;
    std::exchange(instance_, nullptr)->remove(*this);
    send(close_receiver(), serial_event_close{this});
}

// ---- The instance

httpclient_i::httpclient_i(httpclient_provider& provider, const httpclient_services& services,
                           httpclient& user, const char* name)
    : provider_(&provider), services_(services), name_(name), user_(&user) {}

httpclient_ptr httpclient_i::create(httpclient_provider& provider,
                                    const httpclient_services& services, httpclient& user,
                                    const char* name) {
    return httpclient_ptr(new httpclient_i(provider, services, user, name));
}

void httpclient_i::log(std::string_view what) const {
    debug::printf("HTTPCLIENT %s.%u: %s", name_, mem_stamp(this), what);
}

// Returns the URL without its query, which may hold a password.
static std::string_view url_for_trace(std::string_view url) {
    return url.substr(0, url.find('?'));
}

void httpclient_i::request(url_context context, httpclient_event_request request, int redirects) {
    log(lib_string("%s %.500s '%.200s' '%.200s'", httpclient_method_name(request.method),
                   url_for_trace(request.url), request.file_name.view(),
                   http_header_for_trace(request.header)));
    http_target target(request.url, request.file_name);
    const bool is_tftp = target.scheme == http_target::protocol::tftp;
    if (target.scheme == http_target::protocol::https && !services_.tls)
        return debug::printf("HTTPCLIENT https without tls provider");
    if (!redirects && request_local_file(context, request, target))
        return;
    if (is_tftp)
        new tftp_get(*this, context, services_.tcp, std::move(request), target, redirects);
    else
        request_http(context, std::move(request), std::move(target), redirects);
}

// Reads or writes a file of this device if the URL has one of our addresses, and its path begins
// with "/drive/" and the name of a drive. Returns false for any other URL.
bool httpclient_i::request_local_file(url_context context, httpclient_event_request& request,
                                      const http_target& target) {
    constexpr size_t shortest_name = 2, longest_name = 19;
    const bool transfers_file =
        request.method == httpclient_method::get || request.method == httpclient_method::put;
    const std::string_view below = str::after_prefix(target.file(), "/drive/").value_or("");
    const size_t name_length = below.find('/');
    if (!transfers_file || name_length < shortest_name || name_length > longest_name ||
        !services_.tcp || !provider_)
        return false;
    const auto answer =
        provider_->ask(*services_.tcp, socket_event_addr_check_local_host{target.server.addr});
    if (!answer.result || !target.server.name.empty())
        return false;
    auto* drive =
        modman::find_interface<file_provider>(str::to_upper(below.substr(0, name_length)).c_str());
    if (drive)
        new file_get(*this, context, *drive, std::move(request), below.substr(name_length));
    return drive;
}

void httpclient_i::request_http(url_context context, httpclient_event_request request,
                                http_target target, int redirects) {
    const http_host& server = target.server;
    httpclient_event_get_config config{.https = target.scheme == http_target::protocol::https,
                                       .url = request.url,
                                       .domain = text::unless_empty(server.name),
                                       .addr = server.addr};
    if (provider_)
        config = provider_->ask(*provider_, std::move(config));
    if (!request.username || !request.password) {
        request.username = config.user;
        request.password = config.password;
    }
    const std::string_view shown = url_for_trace(config.url);
    if (request.username)
        log(lib_string("password found for: %s", shown));

    http_get::route route{.provider = config.https ? services_.tls : services_.tcp,
                          .dns = services_.dns,
                          .server = server,
                          .https = config.https,
                          .unchecked = config.tls_unchecked};
    if (config.use_proxy) {
        route.proxy = {config.proxy_name.c_str(), config.proxy_addr, config.proxy_port};
        log(lib_string("use proxy (%s) for: %s", route.proxy->with_port(), shown));
    }

    http_get* connection = nullptr;
    for (url_get& each : requests_)
        if (auto* open = each.has_context(context) ? dynamic_cast<http_get*>(&each) : nullptr;
            open && !connection && open->matches(route))
            connection = open;
    log(lib_string("%s instance", connection ? "reuse" : "create"));
    if (!connection) {
        connection = new http_get(*this, context, route);
        close_surplus();
    }
    connection->request(
        {std::move(request), std::move(target), redirects, route.proxy && !route.https});
}

// A connection through a proxy is never used again, and stays open until the proxy closes it. A
// file that is read in many parts would occupy the whole proxy.
void httpclient_i::close_surplus() {
    constexpr size_t most_idle = 8;
    size_t idle = 0;
    for (url_get& each : requests_)
        if (each.is_idle_at_proxy() && ++idle > most_idle)
            each.close();
}

url_get* httpclient_i::find(url_context context) const {
    url_get* found = nullptr;
    for (url_get& each : requests_)
        if (each.has_context(context) && (!found || (found->has_ended() && !each.has_ended())))
            found = &each;
    return found;
}

// Finds the request for an operation of its owner. Returns null if it has ended in the meantime.
url_get* httpclient_i::find_for(url_context context, const char* operation) const {
    url_get* found = find(context);
    if (!found)
        log(lib_string("%s - invalid url_context %x", operation, context));
    return found;
}

void httpclient_i::send_data(url_context context, packet data) {
    if (url_get* request = find_for(context, "send_data"))
        request->send_data(std::move(data));
}

void httpclient_i::recv_next(url_context context) {
    if (url_get* request = find_for(context, "recv_next"))
        request->recv_next();
}

uint32_t httpclient_i::get_error(url_context context) {
    const url_get* request = find(context);
    return request ? request->get_error() : 0;
}

void httpclient_i::disc(url_context context) {
    debug::printf("httpclient::disc()");
    if (url_get* request = find(context)) {
        debug::printf("httpclient::disc close %x", request->level());
        request->close();
    }
    debug::printf("httpclient::disc() done");
}

void httpclient_i::close() {
    debug::printf("httpclient::close");
    user_ = nullptr;
    in_close_ = true;
    for (url_get& request : requests_) {
        debug::printf("httpclient::close session %x", request.level());
        request.close();
    }
    in_close_ = false;
    debug::printf("httpclient::close - %x %s", mem_stamp(this),
                  requests_.empty() ? "complete" : "pending");
    if (requests_.empty())
        delete this;
}

void httpclient_i::remove(url_get& request) {
    requests_.remove(request);
    if (user_ || in_close_ || !requests_.empty())
        return;
    debug::printf("httpclient_i::remove delete this=%x", mem_stamp(this));
    delete this;
}

} // namespace tarv_os
