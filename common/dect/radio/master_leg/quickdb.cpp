#include "common/dect/radio/master_leg/quickdb.h"

#include "common/lib/str.h"
#include "common/os/module.h"

namespace tarv_os {

// ---- A connection

quickdb_ldap::quickdb_ldap(quickdb& owner, const ip_addr& addr, uint16_t port)
    : serial(owner.owner_, "QUICKDB_LDAP", owner.owner_.level()), owner_(&owner), addr_(addr),
      port_(port) {
    trace = owner.trace_;
}

bool quickdb_ldap::connect(const text& dn, const text& password) {
    if (!directory_)
        directory_ = modman::find_interface<ldapapi>("LDAPDIR0");
    if (directory_)
        connection_ = directory_->create_conn({.user = this,
                                               .addr = addr_,
                                               .port = port_,
                                               .name = "QUICKDB_LDIR_CONN",
                                               .trace = trace});
    if (connection_)
        send(*connection_, ldap_event_bind{.dn = dn, .password = password});
    return connection_;
}

void quickdb_ldap::search(const text& dn, const text& password, ldap_event_search search) {
    if (!connection_ && !connect(dn, password))
        return;
    if (bound_)
        send(*connection_, std::move(search));
    else
        waiting_.push_back(std::move(search));
}

void quickdb_ldap::close(std::unique_ptr<quickdb_ldap> connection) {
    if (!connection->connection_)
        return;
    quickdb_ldap& closing = *connection.release();
    closing.owner_ = nullptr;
    closing.send(*closing.connection_, ldap_event_unbind{});
}

void quickdb_ldap::serial_event(serial*, event& e) {
    dispatch<&quickdb_ldap::on_bind_complete, &quickdb_ldap::on_search_result,
             &quickdb_ldap::on_disconnected>(*this, e);
}

void quickdb_ldap::on_bind_complete(ldap_event_bind_complete&) {
    if (!owner_ || !connection_)
        return;
    bound_ = true;
    for (ldap_event_search& search : std::exchange(waiting_, {}))
        send(*connection_, std::move(search));
}

void quickdb_ldap::on_search_result(ldap_event_search_result& e) {
    if (owner_)
        owner_->on_result_(e);
}

void quickdb_ldap::on_disconnected(ldap_event_disconnected& e) {
    if (serial* closing = connection_.take(); closing && directory_)
        send(*directory_, serial_event_close{.closing = closing});
    if (!owner_)
        return send(close_receiver(), serial_event_close{.closing = this});
    if (!std::exchange(bound_, false) && e.reason)
        owner_->on_result_({.result = e.reason});
}

// ---- Searches

quickdb::quickdb(const serial& owner, bool trace, answer on_result)
    : owner_(owner), trace_(trace), on_result_(std::move(on_result)) {}

quickdb::~quickdb() {
    for (auto& connection : connections_)
        quickdb_ldap::close(std::move(connection));
}

void quickdb::search(const server& at, ldap_event_search search) {
    const std::string_view place = at.place.empty() ? std::string_view("::1") : at.place;
    const str::ip_text addr = str::to_ip(place);
    if (!addr || ip_addr_is_any(addr.address))
        return;
    const std::string_view rest = place.substr(addr.end);
    const uint16_t port =
        static_cast<uint16_t>(rest.starts_with(':') ? str::to_unsigned(rest.substr(1)) : ldap_port);

    const auto known = std::ranges::find_if(
        connections_, [&](const auto& each) { return each->is_to(addr.address, port); });
    quickdb_ldap& connection =
        known != connections_.end()
            ? **known
            : *connections_.emplace_back(std::make_unique<quickdb_ldap>(*this, addr.address, port));
    connection.search(at.dn, at.password, std::move(search));
}

} // namespace tarv_os
