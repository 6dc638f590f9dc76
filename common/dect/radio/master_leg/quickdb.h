// Occasional searches in LDAP directories, for an object that doesn't live long.
#pragma once

#include "common/os/serial_ptr.h"
#include "common/protocol/ldap/ldap_api.h"
#include "common/protocol/ldap/ldap_event.h"

#include <functional>
#include <vector>

namespace tarv_os {

class quickdb;

// A connection to one server, which binds when it is first needed. Owned by its quickdb. When the
// quickdb is deleted, the connection unbinds first, and then sends SERIAL_CLOSE to the close
// receiver, which deletes it.
class quickdb_ldap final : public serial {
public:
    MEM_CLASS(quickdb_ldap, "quickdb_ldap")

    quickdb_ldap(quickdb& owner, const ip_addr& addr, uint16_t port);

    bool is_to(const ip_addr& addr, uint16_t port) const { return addr_ == addr && port_ == port; }
    void search(const text& dn, const text& password, ldap_event_search search);
    static void close(std::unique_ptr<quickdb_ldap> connection);

private:
    void serial_event(serial* sender, event& e) override;
    void on_bind_complete(ldap_event_bind_complete&);
    void on_search_result(ldap_event_search_result& e);
    void on_disconnected(ldap_event_disconnected& e);
    bool connect(const text& dn, const text& password);

    quickdb* owner_; // null while closing
    const ip_addr addr_;
    const uint16_t port_;
    serial_ptr<ldapapi> directory_;
    serial_ptr<ldap_conn> connection_;
    bool bound_ = false;
    std::vector<ldap_event_search> waiting_; // searches to send once the connection is bound
};

class quickdb {
public:
    // Receives a search's result or failure. Context 0: a connection was lost before its bind.
    using answer = std::function<void(const ldap_event_search_result&)>;

    quickdb(const serial& owner, bool trace, answer on_result);
    quickdb(const quickdb&) = delete;
    ~quickdb(); // no more answers after this

    // `place` is an address with or without a port; empty: this device's directory. A search that
    // can't be sent gets no answer.
    struct server {
        std::string place;
        text dn;
        text password;
    };
    void search(const server& at, ldap_event_search search);

private:
    friend class quickdb_ldap;
    const serial& owner_;
    const bool trace_;
    const answer on_result_;
    std::vector<std::unique_ptr<quickdb_ldap>> connections_;
};

} // namespace tarv_os
