#include "common/protocol/ldap/net/ldap_client_conn.h"

namespace tarv_os {

ldap_client_conn::ldap_client_conn(const serial& service, ldap_transports& transports,
                                   const ldap_conn_config& config)
    : ldap_conn(config.name, service.level(), config.trace, service.owner()),
      provider_(config.tls ? transports.tls : transports.tcp), addr_(config.addr),
      port_(config.port  ? config.port
            : config.tls ? ldap_tls_port
                         : ldap_port),
      link_(transports, *this, ldap_link::role::client) {}

// ---- From the user

template <class Request, class Result>
void ldap_client_conn::refuse(Request& e) {
    send_bound(Result{.result = ldap_result::unwilling_to_perform, .context = e.context});
}

void ldap_client_conn::serial_event(serial*, event& e) {
    using self = ldap_client_conn;
    if (!disconnected_)
        dispatch<&self::on_search, &self::on_bind, &self::on_unbind,
                 &self::refuse<ldap_event_add, ldap_event_add_result>,
                 &self::refuse<ldap_event_modify, ldap_event_modify_result>,
                 &self::refuse<ldap_event_delete, ldap_event_delete_result>,
                 &self::refuse<ldap_event_tarv_add_replace, ldap_event_tarv_add_replace_result>>(
            *this, e);
}

void ldap_client_conn::on_bind(ldap_event_bind& e) {
    send_request(
        {ldap_operation::bind, e.context},
        {.content = ldap_bind_request{.dn = e.dn.c_str(), .password = e.password.c_str()}});
}

void ldap_client_conn::on_unbind(ldap_event_unbind&) {
    link_.send({++last_id_, ldap_unbind_request{}});
    disconnect(ldap_result::success);
}

void ldap_client_conn::on_search(ldap_event_search& e) {
    auto filter = ldap_filter::parse(e.filter);
    if (!filter)
        return send_bound(
            ldap_event_search_result{.result = ldap_result::other, .context = e.context});
    request search{ldap_operation::search, e.context, e.notify_search, e.size_limit};
    send_request(std::move(search), {.content = ldap_query{std::move(e), std::move(*filter)}});
}

void ldap_client_conn::send_request(request what, ldap_message message) {
    if (!link_.is_open())
        connect();
    if (!link_.is_open())
        return disconnect(ldap_result::unavailable);
    message.id = ++last_id_;
    requests_.emplace(message.id, std::move(what));
    link_.send(message);
    if (!awaits_response_)
        watch_server();
}

void ldap_client_conn::connect() {
    socket* made = provider_ ? link_.open(*provider_, name()) : nullptr;
    if (made)
        send(*made, socket_event_connect{addr_, port_});
}

// ---- From the server

void ldap_client_conn::on_message(ldap_message& message) {
    auto* response = std::get_if<ldap_response>(&message.content);
    if (response && !message.id) // id 0: the server disconnects (RFC 4511, section 4.4.1)
        return disconnect(response->result ? response->result : ldap_result::unavailable);
    const auto found = requests_.find(message.id);
    if (found == requests_.end())
        return;

    if (response && response->operation == found->second.operation)
        on_response(std::move(requests_.extract(found).mapped()), *response);
    else if (auto* entry = std::get_if<ldap_entry>(&message.content))
        on_entry(found->second, std::move(*entry));
    watch_server();
}

void ldap_client_conn::on_entry(request& search, ldap_entry entry) {
    if (search.notification)
        send_bound(
            ldap_event_search_result{.entries = {std::move(entry)}, .context = search.context});
    else if (!search.size_limit || search.entries.size() < search.size_limit)
        search.entries.push_back(std::move(entry));
}

void ldap_client_conn::on_response(request done, const ldap_response& response) {
    if (done.operation == ldap_operation::bind)
        return send_bound(ldap_event_bind_complete{response.result, done.context});
    send_bound(ldap_event_search_result{.entries = std::move(done.entries),
                                        .paged = response.paged,
                                        .result = response.result,
                                        .context = done.context});
}

// Disconnects from a server that owes an answer and stays silent for too long.
void ldap_client_conn::watch_server() {
    constexpr uint32_t response_timeout = 30 * ticks_per_second;
    const bool owes_answer =
        std::ranges::any_of(requests_, [](const auto& each) { return !each.second.notification; });
    if (owes_answer)
        response_timer_.start(response_timeout);
    else if (awaits_response_)
        response_timer_.stop();
    awaits_response_ = owes_answer;
}

void ldap_client_conn::disconnect(uint32_t reason) {
    disconnected_ = true;
    link_.close();
    requests_.clear();
    watch_server();
    send_bound(ldap_event_disconnected{reason});
}

} // namespace tarv_os
