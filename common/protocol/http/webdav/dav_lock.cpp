#include "common/protocol/http/webdav/dav_method.h"
#include "common/protocol/http/webdav/dav_properties.h"

namespace tarv_os {

namespace {

// With a body it asks for a new lock, without one for more time.
class dav_lock final : public dav_method {
public:
    using dav_method::dav_method;

private:
    void start() override {
        backend.note("webdav_backend::do_lock() resource_orig=%s content_len=%u timeout=%u ...",
                     backend.head.uri, backend.head.content_length, backend.head.timeout);
        body_limit = max_dav_body;
    }

    void body_complete() override {
        const http_head& head = backend.head;
        dav_locks& locks = backend.share.locks;
        if (body.empty() && head.if_tokens.empty())
            return backend.answer("400 Bad Request");
        if (body.empty())
            return show(locks.refresh(backend.path, head.if_tokens, head.timeout),
                        "400 Unknown lock token");
        auto lock = webdav_lock::read(body, head.timeout);
        if (lock)
            return show(locks.add(backend.path, std::move(lock)), "423 Locked");
        debug::printf("get_lock_properties() decode error!");
        backend.answer_error();
    }

    void show(const webdav_lock* lock, const char* status_without) {
        if (!lock)
            return backend.answer(status_without);
        xml_io document;
        const xml_io::index properties = document.add_tag(xml_io::none, "DAV:prop");
        document.add_attrib(properties, "xmlns:DAV", "DAV:");
        lock->write(document, document.add_tag(properties, "DAV:lockdiscovery"));
        packet discovery("<?xml version=\"1.0\" encoding=\"utf-8\"?>\n");
        document.encode(discovery);
        backend.answer_with("200 OK", backend.content_fields("text/xml"), std::move(discovery));
    }
};

class dav_unlock final : public dav_method {
public:
    using dav_method::dav_method;

private:
    void start() override {
        backend.note("webdav_backend::do_unlock() resource_orig=%s lock_token=%s ...",
                     backend.head.uri, backend.head.lock_token);
        backend.share.locks.unlock(backend.path, backend.head.lock_token);
        backend.answer("204 No Content");
    }
};

} // namespace

std::unique_ptr<dav_method> make_dav_lock(webdav_backend& backend) {
    return std::make_unique<dav_lock>(backend);
}

std::unique_ptr<dav_method> make_dav_unlock(webdav_backend& backend) {
    return std::make_unique<dav_unlock>(backend);
}

} // namespace tarv_os
