// All users and objects of a PBX, and the indexes by which they are found.
#pragma once

#include "common/lib/enum_words.h"
#include "common/os/kernel.h"

#include <map>
#include <memory>
#include <ranges>
#include <set>
#include <string>
#include <vector>

namespace tarv_os {

class pbx_api;
class pbx_location;
class pbx_user;

// Objects that a running PBX creates itself.
enum class built_in : uint8_t { moh, http, conf, standby, master, active, unknown };

class user_table {
public:
    enum class index : uint8_t { h323, device, email, domain };
    // A key that only one user can have: a name in one of these indexes, or a number in a node.
    struct unique_key {
        index where{};
        std::string text;
        const pbx_location* node = nullptr; // node to which a number belongs
    };
    using key_list = std::vector<unique_key>;

    explicit user_table(pbx_api& pbx);
    ~user_table();

    // The following functions return null if there is no such user.
    pbx_user* find_user_by_cn(std::string_view cn) const;
    pbx_user* find_user_by_guid(const guid& id) const;
    pbx_user* find_user_by_h323(std::string_view name) const; // also with "@" and the System Name
    // Finds an address also with "@" and the System Name appended.
    pbx_user* find_user_by_email(std::string_view address) const;
    pbx_user* find_user_by_device(std::string_view hw) const;
    pbx_user* find_domain(std::string_view domain) const; // slave PBX registered with this domain
    pbx_user* find(built_in which) const;

    // In name order, which ignores case except between names that are otherwise equal.
    pbx_user* next_user_by_cn(std::string_view cn) const; // first user after that name
    // The user with that name, in upper or lower case, or the next user.
    pbx_user* first_user_from(std::string_view cn) const;
    pbx_user* next_user_by_h323(std::string_view name) const; // first user after that name
    auto all() const {                                        // valid until a user changes
        return by_cn_ |
               std::views::transform([](auto& named) -> pbx_user& { return *named.second; });
    }
    size_t count() const { return by_cn_.size(); }

    // Adds a user without a record. Call pbx_user::update() to supply the record.
    pbx_user& add();
    pbx_user& add(built_in which);
    // Notifies the user's holders, ends the user's calls and registrations, and deletes the user.
    void remove(pbx_user& user);
    void remove_all();

    // Called while a user is updated. Entering fails if another user has the key.
    void enter_identity(pbx_user& user);
    void leave_identity(pbx_user& user);
    bool enter(index where, std::string_view key, pbx_user& user);
    void leave(index where, std::string_view key);

    // A user who is refused a key waits for it, and gets it when its present owner gives it up.
    void await(const unique_key& key, const pbx_user& user);
    void stop_waiting(const unique_key& key, const pbx_user& user);
    bool is_awaited(const unique_key& key) const { return waiting_.contains(key); }
    void reassign_keys(const key_list& given_up);

private:
    struct without_case {
        using is_transparent = void;
        bool operator()(std::string_view a, std::string_view b) const;
    };
    struct any_case {
        std::string_view cn;
    };
    struct cn_order {
        using is_transparent = void;
        bool operator()(std::string_view a, std::string_view b) const;
        bool operator()(std::string_view a, any_case b) const;
    };
    struct key_order {
        bool operator()(const unique_key& a, const unique_key& b) const;
    };
    using name_index = std::map<std::string, pbx_user*, without_case>;

    pbx_user* find_name(index where, std::string_view name) const;
    key_list end(pbx_user& user);

    pbx_api& pbx_;
    std::map<std::string, pbx_user*, cn_order> by_cn_;
    std::map<guid, pbx_user*> by_guid_;
    std::array<name_index, enum_size<index>()> by_name_;
    std::map<unique_key, std::set<std::string>, key_order> waiting_; // cns of the users
    std::array<pbx_user*, enum_size<built_in>()> built_in_{};
    std::map<const pbx_user*, std::unique_ptr<pbx_user>> owned_;
};

} // namespace tarv_os
