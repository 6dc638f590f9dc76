// What a backend does for one request, from its start to its answer.
#pragma once

#include "common/protocol/http/webdav/webdav_backend.h"

namespace tarv_os {

class dav_method {
public:
    explicit dav_method(webdav_backend& backend) : backend(backend) {}
    dav_method(const dav_method&) = delete;
    virtual ~dav_method() = default;

    virtual void start() {}
    virtual void take_body(packet piece); // by itself: keeps as much as `body_limit` says
    virtual void piece_sent() {}
    virtual bool file_event(event&) { return false; } // false for one that it doesn't expect

protected:
    virtual void body_complete() {}
    bool may_change(const dav_path& path) const { // no lock of another is in the way
        return backend.share.locks.allow_change(path, backend.head.if_tokens);
    }
    void answer_locked() { backend.answer("423 Locked"); }

    // The status that stands for a result; any other is a 500.
    using statuses = std::initializer_list<std::pair<file_result, const char*>>;
    void answer_failure(file_result result, statuses known = {});
    static constexpr std::pair not_found{file_result::not_found, "404 Not Found"};

    webdav_backend& backend;
    int body_limit = 0;
    packet body;
};

std::unique_ptr<dav_method> make_dav_get(webdav_backend& backend);
std::unique_ptr<dav_method> make_dav_put(webdav_backend& backend);
std::unique_ptr<dav_method> make_dav_head(webdav_backend& backend);
std::unique_ptr<dav_method> make_dav_delete(webdav_backend& backend);
std::unique_ptr<dav_method> make_dav_mkcol(webdav_backend& backend);
std::unique_ptr<dav_method> make_dav_copy(webdav_backend& backend);     // and MOVE
std::unique_ptr<dav_method> make_dav_propfind(webdav_backend& backend); // and PROPPATCH
std::unique_ptr<dav_method> make_dav_lock(webdav_backend& backend);
std::unique_ptr<dav_method> make_dav_unlock(webdav_backend& backend);
std::unique_ptr<dav_method> make_dav_method(webdav_backend& backend); // none for a POST

} // namespace tarv_os
