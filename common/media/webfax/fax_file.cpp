#include "common/media/webfax/fax_file.h"

#include "common/lib/enum_words.h"
#include "common/media/webfax/fax_url.h"

namespace tarv_os {

constexpr int file_block = 4096;
constexpr int enough_read = 5120;

static const char* text_of(file_result result) {
    static constexpr enum_words<file_result> texts{"successful",
                                                   "file in use or system busy",
                                                   "file not found",
                                                   "file system not mounted",
                                                   "operation not allowed",
                                                   "authentication required",
                                                   "file system out of space",
                                                   "file already exists",
                                                   "invalid arguments",
                                                   "target is a directory",
                                                   "operation not supported",
                                                   "unspecified error"};
    return texts.word_of(result, "unknown error");
}

static const char* text_of(file_close_reason reason) {
    static constexpr enum_words<file_close_reason> texts{"normal close", "device removed",
                                                         "file system unmounted"};
    return texts.word_of(reason, "unknown reason");
}

void fax_file::open(const std::string& name, fax_direction direction) {
    direction_ = direction;
    close_wanted_ = has_read_ = at_end_ = false;
    file_ = provider_.create_file(channel_, 0, "WEBFAX-FILE", channel_.trace);
    if (!file_)
        return failed_(fax_error_url("file-open", text_of(file_result::error)));
    const uint32_t flags = direction == fax_direction::incoming
                               ? file_flag::write | file_flag::create | file_flag::truncate
                               : file_flag::read;
    ask(file_event_open{name, flags});
}

fax_document::piece fax_file::read() {
    fax_document::piece taken{std::exchange(read_, {}), at_end_ || !file_};
    read_wanted_ = true;
    continue_work();
    return taken;
}

void fax_file::write(byte_view data) {
    unwritten_.put_tail(data);
    continue_work();
}

void fax_file::flush() {
    flush_wanted_ = !unwritten_.empty(); // data written later can wait
    continue_work();
}

void fax_file::close() {
    close_wanted_ = true;
    continue_work();
}

void fax_file::continue_work() {
    if (!file_ || state_ != state::idle)
        return;
    const bool all = std::exchange(flush_wanted_, false) || close_wanted_;
    read_wanted_ &= !at_end_ && read_.length() < enough_read;
    if (unwritten_.length() >= (all ? 1 : file_block))
        ask(file_event_write{std::exchange(unwritten_, {})});
    else if (close_wanted_)
        ask(file_event_close{});
    else if (read_wanted_)
        ask(file_event_read{file_block});
}

void fax_file::ask(event request) {
    state_ = request.is<file_event_close>() ? state::closing : state::busy;
    channel_.send(*file_, std::move(request));
}

void fax_file::fail(std::string url) {
    ask(file_event_close{});
    failed_(std::move(url));
}

// ---- Answers

bool fax_file::file_event(const serial* sender, event& e) {
    if (!file_ || sender != file_)
        return false;
    if (!dispatch<&fax_file::on_close>(*this, e) && state_ == state::busy)
        dispatch<&fax_file::on_open_result, &fax_file::on_read_result, &fax_file::on_write_result>(
            *this, e);
    return true;
}

// The first write is empty. If the file is on a web server, this write sends the HTTP request
// immediately.
void fax_file::on_open_result(file_event_open_result& e) {
    if (e.result != file_result::success)
        return fail(fax_error_url("file-open", text_of(e.result)));
    if (direction_ == fax_direction::incoming)
        ask(file_event_write{packet::empty_packet()});
    else
        ask(file_event_read{file_block});
}

void fax_file::on_read_result(file_event_read_result& e) {
    has_read_ |= !e.data.empty();
    at_end_ = e.eof;
    if (at_end_ && !has_read_)
        return fail(fax_aborted_url("file-read", "empty file or read error"));
    read_.join(std::move(e.data));
    state_ = state::idle;
    continue_work();
}

void fax_file::on_write_result(file_event_write_result& e) {
    if (e.result != file_result::success)
        return fail(fax_error_url("file-write", text_of(e.result)));
    state_ = state::idle;
    continue_work();
}

void fax_file::on_close(file_event_close& e) {
    channel_.send(provider_, serial_event_close{std::exchange(file_, nullptr)});
    if (state_ != state::closing || (close_wanted_ && e.reason != file_close_reason::user))
        failed_(fax_error_url(direction_ == fax_direction::incoming ? "file-write" : "file-read",
                              text_of(e.reason)));
}

} // namespace tarv_os
