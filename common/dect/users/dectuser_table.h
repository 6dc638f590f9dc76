// The users of a DECT system, with all ways to find them.
#pragma once

#include "common/dect/users/dectuser.h"

#include <map>
#include <set>

namespace tarv_os {

// GUIDs go as four little-endian words.
struct guid_order {
    bool operator()(const guid& a, const guid& b) const;
};

// Long names are alike in both cases.
struct long_name_order {
    using is_transparent = void;
    bool operator()(std::string_view a, std::string_view b) const;
};

// Owns the users. Each name and number belongs to one of them; a hot-desking user is found by no
// number.
class dectuser_table {
public:
    using by_guid = std::map<guid, std::unique_ptr<dectuser>, guid_order>;

    // Null for none.
    dectuser* find(const guid& id) const;
    dectuser* find_cn(std::string_view long_name) const;
    dectuser* find_number(std::string_view digits) const; // exactly that one
    dectuser* find_h323(std::u16string_view name) const;

    // Those whose number begins with the digits, in the order of numbers, but no more than `most`.
    std::vector<dectuser*> with_number(std::string_view digits, size_t most = SIZE_MAX) const;
    dectuser* next_number(std::string_view digits) const; // the first that isn't less, or null
    // What pages and exports list: by the beginning of a number or of a long name, or, for an empty
    // text, all by GUID.
    std::vector<dectuser*> select(std::string_view search) const;

    // Also by an entry that is no user of the system: a new one would take its place.
    bool is_taken(std::string_view long_name) const;

    const by_guid& all() const { return users_; }
    bool has_numbers() const { return !numbers_.empty(); }

    // `fill` sets the names and the number of a user who stands in no index meanwhile. He then
    // gets no number and no H.323 name that somebody else has; a long name must be free.
    dectuser& add(std::unique_ptr<dectuser> user);
    template <class Fill>
    void change(dectuser& user, Fill fill) {
        unlist(user);
        fill(user);
        enlist(user);
    }
    std::unique_ptr<dectuser> remove(dectuser& user);

    // The long names of those who were refused what nobody has any more: their entries are to be
    // read again, in this order, as the PBX gives it to the first. Each is named once.
    std::set<std::string> take_refused();

    // Of an entry that is no user of ours; without a name it is gone.
    void note_other(const guid& id, std::string_view long_name);

private:
    struct refused_keys {
        std::string number;
        std::u16string h323;
    };
    void enlist(dectuser& user);
    void unlist(dectuser& user);

    by_guid users_;
    std::map<std::string, dectuser*, long_name_order> names_;
    std::map<std::string, dectuser*, std::less<>> numbers_;
    std::map<std::u16string, dectuser*, std::less<>> aliases_;
    std::map<guid, refused_keys> refused_;
    std::map<guid, std::string> others_;
    std::set<std::string, long_name_order> other_names_;
};

} // namespace tarv_os
