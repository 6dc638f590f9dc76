// The users of a DECT system, with all indexes for finding them.
#pragma once

#include "common/dect/users/dectuser.h"

#include <map>
#include <set>

namespace tarv_os {

// Compares GUIDs as four little-endian words.
struct guid_order {
    bool operator()(const guid& a, const guid& b) const;
};

// Compares long names without distinguishing upper and lower case.
struct long_name_order {
    using is_transparent = void;
    bool operator()(std::string_view a, std::string_view b) const;
};

// Owns the users. Each name and number belongs to one of them; hot-desk users can't be found by
// number.
class dectuser_table {
public:
    using by_guid = std::map<guid, std::unique_ptr<dectuser>, guid_order>;

    // Lookups return null if no user matches.
    dectuser* find(const guid& id) const;
    dectuser* find_cn(std::string_view long_name) const;
    dectuser* find_number(std::string_view digits) const; // the user with exactly this number
    dectuser* find_h323(std::u16string_view name) const;

    // Users whose number begins with the digits, in the order of numbers, at most `most`.
    std::vector<dectuser*> with_number(std::string_view digits, size_t most = SIZE_MAX) const;
    // User with the next number from `digits` on, or null.
    dectuser* next_number(std::string_view digits) const;
    // Selects users for pages and exports: by the beginning of a number or of a long name or, if
    // `search` is empty, all by GUID.
    std::vector<dectuser*> select(std::string_view search) const;

    // True if any directory entry has this name, even one that isn't a user of this system: a new
    // user would overwrite that entry.
    bool is_taken(std::string_view long_name) const;

    const by_guid& all() const { return users_; }
    bool has_numbers() const { return !numbers_.empty(); }

    // `fill` sets the user's names and number; the indexes are updated afterwards. A number or
    // H.323 name that another user has is refused. The long name must be free.
    dectuser& add(std::unique_ptr<dectuser> user);
    template <class Fill>
    void change(dectuser& user, Fill fill) {
        remove_from_indexes(user);
        fill(user);
        add_to_indexes(user);
    }
    std::unique_ptr<dectuser> remove(dectuser& user);

    // Returns the long names of users that were refused a number or H.323 name that is free now,
    // each only once. Their directory entries must be read again in this order: the PBX, too, gives
    // the number or name to the first of them.
    std::set<std::string> take_refused();

    // Remembers a directory entry that isn't a user of this system. An empty name means that the
    // entry was deleted.
    void remember_foreign_entry(const guid& id, std::string_view long_name);

private:
    struct refused_keys {
        std::string number;
        std::u16string h323;
    };
    void add_to_indexes(dectuser& user);
    void remove_from_indexes(dectuser& user);

    by_guid users_;
    std::map<std::string, dectuser*, long_name_order> names_;
    std::map<std::string, dectuser*, std::less<>> numbers_;
    std::map<std::u16string, dectuser*, std::less<>> aliases_;
    std::map<guid, refused_keys> refused_;
    std::map<guid, std::string> foreign_entries_;
    std::set<std::string, long_name_order> foreign_names_;
};

} // namespace tarv_os
