#include "common/protocol/httpclient/webdav/webdav_handle.h"

namespace tarv_os {

// Each read is a GET of a range; all writes together are one PUT. FILE_READ_RESULT and FILE_CLOSE
// carry no result code, so a failure there is reported like a removed drive: the file closes with
// DISK REMOVED.
class webdav_file final : public webdav_handle {
public:
    MEM_CLASS(webdav_file, "webdav_file")

    webdav_file(owning_list<webdav_handle>& owner, const char* name, webdav_traces traces)
        : webdav_handle(owner, name, "webdav_file", "WEBDAV_FILE_HTTP", traces) {}

private:
    enum class operation : uint8_t { none, probe, check_folder, read, write, close };
    static constexpr uint32_t max_read = 102400;

    bool is_busy() const override { return operation_ != operation::none; }

    void serial_event(serial*, event& e) override {
        using f = webdav_file;
        dispatch<&f::on_open, &f::on_read, &f::on_write, &f::on_close>(*this, e);
        if (e.is<file_event_fstat>())
            send_bound(file_event_fstat_result{file_result::not_supported});
        if (e.is<file_event_seek>())
            send_bound(file_event_seek_result{file_result::not_supported});
    }

    void on_open(file_event_open& e) {
        const std::string url = trimmed(e.name);
        traces.own("webdav_file::open(%s) ...", url);
        const bool writes = e.flags & file_flag::write;
        if (is_busy() || !url_.empty())
            return send_bound(file_event_open_result{file_result::busy});
        if (url.empty() || url.ends_with('/'))
            return send_bound(file_event_open_result{file_result::invalid_argument});
        if (writes && !(e.flags & file_flag::truncate))
            return send_bound(file_event_open_result{file_result::not_supported});
        url_ = url;
        writable_ = writes;
        announced_ = e.size;
        write_failed_ = lost_ = false;
        if (!writes || e.flags & file_flag::read) {
            operation_ = operation::probe;
            get(1, connection::own);
        } else {
            operation_ = operation::check_folder;
            in_folder_ = false;
            propfind(url.substr(0, url.rfind('/') + 1), 0);
        }
    }

    void on_read(file_event_read& e) {
        traces.own("webdav_file::read() ...");
        if (url_.empty() || putting_)
            return send_bound(file_event_read_result{.eof = true});
        operation_ = operation::read;
        wanted_ = e.length && e.length <= max_read ? e.length : max_read;
        received_ = {};
        get(wanted_, connection::same);
    }

    void get(uint32_t length, connection use) {
        request({.url = url_,
                 .header = lib_string("Range: bytes=%u-%u\r\nConnection: Keep-Alive\r\n", position_,
                                      position_ + length - 1)},
                use);
    }

    void on_write(file_event_write& e) {
        traces.own("webdav_file::write(%u) ...", e.data.length());
        if (url_.empty() || !e.data)
            return send_bound(file_event_write_result{file_result::error});
        if (!writable_)
            return send_bound(file_event_write_result{file_result::not_allowed});
        if (e.data.empty())
            return send_bound(file_event_write_result{file_result::success});
        if (write_failed_) {
            lost_ = false;
            return send_bound(file_event_write_result{file_result::error});
        }
        operation_ = operation::write;
        position_ += e.data.length();
        if (!std::exchange(putting_, true))
            request({.method = httpclient_method::put,
                     .url = url_,
                     .content_length = static_cast<int32_t>(announced_)});
        send_data(std::move(e.data));
    }

    void on_close(file_event_close& e) {
        traces.own("webdav_file::close() chunked_writing=%u http_context=0x%X ...", putting_,
                   context());
        close_reason_ = e.reason;
        operation_ = operation::close;
        if (putting_)
            return send_data({});
        abandon();
        finish(file_result::success);
    }

    bool accept_status(int status) override {
        using enum file_result;
        switch (operation_) {
        case operation::probe: // an empty file has no first byte
            return wait_if(status == 200 || status == 206 || status == 416, error);
        case operation::check_folder: // 405: the server doesn't support PROPFIND
            return wait_if(
                status == 207,
                result_of(status, {{405, success}, {404, not_found}, {401, auth_required}}));
        case operation::read:
            if (status != 200 && status != 206 && status != 416) { // 416: past the end
                break_off();
                return false;
            }
            unwanted_ = status == 200 ? position_ : 0; // servers may not support ranges
            whole_file_ = status == 200;
            return wait_if(status != 416, error);
        case operation::none:
        case operation::write:
        case operation::close:
            break;
        }
        end_put(
            result_of(status, {{200, success}, {201, success}, {204, success}, {404, not_found}}));
        return false;
    }

    bool wait_if(bool body_follows, file_result otherwise) {
        if (!body_follows)
            finish(otherwise);
        return body_follows;
    }

    void put_entry(webdav_entry entry) override { in_folder_ = entry.collection; }

    void on_body(packet piece) override {
        if (operation_ != operation::read)
            return;
        const int skipped = static_cast<int>(std::min<uint32_t>(unwanted_, piece.length()));
        unwanted_ -= skipped;
        piece.drop_head(skipped);
        received_.join(piece.take_head(static_cast<int>(wanted_) - received_.length()));
        if (whole_file_ && !piece.empty()) {
            disconnect();
            finish(file_result::success);
        }
    }

    void response_ended(outcome how) override {
        const bool whole = how == outcome::complete;
        if (putting_)
            return end_put(file_result::error);
        if (!whole && operation_ == operation::read)
            return break_off();
        const bool fits = operation_ != operation::check_folder || in_folder_;
        finish(whole && fits ? file_result::success : file_result::error);
    }

    std::string step() const override {
        static constexpr uint32_t events[] = {
            0,
            file_event_open::type.number,
            file_event_open::type.number,
            file_event_read::type.number,
            file_event_write::type.number,
            file_event_close::type.number,
        };
        return lib_string(" operation=%x method=%x", events[static_cast<int>(operation_)],
                          operation_ == operation::none ? 0 : method());
    }

    void body_sent() override {
        traces.own("webdav_file::sent(0x%X) position=%u ...", context(), position_);
        if (operation_ == operation::write)
            finish(file_result::success);
    }

    void break_off() { // a short read would look like the end of the file
        lost_ = true;
        operation_ = operation::close;
        finish(file_result::error);
    }

    void end_put(file_result result) {
        lost_ = result != file_result::success && operation_ != operation::write;
        putting_ = false;
        write_failed_ = true; // another write would overwrite the file from its start
        finish(result);
    }

    void finish(file_result result) {
        switch (std::exchange(operation_, operation::none)) {
        case operation::probe:
        case operation::check_folder:
            if (result != file_result::success)
                url_.clear();
            return reply(file_event_open_result{result});
        case operation::read: {
            const uint32_t length = received_.length();
            position_ += length;
            return reply(file_event_read_result{length ? std::exchange(received_, {}) : packet(),
                                                length < wanted_});
        }
        case operation::write:
            return reply(file_event_write_result{result});
        case operation::close:
            url_.clear();
            received_ = {};
            position_ = 0;
            return reply(file_event_close{
                std::exchange(lost_, false) ? file_close_reason::disk_removed : close_reason_});
        case operation::none:
            return;
        }
    }

    operation operation_ = operation::none;
    std::string url_; // URL of the file; empty while it is closed
    uint32_t position_ = 0;
    file_close_reason close_reason_{};
    bool lost_ = false; // true if data was lost, and no result has reported it yet

    uint32_t wanted_ = 0;
    packet received_;
    bool whole_file_ = false; // the server sends the whole file instead of the range
    uint32_t unwanted_ = 0;   // number of bytes to skip before the range

    bool writable_ = false;
    bool in_folder_ = false;
    uint32_t announced_ = 0; // size of the file to be written; 0 if unknown
    bool putting_ = false;
    bool write_failed_ = false;
};

std::unique_ptr<webdav_handle> make_webdav_file(owning_list<webdav_handle>& owner, const char* name,
                                                webdav_traces traces) {
    return std::make_unique<webdav_file>(owner, name, traces);
}

} // namespace tarv_os
