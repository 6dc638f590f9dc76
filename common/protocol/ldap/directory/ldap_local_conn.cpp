#include "common/protocol/ldap/directory/ldap_local_conn.h"

#include "common/protocol/ldap/directory/ldap_dn.h"
#include "common/protocol/ldap/net/ldap_replicator.h"

namespace tarv_os {

ldap_local_conn::ldap_local_conn(ldapapi& service, ldap_store& store,
                                 const ldap_conn_config& config)
    : ldap_conn(config.name, service.level(), config.trace, service.owner()), service_(service),
      store_(store), own_context_(config.own_context ? config.own_context : "") {}

ldap_local_conn::~ldap_local_conn() = default;

void ldap_local_conn::serial_event(serial*, event& e) {
    using self = ldap_local_conn;
    dispatch<&self::on_search, &self::on_add_replace, &self::on_add, &self::on_modify,
             &self::on_delete, &self::on_bind, &self::on_unbind, &self::on_ctl,
             &self::on_replicator_config, &self::on_replicator_close>(*this, e);
}

void ldap_local_conn::on_bind(ldap_event_bind& e) {
    notifications_.clear();
    const auto names = ldap_split_dn(e.dn);
    context_ = names && names->size() == 1 ? &store_.context(names->front()) : nullptr;
    send_bound(ldap_event_bind_complete{.result = context_ ? ldap_result::success
                                                           : ldap_result::invalid_credentials,
                                        .context = e.context});
}

void ldap_local_conn::on_unbind(ldap_event_unbind&) {
    notifications_.clear();
    context_ = nullptr;
    send_bound(ldap_event_disconnected{});
}

void ldap_local_conn::on_search(ldap_event_search& e) {
    const context_t request = e.context;
    auto filter = ldap_filter::parse(e.filter);
    if (!context_ || !filter)
        return send_bound(ldap_event_search_result{
            .result = context_ ? ldap_result::other : ldap_result::invalid_credentials,
            .context = request});

    const bool is_own = own_context_.empty() || context_ == &store_.context(own_context_);
    ldap_query query{std::move(e), std::move(*filter), !is_own};
    if (!query.request.notify_search)
        return send_bound(ldap_search_in(*context_, query));
    notifications_.emplace_back(*context_, std::move(query), [this, request](ldap_entry changed) {
        send_bound(ldap_event_search_result{.entries = {std::move(changed)}, .context = request});
    });
}

template <class Result, class Request, class Write>
void ldap_local_conn::write(const Request& e, Write to_entry) {
    Result answer{.result = ldap_result::invalid_credentials, .context = e.context};
    if (context_) {
        const auto cn = context_->cn_of(e.dn);
        answer.result = cn ? to_entry(*cn) : ldap_result::invalid_dn_syntax;
    }
    send_bound(answer);
}

void ldap_local_conn::on_add(ldap_event_add& e) {
    write<ldap_event_add_result>(e, [&](auto& cn) { return context_->add(cn, e.mods); });
}

void ldap_local_conn::on_modify(ldap_event_modify& e) {
    write<ldap_event_modify_result>(e, [&](auto& cn) { return context_->modify(cn, e.mods); });
}

void ldap_local_conn::on_add_replace(ldap_event_tarv_add_replace& e) {
    write<ldap_event_tarv_add_replace_result>(e, [&](auto& cn) {
        return e.renewal.renew ? context_->add_or_replace(cn, std::move(e.mods), e.renewal)
                               : context_->add_or_replace(cn, e.mods);
    });
}

void ldap_local_conn::on_delete(ldap_event_delete& e) {
    write<ldap_event_delete_result>(e, [&](auto& cn) {
        if (e.guid.empty())
            return context_->remove(cn);
        const ldap_entry* entry = context_->find_by_guid(e.guid);
        return entry ? context_->remove(std::string(entry->value("cn")))
                     : ldap_result::no_such_object;
    });
}

void ldap_local_conn::on_ctl(ldap_event_ctl& e) {
    send(service_, std::move(e));
}

void ldap_local_conn::on_replicator_config(ldap_event_replicator_config& e) {
    if (!replicator_)
        replicator_ = std::make_unique<ldap_replicator>(*this, service_, store_);
    replicator_->configure(std::move(e));
}

void ldap_local_conn::on_replicator_close(ldap_event_replicator_close& e) {
    replicator_.reset();
    send_bound(e);
}

} // namespace tarv_os
