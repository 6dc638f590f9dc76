// The methods that the provider executes by path, without a handle.
#include "common/lib/url.h"
#include "common/protocol/http/webdav/dav_method.h"

namespace tarv_os {

namespace {

class dav_head final : public dav_method {
public:
    using dav_method::dav_method;

private:
    void start() override {
        trace("webdav_backend::do_head() resource_orig=%s ...", request.head.uri);
        backend.send_to_provider(file_event_stat{request.place.path});
    }

    bool file_event(event& e) override { return dispatch<&dav_head::on_stat>(*this, e); }

    void on_stat(file_event_stat_result& e) {
        if (e.result != file_result::success)
            return answer_failure(e.result, {not_found});
        answer.begin("200 OK", answer.content_fields(dav_content_type(request.place.path)), e.size);
    }
};

class dav_delete final : public dav_method {
public:
    using dav_method::dav_method;

private:
    void start() override {
        trace("webdav_backend::do_delete() resource_orig=%s if_hdr=%s ...", request.head.uri,
              request.head.if_tokens);
        if (may_change(request.path))
            backend.send_to_provider(file_event_stat{request.place.path});
        else
            answer_locked();
    }

    bool file_event(event& e) override {
        return dispatch<&dav_delete::on_stat, &dav_delete::on_delete, &dav_delete::on_rmdir>(*this,
                                                                                             e);
    }

    void on_stat(file_event_stat_result& e) {
        if (e.result != file_result::success)
            answer_failure(e.result, {not_found});
        else if (e.directory)
            backend.send_to_provider(file_event_rmdir{request.place.path});
        else
            backend.send_to_provider(file_event_delete{request.place.path});
    }

    void on_delete(file_event_delete_result& e) {
        if (e.result == file_result::busy && close_idle_users())
            backend.send_to_provider(file_event_delete{request.place.path});
        else
            finish(e.result);
    }

    // Closes the file for requests that keep it open but are idle. False if there are none.
    bool close_idle_users() const {
        bool closed = false;
        const auto& files = backend.share.files;
        for (auto [at, end] = files.equal_range(request.path.key()); at != end; ++at) {
            dav_file& other = *at->second;
            const uint32_t idle = other.idle_seconds();
            trace("webdav_backend::do_delete_result(busy) File '%s' is in use (%a,%u,%u)",
                  request.place.path, other.client(), other.position, idle);
            if (idle > 1) {
                other.close();
                closed = true;
            }
        }
        return closed;
    }

    void on_rmdir(file_event_rmdir_result& e) { finish(e.result); }

    void finish(file_result result) {
        if (result != file_result::success)
            return answer_failure(result);
        backend.share.locks.remove_all(request.path);
        answer.send("204 No Content");
    }
};

class dav_mkcol final : public dav_method {
public:
    using dav_method::dav_method;

private:
    void start() override {
        trace("webdav_backend::do_mkcol() resource_orig=%s ...", request.head.uri);
        backend.send_to_provider(file_event_mkdir{request.place.path});
    }

    bool file_event(event& e) override { return dispatch<&dav_mkcol::on_mkdir>(*this, e); }

    void on_mkdir(file_event_mkdir_result& e) {
        if (e.result == file_result::success)
            return answer.send_created(request.place.path);
        answer_failure(e.result, {{file_result::not_found, "409 Conflict"},
                                  {file_result::not_allowed, "405 Not Allowed"},
                                  {file_result::out_of_space, "507 Insufficient Storage"},
                                  {file_result::already_exist, "406 Not Acceptable"}});
    }
};

// A MOVE is a COPY after which the source is deleted, unless both ends are one file.
class dav_copy final : public dav_method {
public:
    using dav_method::dav_method;

private:
    void start() override {
        const http_head& head = request.head;
        trace("webdav_backend::do_%s() resource_orig=%s destination=%s overwrite=%u ...",
              moves_ ? "move" : "copy", head.uri, head.destination, head.overwrite);
        url named;
        named.parse(head.destination);
        const bool same_host =
            head.host.empty() || head.host.starts_with(named.compose(url::with_host));
        if (!same_host || to_.provider != request.place.provider)
            return answer.send("502 Bad Gateway");
        locked_ = !may_change(destination_) || (moves_ && !may_change(request.path));
    }

    void body_complete() override {
        const uint32_t flags = request.head.overwrite ? uint32_t{file_flag::overwrite} : 0;
        if (locked_)
            answer_locked();
        else if (moves_ && destination_.key() == request.path.key())
            backend.send_to_provider(file_event_rename{request.place.path, to_.path, flags});
        else
            backend.send_to_provider(file_event_copy{request.place.path, to_.path, flags});
    }

    bool file_event(event& e) override {
        using c = dav_copy;
        return dispatch<&c::on_copy, &c::on_rename, &c::on_delete, &c::on_rmdir>(*this, e);
    }

    void on_copy(file_event_copy_result& e) {
        if (moves_ && e.result == file_result::success)
            backend.send_to_provider(file_event_delete{request.place.path});
        else
            finish(e.result);
    }

    void on_rename(file_event_rename_result& e) {
        finish(e.result, {not_found,
                          {file_result::not_allowed, "405 Not Allowed"},
                          {file_result::out_of_space, "507 Insufficient Storage"},
                          {file_result::already_exist, "409 Conflict"}});
    }

    void on_delete(file_event_delete_result& e) {
        if (e.result == file_result::is_directory)
            backend.send_to_provider(file_event_rmdir{request.place.path});
        else
            finish(e.result);
    }

    void on_rmdir(file_event_rmdir_result& e) { finish(e.result); }

    void finish(file_result result, statuses known = {}) {
        if (result != file_result::success)
            return answer_failure(result, known);
        if (moves_ && destination_.key() != request.path.key())
            backend.share.locks.remove_all(request.path);
        answer.send_created(moves_ ? request.head.uri : request.place.path);
    }

    const bool moves_ = request.head.method == http_method::move;
    // The destination is valid: otherwise the request would have been refused already.
    const dav_path destination_ = *dav_path::of_destination(request.head.destination);
    const dav_place to_ = destination_.locate();
    bool locked_ = false;
};

} // namespace

std::unique_ptr<dav_method> make_dav_head(webdav_backend& backend) {
    return std::make_unique<dav_head>(backend);
}

std::unique_ptr<dav_method> make_dav_delete(webdav_backend& backend) {
    return std::make_unique<dav_delete>(backend);
}

std::unique_ptr<dav_method> make_dav_mkcol(webdav_backend& backend) {
    return std::make_unique<dav_mkcol>(backend);
}

std::unique_ptr<dav_method> make_dav_copy(webdav_backend& backend) {
    return std::make_unique<dav_copy>(backend);
}

} // namespace tarv_os
