// A user, or another object of the PBX: the stored record, and the parts that act on it.
#pragma once

#include "common/os/retire.h"
#include "common/pbx/named_table.h"
#include "common/pbx/pbx_observers.h"
#include "common/pbx/record/user_record.h"
#include "common/pbx/users/user_table.h"

namespace tarv_os {

class group_peers;
class pbx_api;
class pbx_location;
class user_calls;
class user_completions;
class user_forks;
class user_identity;
class user_im;
class user_object;
class user_presence;
class user_profiles;
class user_registrations;
class user_templates;
class user_watchers;
class pbx_pseudo_user;

enum class user_kind : uint8_t { user = 1, gateway }; // a gateway also takes further digits

// A reference that becomes null when its user is removed.
class user_ref {
public:
    user_ref() = default;
    explicit user_ref(std::shared_ptr<pbx_user* const> user) : user_(std::move(user)) {}

    pbx_user* get() const { return user_ ? *user_ : nullptr; }
    pbx_user* operator->() const { return get(); }
    operator pbx_user*() const { return get(); }

private:
    std::shared_ptr<pbx_user* const> user_;
};

// Owned by the user_table. Any change of the directory may remove a user. To keep a pointer for
// longer than one handler, be a pbx_user_holder or use a user_ref.
class pbx_user final : public retirable {
public:
    MEM_CLASS(pbx_user, "pbx_user")
    explicit pbx_user(pbx_api& pbx);
    ~pbx_user() override;

    pbx_api& pbx() const { return pbx_; }
    const user_record& record() const { return record_; } // valid until the next change
    const std::string& cn() const { return record_.cn; }
    const std::string& display_name() const { return record_.dn.empty() ? cn() : record_.dn; }
    const user_settings& settings() const; // the user's own settings and the inherited ones
    user_kind kind() const;
    bool is_reserved() const { return is_reserved_cn(cn()); }
    bool is_export_skipped() const;
    bool ending() const { return ending_; }
    user_ref ref() const { return user_ref(self_); }

    // The user's number and names, except those that another user had first.
    const endpoint_addr& address() const;
    party_number calling_number() const; // the number that called parties see
    std::string mail_text() const; // H.323 name if it is an email address, or the first address
    pbx_location& location() const;
    pbx_location& node() const;
    pbx_pseudo_user* pseudo() const; // null for a plain user
    // True if clients of the user must log in at another PBX. Defined in registrar/user_login.cpp
    bool is_served_elsewhere() const;

    user_identity& identity() const;
    user_object& object() const;
    user_templates& templates() const;
    user_registrations& registrations() const;
    user_calls& calls() const;
    user_forks& forks() const;
    user_profiles& profiles() const;
    group_peers& peers() const;
    user_presence& presence() const;
    user_watchers& watchers() const;
    user_completions& completions() const;
    user_im& im() const;

    void add_holder(pbx_user_holder& holder) { holders_.add(holder); }
    void add_config_info(pbx_user_config_info& info) { config_observers_.add(info); }
    const observer_list<pbx_user_config_info>& config_observers() const {
        return config_observers_;
    }

    // Applies the record that the directory holds, and notifies all that the changes concern.
    void update(user_record next);
    void notify_unchanged(); // call this for a report that changes nothing
    // A change by the user: it takes effect at once, and is then written to the directory, even if
    // the user has made it before. `change` returns false if there is nothing to change; rewrite()
    // then does nothing and returns false, too.
    bool rewrite(const std::function<bool(user_record&)>& change);
    // Writes the settings that the user's special object has changed itself. The object is replaced
    // when the entry is read again.
    void store_object();
    // The record on which the next change builds: the latest one, in the form in which the PBX
    // writes it.
    user_record next_record() const;
    void template_changed();
    void send_profiles() const; // to the user's phones
    void state_changed(); // call this when the user's registrations, calls or chats have changed

    enum class with_registrations : bool { no, yes };
    void release(with_registrations what); // releases the user's calls
    enum class phone_calls : bool { all_others, subscriptions };
    void release_calls(context_t registration, phone_calls which); // only those of this phone
    bool talks_at(context_t registration) const;
    // Called by the user_table; returns the keys for which other users wait.
    user_table::key_list end();

private:
    struct parts;
    enum class source : bool { directory, user };
    void apply(user_record next, source from);
    void provision_all() const;

    pbx_api& pbx_;
    const std::shared_ptr<pbx_user*> self_ = std::make_shared<pbx_user*>(this);
    user_record record_;
    bool ending_ = false;
    observer_list<pbx_user_holder> holders_;
    observer_list<pbx_user_config_info> config_observers_;
    const std::unique_ptr<parts> parts_;
};

} // namespace tarv_os
