#include "common/protocol/ldap/net/ldap_replicator.h"

#include "common/lib/str.h"
#include "common/os/kernel.h"
#include "common/os/module.h"
#include "common/os/vars.h"
#include "common/protocol/ldap/directory/ldap_dn.h"

#include <algorithm>
#include <ranges>

namespace tarv_os {

void ldap_publish_status(const ldapapi& service, ldap_replicator_state state) {
    if (the_vars)
        the_vars->create(service.owner()->instance_name(), "STATUS", -1,
                         ldap_replicator_state_name(state), vars_type::plain);
}

ldap_replicator::ldap_replicator(ldap_conn& connection, ldapapi& service, ldap_store& store)
    : serial("LDAP-REPLICATOR", connection.level(), connection.trace, connection.owner()),
      connection_(connection), service_(service), store_(store) {}

ldap_replicator::~ldap_replicator() {
    hang_up();
    ldap_publish_status(service_, ldap_replicator_state::disabled);
}

void ldap_replicator::configure(ldap_event_replicator_config config) {
    if (copy_ && config == config_)
        return;
    config_ = std::move(config);
    copy_ = &store_.context(
        ldap_context_name(config_.local_dn.empty() ? config_.remote_dn : config_.local_dn));
    if (state_ == ldap_replicator_state::down)
        retry_timer_.stop();
    hang_up();
    start();
}

void ldap_replicator::set_state(ldap_replicator_state state) {
    if (std::exchange(state_, state) == state)
        return;
    ldap_publish_status(service_, state);
    connection_.send_bound(ldap_event_replication_update{state});
}

// ---- Connecting

void ldap_replicator::start() {
    untried_.clear();
    for (const std::string_view server : {config_.server.view(), config_.alt_server.view()}) {
        const size_t colon = server.rfind(':');
        const ip_addr addr = str::to_ip(server.substr(0, colon)).address;
        const auto port = static_cast<uint16_t>(
            colon == server.npos ? ldap_port : str::to_unsigned(server.substr(colon + 1), 10));
        if (!ip_addr_is_any(addr))
            untried_.push_back({.user = this,
                                .addr = addr,
                                .port = port,
                                .name = name(),
                                .trace = trace,
                                .tls = port == ldap_tls_port});
    }
    set_state(ldap_replicator_state::starting);
    try_next_server();
}

void ldap_replicator::try_next_server() {
    constexpr uint32_t retry_time = 10 * ticks_per_second;
    if (untried_.empty()) {
        retry_timer_.start(retry_time);
        return set_state(ldap_replicator_state::down);
    }
    server_ = service_.create_conn(untried_.front());
    untried_.pop_front();
    send(*server_,
         ldap_event_bind{ldap_join_dn({config_.user.c_str(), ldap_context_name(config_.remote_dn)}),
                         config_.password});
}

void ldap_replicator::fail() {
    hang_up();
    try_next_server();
}

void ldap_replicator::hang_up() {
    copied_.clear();
    server_has_users_ = false;
    if (ldap_conn* closing = server_.take())
        send(service_, serial_event_close{closing});
}

void ldap_replicator::serial_event(serial* sender, event& e) {
    using self = ldap_replicator;
    if (server_ && sender == server_.get())
        dispatch<&self::on_search_result, &self::on_bind_complete, &self::on_disconnected>(*this,
                                                                                           e);
}

// ---- Copying

void ldap_replicator::on_bind_complete(ldap_event_bind_complete& e) {
    if (e.result)
        return fail();
    untried_.clear();
    ldap_event_search changes = ldap_event_search::notification(notifications);
    changes.base = config_.remote_dn;
    send(*server_, std::move(changes));
    set_state(ldap_replicator_state::up);
    request_page({});
}

void ldap_replicator::request_page(std::string cookie) {
    constexpr uint32_t page_size = 100;
    send(*server_, ldap_event_search{.base = config_.remote_dn,
                                     .scope = ldap_scope::subtree,
                                     .filter = "(objectclass=*)",
                                     .context = pages,
                                     .paged = {{page_size, std::move(cookie)}}});
}

static bool is_user(const ldap_entry& entry) {
    return !is_reserved_cn(entry.value("cn"));
}

void ldap_replicator::on_search_result(ldap_event_search_result& e) {
    const bool notifications_ended = e.context == notifications && e.entries.empty();
    if (e.result || notifications_ended)
        return fail();
    server_has_users_ |= std::ranges::any_of(e.entries, is_user);
    const bool is_last_page = e.context == pages && (!e.paged || e.paged->cookie.empty());
    if (is_last_page && waits_for_users())
        return fail();
    for (const ldap_entry& entry : e.entries)
        apply(entry);
    if (is_last_page)
        complete();
    else if (e.context == pages)
        request_page(std::move(e.paged->cookie));
}

// The server may be a new or restarted PBX whose directory isn't filled yet, except for the PBX's
// own entry. If we believed it at once, our PBX would lose all its users, and end their calls. So
// ask again for five minutes.
bool ldap_replicator::waits_for_users() {
    constexpr unsigned most_answers = 30;
    const bool waits = !server_has_users_ &&
                       std::ranges::any_of(copy_->entries() | std::views::values, is_user) &&
                       ++answers_without_users_ < most_answers;
    if (!waits)
        answers_without_users_ = 0;
    return waits;
}

// Doesn't copy an entry of our own location if the server has sent this version before. After a
// lost connection it sends all entries again, which would undo what users have changed here, such
// as their call forwarding.
void ldap_replicator::copy_new_version(const ldap_entry& entry) {
    const std::string guid(entry.value("guid"));
    if (config_.own_location.empty() || config_.own_location != entry.value("loc")) {
        originals_.erase(guid); // the entry may come back unchanged
        return copy_->copy(entry);
    }
    ldap_entry version = entry;
    std::erase_if(version.attributes, [](const auto& each) { return each.name == "usn"; });
    ldap_entry& original = originals_[guid];
    const bool changed = version != original;
    original = std::move(version);
    if (changed || !copy_->find_by_guid(guid))
        copy_->copy(entry);
}

void ldap_replicator::apply(const ldap_entry& entry) {
    const std::string_view guid = entry.value("guid"), location = entry.value("loc");
    const bool wanted =
        config_.location.empty() || location.empty() || config_.location == location;
    if (wanted && !entry.is_deleted()) {
        copy_new_version(entry);
        if (state_ == ldap_replicator_state::up)
            copied_.emplace(guid);
    } else if (const ldap_entry* own = copy_->find_by_guid(guid)) {
        copy_->remove(std::string(own->value("cn")));
    }
}

void ldap_replicator::complete() {
    std::vector<std::string> surplus;
    for (const auto& [cn, entry] : copy_->entries())
        if (!copied_.contains(entry.value("guid")))
            surplus.push_back(cn);
    for (const std::string& cn : surplus)
        copy_->remove(cn);
    std::erase_if(originals_, [&](const auto& each) { return !copied_.contains(each.first); });
    copied_.clear();
    set_state(ldap_replicator_state::completed);
}

} // namespace tarv_os
