#include "common/pbx/client/client.h"

#include "common/lib/document/xml_body.h"
#include "common/os/kernel.h"
#include "common/os/log_events.h"
#include "common/pbx/client/client_session.h"
#include "common/pbx/front_end.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/settings/pbx_links.h"
#include "common/pbx/settings/pbx_settings.h"

namespace tarv_os {

using namespace std::literals;

static front_end_handler<pbx_client> pbx_client_handler("pbx_client");

static packet refusal() {
    return packet("<error/>");
}

static ldapapi* directory_named(arguments args, size_t position) {
    return position < args.size() ? modman::find_interface<ldapapi>(args[position]) : nullptr;
}

pbx_client::pbx_client(modular& owner, arguments args)
    : modular_entity(owner, args), serial("PBX_CLIENT"), pbx_(*modular_to_api(&owner)),
      internal_directory_(directory_named(args, 2)), external_directory_(directory_named(args, 3)) {
    pbx_.links().client_entity = name();
}

pbx_client::~pbx_client() {
    while (!sessions_.empty())
        end(*sessions_.begin()->second, "closed (PBX shutdown)");
}

bool pbx_client::cmd(bool, arguments args) {
    options_.parse(args);
    return true;
}

void pbx_client::log(const char* what) const {
    if (options_.log)
        pbx_.own_serial().send(pbx_.links().log, log_event_packet{.data = packet(what)});
}

void pbx_client::log(const pbx_client_session& session, const char* what) const {
    if (options_.log)
        log(session.log_line(what).c_str());
}

void pbx_client::end(pbx_client_session& session, const char* reason) {
    log(session, reason);
    sessions_.extract(session.id());
}

void pbx_client::serial_event(serial*, event& e) {
    if (const auto* close = e.as<serial_event_close>())
        if (const auto place = places_.extract(close->closing))
            kept_.erase(place.mapped());
}

void pbx_client::serial_timeout(context_t session) {
    const auto found = sessions_.find(static_cast<uint32_t>(session));
    if (found != sessions_.end() && !found->second->on_timeout())
        end(*found->second, "closed (timeout)");
}

// ---- Requests

packet pbx_client::path_cmd(serial& requester, arguments words, const char*) {
    if (!words.empty() && words[0] == "session-info"sv)
        return session_info();
    if (words.size() < 2 || words[0] != "pbx-client-message"sv || !pbx_.is_started() ||
        !pbx_.settings().client_enabled)
        return refusal();
    const auto request = pbx_client_request::read(words.subspan(1));
    return request ? answer(requester, *request) : refusal();
}

packet pbx_client::session_info() const {
    packet all = packet::empty_packet();
    for (const auto& [id, session] : sessions_)
        all.join(session->info());
    return all;
}

packet pbx_client::refuse(const char* reason) const {
    log(reason);
    return refusal();
}

packet pbx_client::answer(serial& requester, const pbx_client_request& request) {
    if (!request.has("message"))
        return refuse("invalid request (no message type)");
    if (request.is("message", "info-request"))
        return info();
    if (request.is("message", "connect-request") && request.has("realm") &&
        request.is("realm", pbx_.settings().system_name))
        return connect(request);
    if (!request.has("session"))
        return refuse("invalid request (no session ID)");
    const uint32_t id = request.number("session");
    const auto found = sessions_.find(id);
    if (found == sessions_.end())
        return refuse(lib_string("(%010u:----:-) unknown session ID", id).c_str());
    return answer(requester, *found->second, request);
}

packet pbx_client::info() const {
    xml_body_writer answer(xml_declaration::none, "info");
    answer.root()
        .attribute("realm", pbx_.settings().system_name)
        .attribute("version", "10")
        .text_if_any("logo", pbx_.settings().logo);
    return answer.to_packet();
}

packet pbx_client::connect(const pbx_client_request& request) {
    uint32_t id;
    do
        id = kernel::get_random();
    while (sessions_.contains(id));
    auto& session = *(sessions_[id] = std::make_unique<pbx_client_session>(*this, id, request));
    log(session, "created");
    latest_.push_back(id);
    limit_unauthenticated();
    return session.request_login();
}

// Limits unauthenticated sessions: anyone can open them, and each can hold a large request.
void pbx_client::limit_unauthenticated() {
    constexpr size_t most_without_login = 1000;
    if (latest_.size() <= most_without_login)
        return;
    const auto oldest = sessions_.find(latest_.front());
    latest_.pop_front();
    if (oldest != sessions_.end() &&
        oldest->second->current() == pbx_client_session::state::wait_login)
        end(*oldest->second, "closed (too many without login)");
}

packet pbx_client::answer(serial& requester, pbx_client_session& session,
                          const pbx_client_request& request) {
    if (session.is_served_elsewhere()) {
        end(session, "closed (standby registation back)");
        return refusal();
    }
    if (request.is("message", "login") && request.has("username") && request.has("nonce") &&
        request.has("seq") && request.has("digest"))
        return log_in(session, request);
    if (request.is("message", "update-request") && request.has("seq"))
        return session.keep_poll_open(requester, request) ? packet() : refusal();
    if (packet closed = session.close(request)) {
        end(session, "logout");
        return closed;
    }
    packet done = session.run(request);
    return done ? done : refuse("invalid request (message type or authentication)");
}

packet pbx_client::log_in(pbx_client_session& session, const pbx_client_request& request) {
    using enum pbx_client_session::login_result;
    packet answer;
    switch (session.login(request, answer)) {
    case refused:
        return refusal();
    case failed:
        end(session, "closed (login failed)");
        return packet("<error message=\"LOGIN_CREDENTIALS\"/>");
    case redirected:
        log(session, "login");
        end(session, "closed (redirected)");
        return answer;
    case connected:
        log(session, "login");
        return answer;
    }
    return answer;
}

} // namespace tarv_os
