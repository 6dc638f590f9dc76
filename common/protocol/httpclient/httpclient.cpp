#include "common/protocol/httpclient/httpclient.h"

#include "common/lib/enum_words.h"
#include "common/lib/format.h"
#include "common/os/hidden_password.h"

namespace tarv_os {

const char* httpclient_method_name(httpclient_method method) {
    static constexpr enum_words<httpclient_method> names{
        "UNKNOWN", "GET", "PUT", "POST", "HEAD", "DELETE", "COPY", "MOVE", "MKCOL", "PROPFIND"};
    return names.word_of(method, "UNKNOWN");
}

void httpclient_event_request::trace(trace_text& out) const {
    out.print("HTTPCLIENT_REQUEST(%i,%s,%s,%s)", static_cast<int32_t>(method),
              url.view().substr(0, url.view().find('?')), username.or_null(),
              password ? hidden_password.data() : nullptr);
}

void httpclient_event_status::trace(trace_text& out) const {
    out.print("HTTPCLIENT_STATUS(%i,%i,%i)", status, header_complete, content_length);
}

void httpclient_event_recv_result::trace(trace_text& out) const {
    out.print("HTTPCLIENT_RECV_RESULT%s", data ? "" : "(closed)");
}

httpclient_provider::~httpclient_provider() {
    if (the_httpclient_provider == this)
        the_httpclient_provider = nullptr;
}

} // namespace tarv_os
