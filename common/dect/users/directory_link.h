// The connections to the PBX's directory: one reads and is notified of all changes, the other
// writes.
#pragma once

#include "common/os/callback_timer.h"
#include "common/os/serial_ptr.h"
#include "common/protocol/ldap/ldap_api.h"
#include "common/protocol/ldap/ldap_event.h"

#include <functional>
#include <map>

namespace tarv_os {

class dectuser;
struct users_context;

class directory_link {
public:
    // Called once, and never before the request returns: when the entry has been written and read
    // again, or when that has failed.
    using ended = std::function<void(bool ok)>;

    explicit directory_link(users_context& database);
    ~directory_link();

    void connect();
    bool connected() const { return writer_.get(); }
    bool has_read_secrets() const { return has_read_secrets_; } // from the entry "_ADMIN_"
    bool loaded() const { return loaded_; }                     // all entries have been read once
    bool has_more() const { return has_more_; } // part of a large directory is still unread

    void set_page_size(uint32_t entries) { page_size_ = entries; }

    void read_again(std::string_view cn); // reads an entry again, as after a change

    // Returns false if there is no connection. In that case, `then` isn't called.
    bool write(ldap_event_tarv_add_replace request, std::string cn = {}, ended then = {});
    bool remove(const dectuser& user, ended then);
    // Removes that value of "pbx" from an entry.
    void remove_value(const std::string& cn, const std::string& value);

    bool on_event(serial* sender, event& e); // false if the event isn't for this link

private:
    struct request {
        std::string cn; // entry that must be read again; empty: none
        ended then;
    };

    void on_bind_complete(ldap_event_bind_complete& e, serial* sender);
    void on_search_result(ldap_event_search_result& e, serial*);
    void on_add_replace_result(ldap_event_tarv_add_replace_result& e, serial*);
    void on_delete_result(ldap_event_delete_result& e, serial*);
    void on_modify_result(ldap_event_modify_result&, serial*) {}
    void on_disconnected(ldap_event_disconnected& e, serial* sender);

    context_t expect(std::string cn, ended then);
    void finish(context_t context, bool ok);
    void read(ldap_event_search search);
    void read_entry(std::string_view cn, context_t context);
    void read_page();
    void on_page(const ldap_event_search_result& page);
    void drop(serial_ptr<ldap_conn>& connection);

    users_context& database_;
    serial_ptr<ldapapi> directory_;
    serial_ptr<ldap_conn> reader_;
    serial_ptr<ldap_conn> writer_;
    uint32_t page_size_ = 50;
    std::string cookie_;
    callback_timer next_page_;
    bool has_more_ = false;
    bool has_read_secrets_ = false;
    bool loaded_ = false;
    std::map<context_t, request> requests_;
    context_t last_context_;
};

} // namespace tarv_os
