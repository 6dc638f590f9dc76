#include "common/protocol/soap/soap_appl.h"

#include "common/os/log_events.h"

namespace tarv_os {

// ---- Methods of every application

static constinit soap_methods common_methods;

static const soap_method version_method(common_methods, "Version", [](soap_request& request) {
    soap_writer answer = request.answer();
    request.session.appl().version(answer);
});

static const soap_method initialize_method(common_methods, "Initialize", [](soap_request& request) {
    const soap_handle_session* session = request.session.initialize(request);
    request.answer()
        .put_int("return", session ? session->handle() : 0)
        .put_int("key", session ? session->key() : 0);
});

static const soap_method end_method(common_methods, "End", [](soap_request& request) {
    request.answer();
    request.session.end(request.get_int("session"));
});

static const soap_method poll_method(common_methods, "Poll", [](soap_request& request) {
    request.session.poll(request.get_int("session"), request.style());
});

static const soap_method echo_method(common_methods, "Echo", [](soap_request& request) {
    const auto* session = request.session.attach_handle(request.get_int("session"));
    const bool is_client = session && session->key() == request.get_int("key");
    request.answer().put_int("return", is_client ? session->handle() : 0);
});

void soap_admin(soap_request& request) {
    const char* answer = request.session.admin_request(request.get_string("xml"), request.style());
    if (answer)
        request.answer().put_string("return", answer);
}

// ---- The application

soap_appl::soap_appl(modular& module, const char* name_space, const soap_methods& methods)
    : module_(module), name_space_(name_space), methods_(methods) {}

soap_http_session* soap_appl::get_http_session(const modular_login& login,
                                               std::function<bool()> still_admin) {
    soap_http_session* session = http_sessions_.find(&login.client);
    if (session && !session->client().get()) { // the session belongs to an earlier client
        session->logout();
        session = nullptr;
    }
    if (!session) {
        session = &module_.add_session(std::make_unique<soap_http_session>(*this, login.client));
        http_sessions_.put(*session);
        idle_http_.put_tail(*session);
    }
    session->log_in(login);
    session->still_admin_ = std::move(still_admin);
    return session;
}

packet soap_appl::answer(soap_request& request) const {
    const soap_method* method = methods_.find(request.method());
    if (!method)
        method = common_methods.find(request.method());
    if (method)
        method->run(request);
    return request.response.encode();
}

void soap_appl::log(serial& from, packet message) const {
    if (message)
        from.send(log_, log_event_packet{.data = std::move(message), .kind = log_kind::soap});
}

void soap_appl::status(packet& into) const {
    if (!idle_http_.empty()) {
        xml_io document;
        const auto idle = document.add_tag(xml_io::none, "cmd");
        for (const soap_http_session& connection : idle_http_)
            connection.write_status(document, idle);
        document.encode(into);
    }
    for (const soap_handle_session& session : sessions_)
        session.status(into);
}

void soap_appl::delete_sessions() {
    sessions_.clear();
    closing_.clear();
}

// ---- Handles

soap_handle::soap_handle(soap_appl& appl) : appl_(appl), handle_(appl.next_handle()) {
    if (handle_)
        appl.handles_.put(*this);
}

// Returns a free handle. Handles have 16 bits; 0 and 65535 mean "none".
int32_t soap_appl::next_handle() {
    constexpr int32_t most = 65534;
    if (handles_.count() == most)
        return 0;
    do
        last_handle_ = last_handle_ % most + 1;
    while (handles_.find(last_handle_));
    return last_handle_;
}

} // namespace tarv_os
