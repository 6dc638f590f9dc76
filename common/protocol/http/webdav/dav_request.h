// What a WebDAV request asks for, and the trace of all who work on it.
#pragma once

#include "common/os/debug.h"
#include "common/protocol/http/http_head.h"
#include "common/protocol/http/webdav/dav_path.h"

namespace tarv_os {

struct dav_request {
    ip_addr client;
    http_head head;
    dav_path path;
    dav_place place;
};

class dav_trace {
public:
    explicit dav_trace(bool on) : on_(on) {}
    bool is_on() const { return on_; }

    template <class... Values>
    void note(format_for<Values...> format, const Values&... values) const {
        if (on_)
            debug::vprintf(format.text, pack_values(values...));
    }

private:
    const bool on_;
};

} // namespace tarv_os
