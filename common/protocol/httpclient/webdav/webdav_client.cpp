// A file provider whose paths are the URLs of WebDAV servers (RFC 4918):
//
//     webdav NAME 0 - - [/trace] [/xml-trace]
#include "common/lib/str.h"
#include "common/os/module.h"
#include "common/os/services.h"
#include "common/os/timer.h"
#include "common/protocol/httpclient/http_target.h"
#include "common/protocol/httpclient/webdav/webdav_handle.h"

#include <deque>

namespace tarv_os {

// Sent by the client to itself, so that a finished operation is left before the next one starts.
struct webdav_event_next {
    static constexpr event_type type{0x2100};
};

// Executes operations on paths one at a time. Open files and directories work in parallel.
class webdav_client final : public module_entity, public file_provider, webdav_requester {
public:
    MEM_CLASS(webdav_client, "webdav_client")

    explicit webdav_client(arguments args)
        : module_entity(args[0]), file_provider("FILEIO", mem_stamp_of_block(this), false, this),
          webdav_requester("webdav_client", "WEBDAV_CLIENT_HTTP", {}) {
        configure(args);
    }

    bool configure(arguments args) {
        traces.own = str::args_value(args, "/trace");
        traces.xml = str::args_value(args, "/xml-trace");
        return true;
    }

    serial* get_serial() override { return this; }

    serial* create_file(serial& user, context_t context, const char* name, bool traced) override {
        traces.own("webdav_client::create_file() ...");
        return keep(make_webdav_file(handles_, name, traces_with(traced)), user, context);
    }
    serial* create_directory(serial& user, context_t context, const char* name,
                             bool traced) override {
        traces.own("webdav_client::create_directory() ...");
        return keep(make_webdav_directory(handles_, name, traces_with(traced)), user, context);
    }

private:
    static constexpr uint32_t blocking_ticks = 100;
    struct operation {
        serial_ref requester;
        event asked;
    };

    webdav_traces traces_with(bool traced) const {
        return {trace_switch(traces.own || traced), traces.xml};
    }

    serial* keep(std::unique_ptr<webdav_handle> made, serial& user, context_t context) {
        made->bind(user, context);
        return &handles_.put_tail(std::move(made));
    }

    void serial_event(serial* sender, event& e) override {
        if (e.is<file_event_stat, file_event_delete, file_event_rename, file_event_copy,
                 file_event_mkdir, file_event_rmdir>()) {
            run_or_postpone({sender, std::move(e)});
        } else if (e.is<webdav_event_next>()) {
            start_postponed();
        } else if (const auto* close = e.as<serial_event_close>()) {
            if (auto* handle = alive_as<webdav_handle>(close->closing))
                handle->try_delete();
        } else if (e.is<module_event_cmd>()) {
            traces.own("webdav_client::module_cmd() ...");
            send(serial_ref(sender), module_event_cmd_result{.data = packet("ok\r\n")});
        } else if (serial_is_alive(sender)) {
            answer(*sender, e);
        }
    }

    void serial_timeout(context_t) override {
        debug::printf("webdav_client::serial_timeout() Blocking operation 0x%X(0x%X)",
                      current_.asked.number(), method());
    }

    void run_or_postpone(operation next) {
        if (!current_.asked && postponed_.empty())
            return start(std::move(next));
        traces.own("webdav_client::serial_event() Busy with operation 0x%X(0x%X)",
                   current_.asked.number(), method());
        traces.own("webdav_client::serial_event() Postpone operation 0x%X", next.asked.number());
        postponed_.push_back(std::move(next));
        if (!blocking_timer_.running())
            blocking_timer_.start(blocking_ticks);
    }

    void start(operation next) {
        current_ = std::move(next);
        found_.reset();
        using enum httpclient_method;
        const event& e = current_.asked;
        if (const auto* stat = e.as<file_event_stat>())
            ask("stat", propfind, trimmed(stat->name));
        else if (const auto* remove = e.as<file_event_delete>())
            ask("remove", del, trimmed(remove->name));
        else if (const auto* make = e.as<file_event_mkdir>())
            ask("mkdir", mkcol, as_folder(make->name));
        else if (const auto* rmdir = e.as<file_event_rmdir>())
            ask("rmdir", del, as_folder(rmdir->name));
        else if (const auto* rename = e.as<file_event_rename>())
            transfer("rename", move, *rename);
        else
            transfer("dup", copy, *e.as<file_event_copy>());
    }

    void ask(const char* what, httpclient_method method, const std::string& url) {
        traces.own("webdav_client::%s(%s) ...", what, url);
        if (url.empty())
            finish(file_result::error);
        else if (method == httpclient_method::propfind)
            propfind(url, 0);
        else
            request({.method = method, .url = url});
    }

    template <class Transfer>
    void transfer(const char* what, httpclient_method method, const Transfer& e) {
        traces.own("webdav_client::%s(%s->%s) ...", what, e.from.view(), e.to.view());
        if (e.from.empty() || e.to.empty())
            return finish(file_result::error);
        request({.method = method,
                 .url = e.from,
                 .header = lib_string("Destination: %s\r\nOverwrite: %s\r\n", http_escape_url(e.to),
                                      e.flags & file_flag::overwrite ? "T" : "F"),
                 .header_escaped = true});
    }

    bool accept_status(int status) override {
        const bool body_follows = status == 207 && current_.asked.is<file_event_stat>();
        if (!body_follows)
            finish(status == 401 ? file_result::auth_required : result_for(status));
        return body_follows;
    }

    file_result result_for(int status) const {
        using enum file_result;
        const event& e = current_.asked;
        if (e.is<file_event_stat>())
            return result_of(status, {{404, not_found}});
        if (e.is<file_event_mkdir>())
            return result_of(
                status, {{200, success}, {201, success}, {405, not_allowed}, {501, not_allowed}});
        if (e.is<file_event_delete, file_event_rmdir>())
            return result_of(status, {{200, success},
                                      {204, success},
                                      {301, not_found},
                                      {404, not_found},
                                      {405, not_allowed}});
        return result_of(status, {{200, success},
                                  {201, success},
                                  {204, success},
                                  {404, not_found},
                                  {405, not_allowed},
                                  {412, already_exist}});
    }

    void put_entry(webdav_entry entry) override {
        traces.own("webdav_client::put_entry(%s) %s ...", entry.href,
                   entry.collection ? "directory" : "file");
        found_ = std::move(entry);
    }

    void response_ended(outcome how) override {
        finish(how == outcome::complete && found_ ? file_result::success : file_result::error);
    }

    event result_event(const event& asked, file_result result) const {
        if (asked.is<file_event_delete>())
            return file_event_delete_result{result};
        if (asked.is<file_event_rename>())
            return file_event_rename_result{result};
        if (asked.is<file_event_copy>())
            return file_event_copy_result{result};
        if (asked.is<file_event_mkdir>())
            return file_event_mkdir_result{result};
        if (asked.is<file_event_rmdir>())
            return file_event_rmdir_result{result};
        const webdav_entry entry = found_.value_or(webdav_entry{});
        return file_event_stat_result{result, entry.collection, entry.size, entry.created,
                                      entry.modified};
    }

    void finish(file_result result) {
        const operation done = std::exchange(current_, {});
        send(done.requester, result_event(done.asked, result));
        if (!postponed_.empty())
            send(*this, webdav_event_next{});
    }

    void start_postponed() {
        operation next = std::move(postponed_.front());
        postponed_.pop_front();
        blocking_timer_.stop();
        traces.own("webdav_client::idle() Process postponed operation 0x%X", next.asked.number());
        start(std::move(next));
    }

    operation current_; // the current operation; has no event while the client is idle
    std::optional<webdav_entry> found_;
    std::deque<operation> postponed_;
    p_timer blocking_timer_{*this};
    owning_list<webdav_handle> handles_;
};

static module_of<webdav_client> module_webdav("webdav");

} // namespace tarv_os
