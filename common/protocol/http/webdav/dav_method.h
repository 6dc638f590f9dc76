// Base class of the WebDAV methods. An object handles one request, from its start to its answer.
#pragma once

#include "common/protocol/http/webdav/webdav_backend.h"

namespace tarv_os {

class dav_method {
public:
    explicit dav_method(webdav_backend& backend)
        : trace(backend.tracing), backend(backend), request(backend.request()),
          answer(backend.answer), file(backend.file), directory(backend.directory) {}
    dav_method(const dav_method&) = delete;
    virtual ~dav_method() = default;

    virtual void start() {}
    void on_body(packet piece, bool is_last) {
        has_whole_body |= is_last;
        handle_body(std::move(piece));
    }
    int unstored() const { return body.length(); }
    virtual void piece_sent() {}
    virtual bool file_event(event&) { return false; } // false if the event is unexpected

protected:
    virtual void handle_body(packet piece); // by default, keeps up to `body_limit` bytes
    virtual void body_complete() {}
    void open_file(uint32_t flags);
    void open_directory();

    bool may_change(const dav_path& path) const { // false if another client has locked the resource
        return backend.share.locks.may_change(path, request.head.if_tokens);
    }
    void answer_locked() { answer.send("423 Locked"); }

    // HTTP statuses for file results. Any other result becomes a 500.
    using statuses = std::initializer_list<std::pair<file_result, const char*>>;
    void answer_failure(file_result result, statuses known = {});
    static constexpr std::pair not_found{file_result::not_found, "404 Not Found"};

    const trace_switch& trace;
    webdav_backend& backend;
    const dav_request& request;
    dav_answer& answer;
    dav_file& file;
    dav_directory& directory;
    int body_limit = 0;
    packet body;
    bool has_whole_body = false;
};

std::unique_ptr<dav_method> make_dav_get(webdav_backend& backend);
std::unique_ptr<dav_method> make_dav_put(webdav_backend& backend);
std::unique_ptr<dav_method> make_dav_head(webdav_backend& backend);
std::unique_ptr<dav_method> make_dav_delete(webdav_backend& backend);
std::unique_ptr<dav_method> make_dav_mkcol(webdav_backend& backend);
std::unique_ptr<dav_method> make_dav_copy(webdav_backend& backend); // handles COPY and MOVE
// Handles PROPFIND and PROPPATCH.
std::unique_ptr<dav_method> make_dav_propfind(webdav_backend& backend);
std::unique_ptr<dav_method> make_dav_lock(webdav_backend& backend);
std::unique_ptr<dav_method> make_dav_unlock(webdav_backend& backend);
std::unique_ptr<dav_method> make_dav_method(webdav_backend& backend); // null if the method is POST

} // namespace tarv_os
