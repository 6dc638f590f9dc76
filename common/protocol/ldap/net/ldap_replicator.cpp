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
    const std::string name =
        ldap_context_name(config_.local_dn.empty() ? config_.remote_dn : config_.local_dn);
    copy_ = &store_.context(name);
    originals_ = &store_.context(name + "/originals");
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

// A DECT master creates and changes its system's object in the directory of its own device. The
// object has no location.
static bool is_dect_system(const ldap_entry& entry) {
    return std::ranges::count(entry.values("pbx"), R"(<pseudo type="dect"/>)");
}

static bool is_user(const ldap_entry& entry) {
    return !is_reserved_cn(entry.value("cn")) && !is_dect_system(entry);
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

// The server may be a new or restarted PBX whose directory has only the device's own entries yet.
// If we believed it at once, our PBX would lose all its users, and end their calls. So ask again
// for five minutes.
bool ldap_replicator::waits_for_users() {
    constexpr unsigned most_answers = 30;
    const bool waits = !server_has_users_ &&
                       std::ranges::any_of(copy_->entries() | std::views::values, is_user) &&
                       ++answers_without_users_ < most_answers;
    if (!waits)
        answers_without_users_ = 0;
    return waits;
}

static void remove(naming_context& from, std::string_view guid) {
    if (const ldap_entry* entry = from.find_by_guid(guid))
        from.remove(std::string(entry->value("cn")));
}

static bool are_equal(const ldap_entry& one, const ldap_entry& other) {
    const auto without_usn =
        std::views::filter([](const ldap_attribute& each) { return each.name != "usn"; });
    return std::ranges::equal(one.attributes | without_usn, other.attributes | without_usn);
}

// Values of one kind belong together: those of an attribute or, in "pbx", of one XML element. A
// user's names and devices are one kind with <user>: a name is a device unless <user> forbids it.
static std::pair<std::string_view, std::string_view> kind_of(const ldap_attribute& attribute) {
    const std::string_view name = attribute.name, value = attribute.value;
    if (name == "h323" || name == "hw-id" || value.starts_with("<device"))
        return {"pbx", "<user"};
    return {name, name == "pbx" ? value.substr(0, value.find_first_of(" />")) : ""};
}

// Changes only what the server has changed since its last version, the original. All else stays as
// it is here, such as call forwardings that users have set, and subscriptions of DECT handsets.
// If the server has a number, it always replaces the one here, because the server calls it.
static ldap_entry merge(const ldap_entry& version, const ldap_entry& original,
                        const ldap_entry& here) {
    const auto follows_server = [&](const ldap_attribute& attribute) {
        const auto same_kind = std::views::filter(
            [&](const ldap_attribute& other) { return kind_of(other) == kind_of(attribute); });
        return (attribute.name == "e164" && !version.value("e164").empty()) ||
               !std::ranges::equal(version.attributes | same_kind, original.attributes | same_kind);
    };
    ldap_entry merged;
    std::ranges::copy_if(version.attributes, std::back_inserter(merged.attributes), follows_server);
    std::ranges::copy_if(here.attributes, std::back_inserter(merged.attributes),
                         std::not_fn(follows_server));
    // The PBX expects <user> to be the first value of "pbx".
    std::ranges::stable_partition(merged.attributes, [](const ldap_attribute& attribute) {
        return kind_of(attribute).second == "<user";
    });
    return merged;
}

void ldap_replicator::copy_new_version(const ldap_entry& entry) {
    const std::string_view guid = entry.value("guid");
    if (config_.own_location.empty() ||
        (config_.own_location != entry.value("loc") && !is_dect_system(entry))) {
        remove(*originals_, guid);
        return copy_->copy(entry);
    }
    const ldap_entry* const here = copy_->find_by_guid(guid);
    const ldap_entry* const original = originals_->find_by_guid(guid);
    if (!here || !original || are_equal(*here, *original))
        copy_->copy(entry);
    else if (!are_equal(entry, *original))
        copy_->copy(merge(entry, *original, *here));
    originals_->copy(entry);
}

void ldap_replicator::apply(const ldap_entry& entry) {
    const std::string_view guid = entry.value("guid"), location = entry.value("loc");
    const bool wanted =
        config_.location.empty() || location.empty() || config_.location == location;
    if (wanted && !entry.is_deleted()) {
        copy_new_version(entry);
        if (state_ == ldap_replicator_state::up)
            copied_.emplace(guid);
    } else {
        remove(*copy_, guid);
    }
}

// The DECT system of a branch, which the server has never had. Without its object, the system would
// forget at the next restart who may subscribe.
bool ldap_replicator::is_system_of_branch(const ldap_entry& entry) const {
    return !config_.own_location.empty() && is_dect_system(entry) &&
           !originals_->find_by_guid(entry.value("guid"));
}

void ldap_replicator::complete() {
    for (naming_context* context : {copy_, originals_}) {
        std::vector<std::string> surplus;
        for (const auto& [cn, entry] : context->entries())
            if (!copied_.contains(entry.value("guid")) && !is_system_of_branch(entry))
                surplus.push_back(cn);
        for (const std::string& cn : surplus)
            context->remove(cn);
    }
    copied_.clear();
    set_state(ldap_replicator_state::completed);
}

} // namespace tarv_os
