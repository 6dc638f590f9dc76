// The PBX's connection to its directory.
//
// The directory owns the entries. The PBX's users are copies, which change when the directory
// reports an entry: by a notification, or because it is read again after each write. A change by
// the user alone takes effect at once, before it is written.
#pragma once

#include "common/os/serial_ptr.h"
#include "common/pbx/directory/pending_changes.h"
#include "common/pbx/pbx_receiver.h"
#include "common/pbx/record/admin_record.h"

namespace tarv_os {

class pbx_user;

// One request that changes one entry, which is read again afterwards.
struct directory_write {
    event request;  // LDAP_ADD, _MODIFY, _DELETE or _TARV_ADD_REPLACE; write() sets its context
    std::string cn; // name of the entry after the write
    // The entry's new contents, if known. In a rename, the guid of the record identifies the user.
    std::optional<user_record> user;
    std::optional<admin_record> admin;
    // For a change that takes effect at once: called just before the request is sent.
    std::function<void()> take_effect;

    // If set, each is called exactly once, even if the connection ends, and never before write()
    // returns. `applied` is called when the entry has been read again.
    std::function<void(uint32_t result)> answered;
    std::function<void(bool ok)> applied;
};

class user_store final : pbx_receiver {
public:
    // `state_changed` is called when the users have been read, and when the connection has ended.
    user_store(pbx_api& pbx, std::function<void()> state_changed);
    ~user_store();

    void open();
    void close();
    bool connected() const { return connection_ && !closing_; }
    bool closed() const { return !connection_; }
    bool users_read() const { return users_read_; }

    // Returns false without a connection; then no callback is called.
    bool write(directory_write what);
    // Writes a user's own change. `take_effect` is called even if it can't be written.
    void write_own(const pbx_user& user, user_record changed,
                   const std::function<void()>& take_effect);
    void ldap_ctl(text context); // deletes the naming context of that name

    // The record on which the next change builds: while writes are under way, the one written last.
    const user_record& latest(const pbx_user& user) const;
    const user_record* latest(std::string_view cn) const; // null if no entry has or gets the name
    // The devices that a user with this record holds. A changed entry lists them all, so phones
    // that have registered under an old name of the user stay the user's phones.
    std::vector<device_record> devices_held(const user_record& by) const;
    const pending_changes& pending() const { return pending_; }
    // The PBX's own entry as last read, but with the filters and networks that hold now.
    const admin_record& admin() const { return admin_; }
    void set_limits(const admin_record& by); // these filters and networks hold at once

private:
    struct request {
        std::string entry; // its key in `pending_`
        guid id{};         // its guid, if known
        std::string old_cn;
        std::string cn; // its name after the write
        std::function<void(uint32_t)> answered;
        std::function<void(bool)> applied;
        bool always_read = false; // read the entry again even if the write has failed
        bool ok = false;
    };

    void on_event(serial* sender, event& e) override;
    void on_bind_complete(ldap_event_bind_complete& e);
    void on_search_result(ldap_event_search_result& e);
    void on_add_result(ldap_event_add_result& e);
    void on_modify_result(ldap_event_modify_result& e);
    void on_delete_result(ldap_event_delete_result& e);
    void on_add_replace_result(ldap_event_tarv_add_replace_result& e);
    void on_disconnected(ldap_event_disconnected& e);

    pbx_user* find_user(const guid& id, std::string_view cn) const;
    const pbx_user* user_of(const directory_write& what) const;
    ldap_renewal merge_of(const directory_write& what, const std::string& entry,
                          const pbx_user* user) const;
    enum class order : bool { answer_first, search_first };
    void on_written(context_t context, uint32_t result, order how);
    void read_again(context_t context);
    void finish(context_t context, const ldap_event_search_result* read);
    void handle_report(const ldap_entry& entry);
    void apply(const ldap_entry& entry);
    void remove(const guid& id, std::string_view cn);
    void send(event e);
    void drop_connection();

    pbx_api& pbx_;
    const std::function<void()> state_changed_;
    serial_ptr<serial> connection_;
    bool closing_ = false;
    bool users_read_ = false;
    context_t last_context_ = 0;
    context_t notifications_ = 0;
    context_t first_search_ = 0;
    std::vector<event> unsent_; // wait until a change has taken effect
    std::map<context_t, request> requests_;
    pending_changes pending_;
    admin_record admin_;
};

} // namespace tarv_os
