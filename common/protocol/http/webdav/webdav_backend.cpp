#include "common/protocol/http/webdav/webdav_backend.h"

#include "common/lib/date.h"
#include "common/lib/str.h"
#include "common/os/vars.h"
#include "common/protocol/http/webdav/dav_method.h"

namespace tarv_os {

constexpr uint32_t dav_linger_ticks = 100;
constexpr uint32_t dav_timestamps_per_second = 8000;

webdav_share::webdav_share() = default;
webdav_share::~webdav_share() = default;

std::shared_ptr<webdav_share> webdav_share::of_device() {
    static std::weak_ptr<webdav_share> existing;
    auto share = existing.lock();
    if (!share)
        existing = share = std::make_shared<webdav_share>();
    return share;
}

// ---- Its life

webdav_backend::webdav_backend(webdav_share& share, bool traced)
    : serial("WEBDAV-BACKEND", mem_stamp_of_block(this)), share(share), traced_(traced) {
    note("webdav_backend::webdav_backend(%s.%u) ...", name(), level());
    if (const auto order = the_vars ? the_vars->read("WEBDAV", "SORT-ORDER", -1) : std::nullopt)
        sort_order_ = str::to_unsigned(order->str());
}

// It has handles only when the last server ends.
webdav_backend::~webdav_backend() {
    release_file();
    if (directory_.get())
        send(place.provider.get(), serial_event_close{directory_.get()});
}

void webdav_backend::describe(const void* object, packet& into) {
    const auto& b = *static_cast<const webdav_backend*>(object);
    into.put_tail(lib_string("%x,%x,%x,%u,%u,%u", static_cast<const void*>(b.request_),
                             static_cast<const void*>(b.file_.get()),
                             static_cast<const void*>(b.directory_.get()), b.send_complete_,
                             b.outstanding_, b.private_pending_));
}

bool webdav_backend::can_go_on_with(const dav_path& wanted) const {
    return head.method == http_method::get && file_is_open() && transfer_ == transfer::idle &&
           path.resource == wanted.resource;
}

void webdav_backend::start(servlet_context& request, dav_path wanted) {
    if (method_) {
        note("webdav_backend::renew(%s.%u) ...", name(), level());
        timer_.stop();
    }
    request_ = &request;
    client_ = request.client;
    head = request.head;
    path = std::move(wanted);
    place = path.locate();
    body_complete = answer_begun_ = send_complete_ = false;
    if (place.provider)
        note("webdav_backend::set_resource(%s.%u) file_io=%s", name(), level(),
             place.provider->name());
    else
        note("webdav_backend::set_resource(%s.%u) buffer=%s", name(), level(), place.path);

    const bool shows_root = place.path == "/" && (head.method == http_method::get ||
                                                  head.method == http_method::propfind);
    if (!place.provider && !shows_root)
        return answer("404 Not Found");
    method_ = make_dav_method(*this);
    method_ ? method_->start() : answer_error();
}

void webdav_backend::session_deleted() {
    note("webdav_backend::session_deleted() ...");
    request_ = nullptr;
    send_complete_ = true;
    timer_.start(dav_linger_ticks);
}

void webdav_backend::tell_self(private_event_data e) {
    ++private_pending_;
    send(*this, std::move(e));
}

void webdav_backend::serial_event(serial* sender, event& e) {
    if (sender == place.provider && outstanding_)
        --outstanding_;
    using b = webdav_backend;
    if (!dispatch<&b::on_data, &b::on_file_closed, &b::on_directory_closed>(*this, e) &&
        !(method_ && method_->file_event(e)))
        answer_error();
    if (!send_complete_)
        return;
    if (has_file() || directory_.get() || outstanding_)
        timer_.start(dav_linger_ticks);
    else
        try_delete();
}

void webdav_backend::on_data(private_event_data& e) {
    --private_pending_;
    body_complete |= e.complete;
    if (method_ && (e.data || e.complete))
        method_->take_body(std::move(e.data));
    else if (method_)
        method_->piece_sent();
}

void webdav_backend::serial_timeout(context_t) {
    note("webdav_backend::serial_timeout(%s.%u) ...", name(), level());
    try_delete();
}

void webdav_backend::try_delete() {
    note("webdav_backend::try_delete(%s.%u) session=0x%X file=0x%X directory=0x%X "
         "pending_requests=%u send_complete=%u private_data_pending=%u ...",
         name(), level(), request_ != nullptr, has_file(), directory_.get() != nullptr,
         outstanding_, send_complete_, private_pending_);
    if (request_ || has_file() || directory_.get() || private_pending_ ||
        (outstanding_ && place.provider))
        return close_handle("try_delete");
    release_file();
    retire(share.backends.remove(*this));
}

void webdav_backend::ask_for_body() {
    if (request_)
        request_->recv_more();
    else
        close_handle("close_handle");
}

// ---- The provider

void webdav_backend::tell_provider(event e) {
    if (!place.provider)
        return answer_error();
    ++outstanding_;
    send(*place.provider, std::move(e));
}

void webdav_backend::open_file(uint32_t flags) {
    file_ = place.provider->create_file(*this, 0, "WDS-FILE", traced_);
    if (!has_file())
        return answer_error();
    listed_ = share.files.emplace(path.key(), this);
    tell_file(file_event_open{.name = place.path, .flags = flags});
}

void webdav_backend::open_directory() {
    if (place.provider)
        directory_ = place.provider->create_directory(*this, 0, "WDS-DIR", traced_);
    if (!directory_.get())
        return answer_error();
    tell_directory(file_event_opendir{.name = place.path, .order = sort_order_});
}

void webdav_backend::close_file() {
    if (!has_file() || std::exchange(file_closing_, true))
        return;
    tell_file(file_event_close{});
    note("WEBDAV-CLOSE-STATE: %s->%s", "IDLE", "CLOSING");
}

void webdav_backend::close_directory() {
    if (!std::exchange(directory_closing_, true))
        tell_directory(file_event_closedir{});
}

void webdav_backend::close_handle(const char* caller) {
    if (has_file() && transfer_ == transfer::busy)
        note("webdav_backend::%s() Wait for last %s to complete ...", caller,
             head.method == http_method::get ? "FILE_READ" : "FILE_WRITE");
    else if (has_file())
        close_file();
    else if (directory_.get())
        close_directory();
}

void webdav_backend::release_file() {
    if (listed_)
        share.files.erase(*std::exchange(listed_, std::nullopt));
    if (has_file())
        send(place.provider.get(), serial_event_close{std::exchange(file_, {}).get()});
}

// A handle closes of itself when its drive is taken away.
void webdav_backend::on_file_closed(file_event_close&) {
    note("WEBDAV-CLOSE-STATE: %s->%s", file_closing_ ? "CLOSING" : "IDLE", "CLOSED");
    release_file();
    if (!std::exchange(file_closing_, true) || transfer_ != transfer::idle)
        answer_error();
}

void webdav_backend::on_directory_closed(file_event_closedir&) {
    if (directory_.get())
        send(place.provider.get(), serial_event_close{std::exchange(directory_, {}).get()});
    if (!std::exchange(directory_closing_, true))
        answer_error();
}

void webdav_backend::enter(transfer state) {
    if (state == transfer_)
        return;
    const bool reads = head.method == http_method::get;
    const char* const names[] = {"IDLE", "WAIT", reads ? "READING" : "WRITING"};
    note("WEBDAV-%s-STATE: %s->%s", reads ? "GET" : "PUT", names[static_cast<int>(transfer_)],
         names[static_cast<int>(state)]);
    transfer_ = state;
    last_change_ = kernel::get_timestamp();
}

uint32_t webdav_backend::idle_seconds() const {
    const bool starting = transfer_ == transfer::idle && !send_complete_;
    if (starting || transfer_ == transfer::busy || file_closing_)
        return 0;
    return (kernel::get_timestamp() - last_change_) / dav_timestamps_per_second;
}

bool webdav_backend::close_idle_users() {
    bool closed = false;
    for (auto [at, end] = share.files.equal_range(path.key()); at != end; ++at) {
        webdav_backend& other = *at->second;
        const uint32_t idle = other.idle_seconds();
        note("webdav_backend::do_delete_result(busy) File '%s' is in use (%a,%u,%u)", place.path,
             other.client_, other.position, idle);
        if (idle > 1) {
            other.close_file();
            closed = true;
        }
    }
    return closed;
}

// ---- Answers

void webdav_backend::send_header(const std::string& header, packet body, piece which,
                                 bool chunked) {
    if (send_complete_)
        return;
    note("webdav_backend::send_resp(%u) bytes=%u complete=%u",
         str::to_unsigned(header.substr(header.find(' ')), 10), body.length(),
         which == piece::last);
    const bool too_late = std::exchange(answer_begun_, true);
    send_complete_ = too_late || which == piece::last;
    using later = servlet_context::later_content;
    if (too_late)
        request_->break_off();
    else
        request_->send(packet(header), std::move(body), which,
                       chunked ? later::chunked : later::plain);
}

void webdav_backend::send_piece(packet bytes, piece which) {
    if (send_complete_)
        return;
    note("webdav_backend::send_resp() bytes=%u complete=%u", bytes.length(), which == piece::last);
    send_complete_ = which == piece::last;
    request_->send_response(std::move(bytes), which);
}

void webdav_backend::answer(std::string_view status, std::string_view fields) {
    send_header(lib_string("HTTP/1.1 %s\r\n%sContent-Length: 0\r\n\r\n", status, fields), {},
                piece::last);
}

void webdav_backend::answer_error(file_result result) {
    answer(lib_string("500 %s", file_result_name(result)));
}

std::string webdav_backend::header_of(std::string_view status, std::string_view fields,
                                      std::optional<uint32_t> length,
                                      std::string_view last_field) const {
    const char* in_chunks = head.version_11 ? "Transfer-Encoding: chunked\r\n" : "";
    return lib_string("HTTP/1.1 %s\r\nDate: %s\r\nServer: %s / %s\r\n%s%s%s\r\n", status,
                      date_text(kernel::get_date()), kernel::get_product(), kernel::get_version(),
                      fields, length ? lib_string("Content-Length: %u\r\n", *length) : in_chunks,
                      last_field);
}

void webdav_backend::answer_created(std::string_view location) {
    const std::string url = str::escape_controls(lib_string("http://%s%s", head.host, location));
    send_header(header_of("201 Created", lib_string("Location: %s\r\n", url), 0, ""), {},
                piece::last);
}

void webdav_backend::begin_answer(std::string_view status, std::string_view fields,
                                  std::optional<uint32_t> length, std::string_view last_field) {
    send_header(header_of(status, fields, length, last_field), {},
                last_if(length == 0 || head.method == http_method::head), !length);
}

std::string webdav_backend::content_fields(const char* type) {
    return lib_string("Accept-Ranges: bytes\r\nContent-Type: %s\r\n", type);
}

void webdav_backend::answer_with(std::string_view status, std::string_view fields, packet body) {
    const std::string header = header_of(status, fields, body.length(), "");
    send_header(header, std::move(body), piece::last);
}

} // namespace tarv_os
