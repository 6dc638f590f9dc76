#include "common/protocol/httpclient/httpclient.h"

#include "test/script_form.h"

namespace tarv_os {

static const script_form httpclient_request_form([](httpclient_event_request& e, script_fields& f) {
    f("method", e.method, as::flags);
    f("url", e.url);
    f("username", e.username);
    f("password", e.password);
    f("data", e.body, as::always_compared);
    f("content-length", e.content_length);
});

static const script_form httpclient_status_form([](httpclient_event_status& e, script_fields& f) {
    f("status", e.status);
    f("header-complete", e.header_complete);
    f("content-length", e.content_length);
});

static const script_form httpclient_send_form([](httpclient_event_send& e, script_fields& f) {
    f("data", e.body);
});

static const script_form httpclient_recv_result_form([](httpclient_event_recv_result& e,
                                                        script_fields& f) { f("data", e.data); });

static const plain_forms<httpclient_event_send_result, httpclient_event_recv,
                         httpclient_event_close, httpclient_event_close_result>
    httpclient_plain_forms;

static const script_form httpclient_get_config_form([](httpclient_event_get_config& e,
                                                       script_fields& f) {
    f("https", e.https);
    f("url", e.url);
    f("domain", e.domain);
    const ip_addr asked = e.addr;
    f("addr", e.addr, as::compared_apart);
    f.compare("addr", ip_addr_is_any(e.addr) || e.addr == asked);
});

} // namespace tarv_os
