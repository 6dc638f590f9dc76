#include "common/protocol/http/webdav/dav_file.h"

#include "common/lib/enum_words.h"
#include "common/os/kernel.h"

namespace tarv_os {

bool dav_handle::adopt(const dav_request& request, serial* made) {
    provider_ = request.place.provider;
    handle_ = made;
    return exists();
}

void dav_handle::return_to_provider() {
    if (exists())
        user_.send(provider_.get(), serial_event_close{std::exchange(handle_, {}).get()});
}

// ---- Directories

bool dav_directory::open(const dav_request& request, uint32_t order, trace_switch trace) {
    const dav_place& place = request.place;
    if (!place.provider ||
        !adopt(request, place.provider->create_directory(user_, 0, "WDS-DIR", trace)))
        return false;
    send(file_event_opendir{.name = place.path, .order = order});
    return true;
}

void dav_directory::close() {
    if (begin_closing())
        send(file_event_closedir{});
}

bool dav_directory::on_closed() {
    return_to_provider();
    return begin_closing();
}

// ---- Files

bool dav_file::open(const dav_request& request, uint32_t flags) {
    const dav_place& place = request.place;
    if (!adopt(request, place.provider->create_file(user_, 0, "WDS-FILE", trace_)))
        return false;
    client_ = request.client;
    is_read_ = flags == file_flag::read;
    listed_ = share_.files.emplace(request.path.key(), this);
    send(file_event_open{.name = place.path, .flags = flags});
    return true;
}

void dav_file::close() {
    if (!exists() || !begin_closing())
        return;
    send(file_event_close{});
    record_close_state("IDLE", "CLOSING");
}

void dav_file::record_close_state(const char* from, const char* to) {
    trace_("WEBDAV-CLOSE-STATE: %s->%s", from, to);
    last_change_ = kernel::get_timestamp();
}

// A handle closes unasked when its drive is removed.
bool dav_file::on_closed() {
    return_to_provider();
    record_close_state(is_closing() ? "CLOSING" : "IDLE", "CLOSED");
    return begin_closing() || transfer_ != transfer::idle;
}

void dav_file::return_to_provider() {
    if (listed_)
        share_.files.erase(*std::exchange(listed_, std::nullopt));
    dav_handle::return_to_provider();
}

void dav_file::enter(transfer state) {
    if (state == transfer_)
        return;
    const enum_words<transfer> names{"IDLE", "WAIT", is_read_ ? "READING" : "WRITING"};
    trace_("WEBDAV-%s-STATE: %s->%s", is_read_ ? "GET" : "PUT", names[transfer_], names[state]);
    transfer_ = state;
    last_change_ = kernel::get_timestamp();
}

uint32_t dav_file::idle_seconds() const {
    const bool is_starting = transfer_ == transfer::idle && !answer_.is_complete();
    if (is_starting || transfer_ == transfer::busy || is_closing())
        return 0;
    return (kernel::get_timestamp() - last_change_) / timestamps_per_second;
}

} // namespace tarv_os
