#include "common/protocol/http/webdav/dav_method.h"

namespace tarv_os {

namespace {

// Writes the body into the file as it arrives.
class dav_put final : public dav_method {
public:
    using dav_method::dav_method;

private:
    using transfer = dav_file::transfer;

    void start() override {
        trace("webdav_backend::do_put() resource_orig=%s content_len=%u if_hdr=%s ...",
              request.head.uri, request.head.content_length, request.head.if_tokens);
        locked_ = !may_change(request.path);
        if (!locked_)
            open_file(file_flag::write | file_flag::create | file_flag::truncate);
    }

    void handle_body(packet piece) override {
        if (locked_)
            return dav_method::handle_body({});
        body.join(std::move(piece));
        if (file.state() == transfer::waiting)
            write();
        else if (!has_whole_body)
            backend.ask_for_body();
    }

    void body_complete() override { answer_locked(); }

    bool file_event(event& e) override {
        return dispatch<&dav_put::on_result<file_event_open_result>,
                        &dav_put::on_result<file_event_write_result>>(*this, e);
    }

    template <class Result>
    void on_result(Result& e) {
        if (e.result == file_result::success) {
            file.enter(transfer::waiting);
            return write();
        }
        file.enter(transfer::idle);
        file.close();
        answer.send_error(e.result);
    }

    void write() {
        if (!file.is_open()) // the file was deleted meanwhile
            return answer.send_error();
        if (!body.empty()) {
            file.enter(transfer::busy);
            file.send(file_event_write{std::exchange(body, {})});
        } else if (has_whole_body) {
            file.enter(transfer::idle);
            answer.send_created(request.place.path);
            file.close();
        }
        if (!has_whole_body)
            backend.ask_for_body();
    }

    bool locked_ = false;
};

} // namespace

std::unique_ptr<dav_method> make_dav_put(webdav_backend& backend) {
    return std::make_unique<dav_put>(backend);
}

} // namespace tarv_os
