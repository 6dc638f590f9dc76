// The number plan: finds the object for a dialled number or name, and the number for an object.
//
// Each number belongs to a node, a part of the number plan. Nodes form a tree: a node is reached by
// dialling its own number in the node above.
#pragma once

#include "common/pbx/users/pbx_location.h"

namespace tarv_os {

class user_table;

struct pbx_destination {
    enum class outcome : uint8_t { unknown, incomplete, found }; // incomplete: more digits may help

    outcome result = outcome::unknown;
    pbx_user* object = nullptr; // null if no object was found
    std::string rest;           // digits after the object's number; only gateways take any
    bool by_domain = false;     // the object is the PBX that serves the name's domain

    explicit operator bool() const { return object; }
};

class number_plan {
public:
    explicit number_plan(const user_table& users) : users_(users) {}

    // The root and the local location exist only between start() and stop().
    void start(std::string_view local_location);
    void stop();

    named_table<pbx_location>& locations() { return locations_; }
    pbx_location& root() const { return *root_; }
    pbx_location& local() const { return *local_; }
    bool is_local(const pbx_location& location) const { return &location == local_.get(); }

    // Finds an object by the digits as dialled in that node or, without digits, by the name.
    pbx_destination find(const pbx_location& node, const party_number& number,
                         const ucs2_text& name = {}) const;
    // Finds a user by the number as dialled in the root. `how`: exactly that number, that or the
    // next one in sorting order, or only the next.
    enum class search : uint8_t { exact, this_or_next, next };
    pbx_user* find_user_by_number(std::string_view digits, search how = search::exact) const;
    // The lowest free number in the node that has as many digits as `first`, and isn't lower. Empty
    // if there is none.
    static std::string new_e164(const pbx_location& node, std::string_view first);

    // The numbers that lead from the root down to this node, each followed by the separator. Empty
    // if the node isn't below the root.
    std::string node_prefix(const pbx_location& node, std::string_view separator) const;
    // The digits that lead to this node from the root. They may also begin at the local location,
    // which find() searches, too. None if the node is below neither.
    std::optional<std::string> way_from_root(const pbx_location& node) const;
    party_number from_root(const pbx_user& user) const;
    // The number dialled in that node, without the escape digits that lead to the nodes above.
    static party_number without_escape(party_number dialled, const pbx_location& from);
    // A number of one node, as dialled in another. Keeps its type and presentation.
    party_number as_dialled(party_number number, const pbx_location& of,
                            const pbx_location& from) const;
    party_number as_dialled(const pbx_user& called, const pbx_location& from) const;
    // The number that is dialled in `from` to reach what `dialled` reaches in `in`. Unlike the
    // numbers above, `dialled` may begin with escape digits.
    party_number redialled(party_number dialled, const pbx_location& in,
                           const pbx_location& from) const;

private:
    pbx_destination find_name(const std::string& name) const;

    const user_table& users_;
    named_table<pbx_location> locations_;
    named_ref<pbx_location> root_;
    named_ref<pbx_location> local_;
};

} // namespace tarv_os
