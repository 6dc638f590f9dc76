// The methods that the provider carries out by a path, without a handle.
#include "common/lib/url.h"
#include "common/protocol/http/webdav/dav_method.h"

namespace tarv_os {

namespace {

class dav_head final : public dav_method {
public:
    using dav_method::dav_method;

private:
    void start() override {
        backend.note("webdav_backend::do_head() resource_orig=%s ...", backend.head.uri);
        backend.tell_provider(file_event_stat{backend.place.path});
    }

    bool file_event(event& e) override { return dispatch<&dav_head::on_stat>(*this, e); }

    void on_stat(file_event_stat_result& e) {
        if (e.result != file_result::success)
            return answer_failure(e.result, {not_found});
        backend.begin_answer("200 OK", backend.content_fields(dav_content_type(backend.place.path)),
                             e.size);
    }
};

class dav_delete final : public dav_method {
public:
    using dav_method::dav_method;

private:
    void start() override {
        backend.note("webdav_backend::do_delete() resource_orig=%s if_hdr=%s ...", backend.head.uri,
                     backend.head.if_tokens);
        if (may_change(backend.path))
            backend.tell_provider(file_event_stat{backend.place.path});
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
            backend.tell_provider(file_event_rmdir{backend.place.path});
        else
            backend.tell_provider(file_event_delete{backend.place.path});
    }

    void on_delete(file_event_delete_result& e) {
        if (e.result == file_result::busy && backend.close_idle_users())
            backend.tell_provider(file_event_delete{backend.place.path});
        else
            finish(e.result);
    }

    void on_rmdir(file_event_rmdir_result& e) { finish(e.result); }

    void finish(file_result result) {
        result == file_result::success ? backend.answer("204 No Content") : answer_failure(result);
    }
};

class dav_mkcol final : public dav_method {
public:
    using dav_method::dav_method;

private:
    void start() override {
        backend.note("webdav_backend::do_mkcol() resource_orig=%s ...", backend.head.uri);
        backend.tell_provider(file_event_mkdir{backend.place.path});
    }

    bool file_event(event& e) override { return dispatch<&dav_mkcol::on_mkdir>(*this, e); }

    void on_mkdir(file_event_mkdir_result& e) {
        if (e.result == file_result::success)
            return backend.answer_created(backend.place.path);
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
        const http_head& head = backend.head;
        backend.note("webdav_backend::do_%s() resource_orig=%s destination=%s overwrite=%u ...",
                     moves_ ? "move" : "copy", head.uri, head.destination, head.overwrite);
        url named;
        named.parse(head.destination);
        const bool same_host =
            head.host.empty() || head.host.starts_with(named.compose(url::with_host));
        if (!same_host || to_.provider != backend.place.provider)
            return backend.answer("502 Bad Gateway");
        locked_ = !may_change(destination_) || (moves_ && !may_change(backend.path));
    }

    void body_complete() override {
        const uint32_t flags = backend.head.overwrite ? uint32_t{file_flag::overwrite} : 0;
        if (locked_)
            answer_locked();
        else if (moves_ && destination_.key() == backend.path.key())
            backend.tell_provider(file_event_rename{backend.place.path, to_.path, flags});
        else
            backend.tell_provider(file_event_copy{backend.place.path, to_.path, flags});
    }

    bool file_event(event& e) override {
        using c = dav_copy;
        return dispatch<&c::on_copy, &c::on_rename, &c::on_delete, &c::on_rmdir>(*this, e);
    }

    void on_copy(file_event_copy_result& e) {
        if (moves_ && e.result == file_result::success)
            backend.tell_provider(file_event_delete{backend.place.path});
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
            backend.tell_provider(file_event_rmdir{backend.place.path});
        else
            finish(e.result);
    }

    void on_rmdir(file_event_rmdir_result& e) { finish(e.result); }

    void finish(file_result result, statuses known = {}) {
        if (result == file_result::success)
            backend.answer_created(moves_ ? backend.head.uri : backend.place.path);
        else
            answer_failure(result, known);
    }

    const bool moves_ = backend.head.method == http_method::move;
    // The request has refused one that is no path.
    const dav_path destination_ = *dav_path::of_destination(backend.head.destination);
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
