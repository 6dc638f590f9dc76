#include "common/protocol/httpclient/file_get.h"

#include "common/lib/str.h"

namespace tarv_os {

constexpr uint32_t file_get_read_size = 1000;

file_get::file_get(httpclient_i& instance, url_context context, file_provider& drive,
                   httpclient_event_request request, std::string_view path)
    : url_get(instance, context, "FILE_GET", mem_stamp_of_block(this)), drive_(&drive),
      reads_(request.method == httpclient_method::get), unwritten_(std::move(request.body)) {
    std::string_view range = request.header;
    range.remove_prefix(std::min(range.find("Range"), range.size()));
    str::take_until(range, "=");
    offset_ = str::to_unsigned(range, 10);

    debug::printf("::file_get(this=%x path%s)", level(), path);
    file_ = drive.create_file(*this, 0, "HTTPCLIENT_FILE", false);
    const uint32_t flags =
        reads_ ? file_flag::read : file_flag::write | file_flag::create | file_flag::truncate;
    if (file_.get())
        send(file_, file_event_open{.name = path, .flags = flags});
    else
        send(*this, file_event_open_result{file_result::error});
}

void file_get::serial_event(serial*, event& e) {
    using f = file_get;
    dispatch<&f::on_open, &f::on_fstat, &f::on_seek, &f::on_read, &f::on_write, &f::on_close>(*this,
                                                                                              e);
}

// Writes waiting data. When idle, closes the file if that was requested.
void file_get::go_on(const char* why_it_closes) {
    if (state_ == state::ready && !reads_ && !unwritten_.empty()) {
        state_ = state::busy;
        send(file_, file_event_write{std::exchange(unwritten_, {})});
    } else if (close_pending_ && (state_ == state::ready || state_ == state::failed)) {
        debug::printf("%s.%i:%s", name(), level(), why_it_closes);
        state_ = state::closing;
        send(file_.get() ? *file_.get() : *this, file_event_close{});
    }
}

void file_get::fail() {
    failed_ = true;
    state_ = state::failed;
    go_on();
}

void file_get::on_open(file_event_open_result& e) {
    if (e.result == file_result::success)
        return send(file_, file_event_fstat{});
    debug::printf("HTTPCLIENT:FILE OPEN ERROR(%u)='%s'", e.result, file_result_name(e.result));
    fail();
    end_with(404);
}

void file_get::on_fstat(file_event_fstat_result& e) {
    size_ = e.size;
    if (offset_)
        send(file_, file_event_seek{offset_});
    else
        send(*this, file_event_seek_result{});
}

void file_get::on_seek(file_event_seek_result& e) {
    if (e.result != file_result::success) {
        fail();
        return end_with(500);
    }
    state_ = state::ready;
    recv_next();
    go_on();
    status(reads_ ? 200 : 100, static_cast<int>(size_));
}

void file_get::recv_next() {
    if (!reads_ || state_ != state::ready || close_pending_)
        return;
    state_ = state::busy;
    send(file_, file_event_read{file_get_read_size});
}

void file_get::on_read(file_event_read_result& e) {
    if (state_ != state::busy)
        return debug::printf("%s.%i:eof after eof:should never happen", name(), level());
    state_ = state::ready;
    close_pending_ |= e.eof;
    if (e.data) {
        e.data.set_sort_key(e.eof); // tells the user of the last piece
        recv_data(std::move(e.data));
    } else {
        recv_next(); // the user received nothing, and so won't ask for more
    }
    if (!e.eof)
        return go_on();
    go_on("close file (eof in read_result)");
    recv_data({});
}

void file_get::send_data(packet data) {
    if (reads_ || close_pending_)
        return;
    close_pending_ = !data;
    if (!failed_)
        unwritten_.join(std::move(data));
    go_on("send_data:close");
}

void file_get::on_write(file_event_write_result& e) {
    if (e.result != file_result::success) {
        debug::printf("HTTPCLIENT:FILE WRITE ERROR(%u)='%s'", e.result, file_result_name(e.result));
        fail();
        return status(401);
    }
    state_ = state::ready;
    go_on();
    if (state_ != state::busy)
        sent();
}

void file_get::close() {
    debug::printf("%s.%u:file_get close received,cleanup", name(), level());
    if (!unwritten_.empty())
        debug::printf("%s.%u:file_get close received delete tx_data %x", name(), level(),
                      unwritten_.length());
    failed_ |= !unwritten_.empty();
    unwritten_ = {};
    if (std::exchange(close_pending_, true))
        debug::printf("%s.%i:close: pending close", name(), level());
    else if (state_ == state::opening)
        debug::printf("%s.%i:close: pending fileopen %i %i", name(), level(), reads_, !reads_);
    else if (state_ == state::busy)
        debug::printf("%s.%i:close: pending read or write %i %i", name(), level(), reads_, !reads_);
    go_on("close: close file");
}

void file_get::on_close(file_event_close& e) {
    const bool has_file = file_.get();
    state_ = state::closing;
    if (!has_file) {
        debug::printf("-------------------------------");
        debug::printf("%s.%i:file_get: remove file_get", name(), level());
    } else {
        debug::printf("%s.%i:file_get file close from fileprovider", name(), level());
        debug::printf("%s.%i:file_get send serial close to file", name(), level());
        send(drive_.get(), serial_event_close{std::exchange(file_, {}).get()});
    }
    if (e.reason != file_close_reason::user) {
        debug::printf("HTTPCLIENT:FILE CLOSE REASON(%u)='%s'", e.reason,
                      file_close_reason_name(e.reason));
        status(500);
    } else if (!reads_ && !failed_) {
        status(201);
    }
    recv_data({});
    debug::printf("%s.%i:%s", name(), level(),
                  has_file ? "file_get remove and close file_get" : "file_get: close file_get");
    leave();
}

} // namespace tarv_os
