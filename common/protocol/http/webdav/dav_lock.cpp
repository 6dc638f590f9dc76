#include "common/protocol/http/webdav/dav_method.h"
#include "common/protocol/http/webdav/dav_properties.h"

namespace tarv_os {

namespace {

// With a body, the request creates a lock; without one, it refreshes a lock.
class dav_lock final : public dav_method {
public:
    using dav_method::dav_method;

private:
    void start() override {
        trace("webdav_backend::do_lock() resource_orig=%s content_len=%u timeout=%u ...",
              request.head.uri, request.head.content_length, request.head.timeout);
        body_limit = max_dav_body;
    }

    void body_complete() override {
        const http_head& head = request.head;
        dav_locks& locks = backend.share.locks;
        if (body.empty() && head.if_tokens.empty())
            return answer.send("400 Bad Request");
        if (body.empty()) {
            const webdav_lock* lock = locks.refresh(request.path, head.if_tokens, head.timeout);
            return lock ? show(*lock) : answer.send("400 Unknown lock token");
        }
        auto wanted = webdav_lock::read(body, head.timeout);
        if (!wanted) {
            debug::printf("get_lock_properties() decode error!");
            return answer.send_error();
        }
        const webdav_lock* lock = locks.add(request.path, std::move(*wanted), from_);
        lock ? show(*lock, lib_string("Lock-Token: <%s>\r\n", lock->token)) : answer_locked();
    }

    void show(const webdav_lock& lock, const std::string& field = "") {
        xml_io document;
        const xml_io::index properties = document.add_tag(xml_io::none, "DAV:prop");
        document.add_attrib(properties, "xmlns:DAV", "DAV:");
        lock.write(document, document.add_tag(properties, "DAV:lockdiscovery"));
        packet discovery("<?xml version=\"1.0\" encoding=\"utf-8\"?>\n");
        document.encode(discovery);
        answer.send_whole("200 OK", answer.content_fields("text/xml") + field,
                          std::move(discovery));
    }

    const dav_locks::client from_ = answer.request()->user().empty() ? dav_locks::client::anonymous
                                                                     : dav_locks::client::logged_in;
};

class dav_unlock final : public dav_method {
public:
    using dav_method::dav_method;

private:
    void start() override {
        trace("webdav_backend::do_unlock() resource_orig=%s lock_token=%s ...", request.head.uri,
              request.head.lock_token);
        backend.share.locks.unlock(request.path, request.head.lock_token);
        answer.send("204 No Content");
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
