#include "common/protocol/http/webdav/webdav_backend.h"

#include "common/lib/str.h"
#include "common/os/vars.h"
#include "common/protocol/http/webdav/dav_method.h"

namespace tarv_os {

constexpr uint32_t dav_linger_ticks = 100;

webdav_share::webdav_share() = default;
webdav_share::~webdav_share() = default;

std::shared_ptr<webdav_share> webdav_share::of_device() {
    static std::weak_ptr<webdav_share> existing;
    auto share = existing.lock();
    if (!share)
        existing = share = std::make_shared<webdav_share>();
    return share;
}

// ---- Creation and deletion

webdav_backend::webdav_backend(webdav_share& share, bool traced)
    : serial("WEBDAV-BACKEND", mem_stamp_of_block(this)), share(share), tracing(traced) {
    tracing("webdav_backend::webdav_backend(%s.%u) ...", name(), level());
    if (const auto order = the_vars ? the_vars->read("WEBDAV", "SORT-ORDER") : std::nullopt)
        sort_order_ = str::to_unsigned(order->str());
}

// Returns handles that are still open, which only happens when the last web server ends.
webdav_backend::~webdav_backend() {
    file.return_to_provider();
    directory.return_to_provider();
}

void webdav_backend::describe(const void* object, packet& into) {
    const auto& b = *static_cast<const webdav_backend*>(object);
    into.put_tail(lib_string("%x,%x,%x,%u,%u,%u", static_cast<const void*>(b.answer.request()),
                             b.file.address(), b.directory.address(), b.answer.is_complete(),
                             b.outstanding_, b.private_pending_));
}

bool webdav_backend::can_continue_with(const dav_path& wanted) const {
    return request_.head.method == http_method::get && file.is_open() &&
           file.state() == dav_file::transfer::idle && request_.path.resource == wanted.resource;
}

void webdav_backend::start(servlet_context& request, dav_path wanted) {
    if (method_) {
        tracing("webdav_backend::renew(%s.%u) ...", name(), level());
        timer_.stop();
    }
    request_ = {request.client, request.head, std::move(wanted), {}};
    const dav_place& place = request_.place = request_.path.locate();
    answer.start(request);
    if (place.provider)
        tracing("webdav_backend::set_resource(%s.%u) file_io=%s", name(), level(),
                place.provider->name());
    else
        tracing("webdav_backend::set_resource(%s.%u) buffer=%s", name(), level(), place.path);

    const bool shows_root = place.path == "/" && (request.head.method == http_method::get ||
                                                  request.head.method == http_method::propfind);
    if (!place.provider && !shows_root)
        return answer.send("404 Not Found");
    method_ = make_dav_method(*this);
    method_ ? method_->start() : answer.send_error();
}

void webdav_backend::session_deleted() {
    tracing("webdav_backend::session_deleted() ...");
    answer.abandon();
    timer_.start(dav_linger_ticks);
}

void webdav_backend::send_to_self(private_event_data e) {
    ++private_pending_;
    send(*this, std::move(e));
}

int webdav_backend::unstored() const {
    return method_ ? method_->unstored() : 0;
}

void webdav_backend::serial_event(serial* sender, event& e) {
    if (sender == request_.place.provider && outstanding_)
        --outstanding_;
    using b = webdav_backend;
    if (!dispatch<&b::on_data, &b::on_file_closed, &b::on_directory_closed>(*this, e) &&
        !(method_ && method_->file_event(e)))
        answer.send_error();
    if (!answer.is_complete())
        return;
    if (file.exists() || directory.exists() || outstanding_)
        timer_.start(dav_linger_ticks);
    else
        try_delete();
}

void webdav_backend::on_data(private_event_data& e) {
    --private_pending_;
    if (method_ && (e.data || e.complete))
        method_->on_body(std::move(e.data), e.complete);
    else if (method_)
        method_->piece_sent();
}

void webdav_backend::serial_timeout(context_t) {
    tracing("webdav_backend::serial_timeout(%s.%u) ...", name(), level());
    try_delete();
}

void webdav_backend::try_delete() {
    tracing("webdav_backend::try_delete(%s.%u) session=0x%X file=0x%X directory=0x%X "
            "pending_requests=%u send_complete=%u private_data_pending=%u ...",
            name(), level(), answer.request() != nullptr, file.exists(), directory.exists(),
            outstanding_, answer.is_complete(), private_pending_);
    const bool awaits_provider = outstanding_ && request_.place.provider;
    if (answer.request() || file.exists() || directory.exists() || private_pending_ ||
        awaits_provider)
        return close_handle("try_delete");
    retire(share.backends.remove(*this));
}

void webdav_backend::ask_for_body() {
    if (servlet_context* asked = answer.request())
        asked->recv_more();
    else
        close_handle("close_handle");
}

void webdav_backend::send_to_provider(event e) {
    if (!request_.place.provider)
        return answer.send_error();
    ++outstanding_;
    send(*request_.place.provider, std::move(e));
}

void webdav_backend::close_handle(const char* caller) {
    if (file.exists() && file.state() == dav_file::transfer::busy)
        tracing("webdav_backend::%s() Wait for last %s to complete ...", caller,
                request_.head.method == http_method::get ? "FILE_READ" : "FILE_WRITE");
    else if (file.exists())
        file.close();
    else if (directory.exists())
        directory.close();
}

void webdav_backend::on_file_closed(file_event_close&) {
    if (file.on_closed())
        answer.send_error();
}

void webdav_backend::on_directory_closed(file_event_closedir&) {
    if (directory.on_closed())
        answer.send_error();
}

} // namespace tarv_os
