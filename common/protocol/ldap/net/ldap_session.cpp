#include "common/protocol/ldap/net/ldap_session.h"

#include "common/protocol/ldap/directory/ldap_dn.h"

namespace tarv_os {

constexpr uint32_t time_to_bind = 30 * ticks_per_second;
constexpr int longest_before_bind = 4096;

ldap_session::ldap_session(ldap_server& server, ldap_transports& transports)
    : serial(server, "LDAP-SESSION", server.level()), server_(server),
      link_(transports, *this, ldap_link::role::server), bind_timer_(*this, 0, time_to_bind) {
    link_.read_up_to(longest_before_bind);
}

bool ldap_session::may_stay_with(const ldap_mapping& mapping) const {
    return !bound_by_ || *bound_by_ == mapping;
}

void ldap_session::end() {
    leave_unauthenticated();
    link_.close();
    notifications_.clear();
    send(server_, serial_event_close{this});
}

void ldap_session::on_message(ldap_message& message) {
    const auto answer = [&](ldap_operation operation, uint32_t result) {
        link_.send({message.id, ldap_response{operation, result}});
    };
    const auto refuse = [&](ldap_operation operation, uint32_t result) {
        answer(operation, bound_by_ ? result : ldap_result::invalid_credentials);
    };

    if (const auto* request = std::get_if<ldap_bind_request>(&message.content)) {
        answer(ldap_operation::bind, bind(*request));
    } else if (auto* query = std::get_if<ldap_query>(&message.content)) {
        if (bound_by_ && !message.unsupported)
            search(message.id, std::move(*query));
        else
            refuse(ldap_operation::search, ldap_result::unavailable_critical_extension);
    } else if (const auto* other = std::get_if<ldap_other_request>(&message.content)) {
        refuse(other->operation, ldap_result::unwilling_to_perform);
    } else if (const auto* abandon = std::get_if<ldap_abandon_request>(&message.content)) {
        notifications_.erase(abandon->id);
    } else {
        end(); // an unbind, or a message that only servers send
    }
}

// A failed bind leaves the client unbound: RFC 4511, section 4.2.1.
uint32_t ldap_session::bind(const ldap_bind_request& request) {
    const ldap_mapping* mapping = request.version == 3 && request.password
                                      ? server_.admit(request.dn, *request.password)
                                      : nullptr;
    if (mapping)
        leave_unauthenticated();
    if (mapping && !bound_by_)
        bind_timer_.stop();
    if (!mapping && bound_by_)
        bind_timer_.start(time_to_bind);
    notifications_.clear();
    bound_by_ = mapping ? std::optional(*mapping) : std::nullopt;
    link_.read_up_to(mapping ? ldap_message::max_length : longest_before_bind);
    return mapping ? ldap_result::success : ldap_result::invalid_credentials;
}

void ldap_session::search(int32_t id, ldap_query query) {
    naming_context& context = server_.context_of(*bound_by_);
    query.request.base = inner_base(query.request.base);
    if (query.request.notify_search) {
        notifications_.try_emplace(id, context, std::move(query), [this, id](ldap_entry changed) {
            send_entry(id, std::move(changed));
        });
        return;
    }
    ldap_event_search_result found = ldap_search_in(context, query);
    for (ldap_entry& entry : found.entries)
        send_entry(id, std::move(entry));
    link_.send({id, ldap_response{.operation = ldap_operation::search,
                                  .result = found.result,
                                  .paged = std::move(found.paged),
                                  .sorted = query.request.sort.has_value()}});
}

text ldap_session::inner_base(const text& base) const {
    auto names = ldap_split_dn(base);
    if (!names || names->empty() || !bound_by_->has_name(names->back()))
        return base;
    names->back() = bound_by_->inner_name;
    return ldap_join_dn(*names);
}

void ldap_session::send_entry(int32_t id, ldap_entry entry) {
    entry.dn = ldap_join_dn({ldap_context_name(entry.dn), bound_by_->inner_name});
    link_.send({id, std::move(entry)});
}

} // namespace tarv_os
