// A user, or another object of the PBX: his record, his place in the PBX, and his parts.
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

enum class user_kind : uint8_t { user = 1, gateway }; // a gateway takes further digits along

// A link that is null once its user has been removed.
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

// Belongs to the user_table. He may be removed by any change of the directory: who keeps a pointer
// to him for longer than one handler is a pbx_user_holder, or keeps a user_ref.
class pbx_user final : public retirable {
public:
    MEM_CLASS(pbx_user, "pbx_user")
    explicit pbx_user(pbx_api& pbx);
    ~pbx_user() override;

    pbx_api& pbx() const { return pbx_; }
    const user_record& record() const { return record_; } // and all in it: until the next change
    const std::string& cn() const { return record_.cn; }
    const std::string& display_name() const { return record_.dn.empty() ? cn() : record_.dn; }
    const user_settings& settings() const; // with what he inherits
    user_kind kind() const;
    bool is_reserved() const { return is_reserved_cn(cn()); }
    bool is_export_skipped() const;
    bool ending() const { return ending_; }
    user_ref ref() const { return user_ref(self_); }

    // From his identity: without a number or name that another had first.
    const endpoint_addr& address() const;
    party_number calling_number() const; // the one that he presents
    std::string mail_text() const;       // the H.323 name where it is one, else the first address
    pbx_location& location() const;
    pbx_location& node() const;
    pbx_pseudo_user* pseudo() const; // null for a plain user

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

    // Takes what the directory holds of him, and tells everybody whom the difference concerns.
    void update(user_record next);
    // A change that he makes himself: it is in force when this returns, and is then written.
    void rewrite(const std::function<void(user_record&)>& change);
    void template_changed();
    void state_changed(); // registrations, calls or chats

    enum class with_registrations : bool { no, yes };
    void release(with_registrations what); // his calls
    user_table::key_list end();            // for the user_table: gives the keys others wait for

private:
    struct parts;
    enum class source : bool { directory, himself };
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
