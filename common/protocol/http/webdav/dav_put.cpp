#include "common/protocol/http/webdav/dav_method.h"

namespace tarv_os {

namespace {

// Writes the body into the file as it arrives.
class dav_put final : public dav_method {
public:
    using dav_method::dav_method;

private:
    using transfer = webdav_backend::transfer;

    void start() override {
        backend.note("webdav_backend::do_put() resource_orig=%s content_len=%u if_hdr=%s ...",
                     backend.head.uri, backend.head.content_length, backend.head.if_tokens);
        locked_ = !may_change(backend.path);
        if (!locked_)
            backend.open_file(file_flag::write | file_flag::create | file_flag::truncate);
    }

    void take_body(packet piece) override {
        if (locked_)
            return dav_method::take_body({});
        body.join(std::move(piece));
        if (backend.transfer_state() == transfer::waiting)
            write();
        else if (!backend.body_complete)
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
            backend.enter(transfer::waiting);
            return write();
        }
        backend.enter(transfer::idle);
        backend.close_file();
        backend.answer_error(e.result);
    }

    void write() {
        if (!backend.file_is_open()) // somebody has deleted it meanwhile
            return backend.answer_error();
        if (!body.empty()) {
            backend.enter(transfer::busy);
            backend.tell_file(file_event_write{std::exchange(body, {})});
        } else if (backend.body_complete) {
            backend.enter(transfer::idle);
            backend.answer_created(backend.place.path);
            backend.close_file();
        }
        if (!backend.body_complete)
            backend.ask_for_body();
    }

    bool locked_ = false;
};

} // namespace

std::unique_ptr<dav_method> make_dav_put(webdav_backend& backend) {
    return std::make_unique<dav_put>(backend);
}

} // namespace tarv_os
