#include "common/lib/str.h"
#include "common/os/module.h"
#include "common/protocol/http/webdav/dav_method.h"
#include "common/protocol/http/webdav/dav_properties.h"

namespace tarv_os {

namespace {

// Also answers PROPPATCH, with all properties as they stay.
class dav_propfind final : public dav_method {
public:
    using dav_method::dav_method;

private:
    static constexpr char status[] = "207 Multi-Status";

    void start() override {
        const http_head& head = backend.head;
        if (head.method == http_method::proppatch)
            return backend.note(
                "webdav_backend::do_proppatch() resource_orig=%s content_len=%u ...", head.uri,
                head.content_length);
        backend.note("webdav_backend::do_propfind() resource_orig=%s depth=%u content_len=%u ...",
                     head.uri, head.depth, head.content_length);
        body_limit = max_dav_body;
    }

    void body_complete() override {
        properties_ = dav_properties(body);
        if (backend.place.provider)
            backend.tell_provider(file_event_stat{backend.place.path});
        else
            answer_for_root();
    }

    void answer_for_root() {
        const int64_t now = kernel::get_date();
        dav_entry entry{.directory = true, .created = now, .modified = now};
        packet responses = response(entry);
        const bool on_drive = dav_path::is_on_drive(backend.path.resource);
        if (backend.head.depth != 0 && (!on_drive || modman::find("CF0"))) {
            entry.name = on_drive ? "CF0" : "DRIVE";
            responses.join(response(entry));
        }
        answer_whole(std::move(responses), backend.place.path);
    }

    bool file_event(event& e) override {
        using p = dav_propfind;
        return dispatch<&p::on_stat, &p::on_opendir, &p::on_entry>(*this, e);
    }

    void on_stat(file_event_stat_result& e) {
        if (e.result != file_result::success)
            return backend.answer(not_found.second);
        own_response_ = response({{}, e.directory, e.size, e.created, e.modified});
        if (!e.directory || backend.head.depth == 0)
            answer_whole(std::move(own_response_), backend.head.uri);
        else if (backend.head.depth == 1)
            backend.open_directory();
        else
            backend.answer_error();
    }

    void on_opendir(file_event_opendir_result& e) {
        if (e.result != file_result::success) {
            backend.close_directory();
            return backend.answer_error(e.result);
        }
        backend.begin_answer(status, fields(backend.head.uri), std::nullopt);
        backend.send_piece(packet(dav_properties::head), piece::more);
        backend.tell_directory(file_event_readdir{});
    }

    void on_entry(dav_entry& entry) {
        if (own_response_)
            backend.send_piece(std::exchange(own_response_, {}), piece::more);
        if (!entry.name) {
            backend.close_directory();
            return backend.send_piece(packet(dav_properties::foot), piece::last);
        }
        backend.tell_directory(file_event_readdir{});
        backend.send_piece(response(entry), piece::more);
    }

    packet response(const dav_entry& entry) {
        const dav_path path = backend.path.child(entry.name);
        return properties_.response(path, entry, backend.share.locks.find_lock(path));
    }

    std::string fields(std::string_view location) const {
        return lib_string(
            "Content-Location: http://%s%s\r\nContent-Type: text/xml; charset=\"utf-8\"\r\n",
            str::escape_controls(backend.head.host), location);
    }

    void answer_whole(packet responses, std::string_view location) {
        responses.put_head(dav_properties::head);
        responses.put_tail(dav_properties::foot);
        backend.answer_with(status, fields(location), std::move(responses));
    }

    dav_properties properties_;
    packet own_response_; // until the first entry of a folder has come
};

} // namespace

std::unique_ptr<dav_method> make_dav_propfind(webdav_backend& backend) {
    return std::make_unique<dav_propfind>(backend);
}

} // namespace tarv_os
