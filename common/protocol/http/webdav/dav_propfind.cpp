#include "common/lib/str.h"
#include "common/os/module.h"
#include "common/protocol/http/webdav/dav_method.h"
#include "common/protocol/http/webdav/dav_properties.h"

namespace tarv_os {

namespace {

// Also answers PROPPATCH, which changes nothing and returns all properties.
class dav_propfind final : public dav_method {
public:
    using dav_method::dav_method;

private:
    static constexpr char status[] = "207 Multi-Status";

    void start() override {
        const http_head& head = request.head;
        if (head.method == http_method::proppatch)
            return trace("webdav_backend::do_proppatch() resource_orig=%s content_len=%u ...",
                         head.uri, head.content_length);
        trace("webdav_backend::do_propfind() resource_orig=%s depth=%u content_len=%u ...",
              head.uri, head.depth, head.content_length);
        body_limit = max_dav_body;
    }

    void body_complete() override {
        properties_ = dav_properties(body);
        if (request.place.provider)
            backend.send_to_provider(file_event_stat{request.place.path});
        else
            answer_for_root();
    }

    void answer_for_root() {
        const int64_t now = kernel::get_date();
        dav_entry entry{.directory = true, .created = now, .modified = now};
        packet responses = response(entry);
        const bool on_drive = dav_path::is_on_drive(request.path.resource);
        if (request.head.depth != 0 && (!on_drive || modman::find("CF0"))) {
            entry.name = on_drive ? "CF0" : "DRIVE";
            responses.join(response(entry));
        }
        answer_whole(std::move(responses), request.place.path);
    }

    bool file_event(event& e) override {
        using p = dav_propfind;
        return dispatch<&p::on_stat, &p::on_opendir, &p::on_entry>(*this, e);
    }

    void on_stat(file_event_stat_result& e) {
        if (e.result != file_result::success)
            return answer.send(not_found.second);
        own_response_ = response({{}, e.directory, e.size, e.created, e.modified});
        if (!e.directory || request.head.depth == 0)
            answer_whole(std::move(own_response_), request.head.uri);
        else if (request.head.depth == 1)
            open_directory();
        else
            answer.send_error();
    }

    void on_opendir(file_event_opendir_result& e) {
        if (e.result != file_result::success) {
            directory.close();
            return answer.send_error(e.result);
        }
        answer.begin(status, fields(request.head.uri), std::nullopt);
        answer.send_piece(packet(dav_properties::head), piece::more);
        directory.send(file_event_readdir{});
    }

    void on_entry(dav_entry& entry) {
        if (own_response_)
            answer.send_piece(std::exchange(own_response_, {}), piece::more);
        if (!entry.name) {
            directory.close();
            return answer.send_piece(packet(dav_properties::foot), piece::last);
        }
        directory.send(file_event_readdir{});
        answer.send_piece(response(entry), piece::more);
    }

    packet response(const dav_entry& entry) {
        const dav_path path = request.path.child(entry.name);
        return properties_.response(path, entry, backend.share.locks.find_lock(path));
    }

    std::string fields(std::string_view location) const {
        return lib_string(
            "Content-Location: http://%s%s\r\nContent-Type: text/xml; charset=\"utf-8\"\r\n",
            str::escape_controls(request.head.host), location);
    }

    void answer_whole(packet responses, std::string_view location) {
        responses.put_head(dav_properties::head);
        responses.put_tail(dav_properties::foot);
        answer.send_whole(status, fields(location), std::move(responses));
    }

    dav_properties properties_;
    packet own_response_; // response for the folder itself; sent with its first entry
};

} // namespace

std::unique_ptr<dav_method> make_dav_propfind(webdav_backend& backend) {
    return std::make_unique<dav_propfind>(backend);
}

} // namespace tarv_os
