#include "common/protocol/http/webdav/webdav_backend.h"

namespace tarv_os {

class servlet_webdav final : public servlet {
public:
    MEM_CLASS(servlet_webdav, "servlet_webdav")
    using servlet::servlet;

    ~servlet_webdav() override {
        trace("servlet_webdav::~servlet_webdav() ...");
        if (backend_)
            backend_->session_deleted();
    }

private:
    void login_ok() override {
        // Invalid paths have already been refused.
        dav_path path = *dav_path::of_uri(context.head.uri);
        auto* last = static_cast<webdav_backend*>(context.last_webdav_backend.get());
        trace("servlet_webdav::login_ok() backend=0x%X method=%u ...", last ? last->level() : 0,
              context.head.method);
        if (last && context.head.method == http_method::get && last->can_continue_with(path)) {
            trace("servlet_webdav::find_backend() Found: %s.%u", last->name(), last->level());
            backend_ = last;
        } else {
            webdav_share& share = *context.webdav();
            backend_ = &share.backends.put_tail(std::make_unique<webdav_backend>(share, trace));
        }
        context.last_webdav_backend = backend_.get();
        backend_->start(context, std::move(path));
    }

    void recv_content(packet& body, bool complete) override {
        packet piece = std::exchange(body, {});
        backend_->send_to_self({piece.empty() ? packet() : std::move(piece), complete});
    }

    int unstored() const override { return backend_ ? backend_->unstored() : 0; }

    void send_result() override { backend_->send_to_self({}); }

    serial_ptr<webdav_backend> backend_; // lives at least as long as its request
};

static const servlet_kind_of<servlet_webdav> webdav_kind(httpfile_type::webdav, {});

} // namespace tarv_os
