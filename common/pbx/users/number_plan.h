// Which object a number or a name reaches, and what to dial for an object.
//
// Numbers belong to nodes. A node hangs under a number in the node above, and so on up to the root.
#pragma once

#include "common/pbx/users/pbx_location.h"

namespace tarv_os {

class user_table;

struct pbx_destination {
    enum class outcome : uint8_t { unknown, incomplete, found }; // incomplete: more digits may help

    outcome result = outcome::unknown;
    pbx_user* object = nullptr; // when found
    std::string rest;           // the digits behind the object's number; only a gateway takes any
    bool by_domain = false;     // the object is the PBX that knows the name

    explicit operator bool() const { return object; }
};

class number_plan {
public:
    explicit number_plan(const user_table& users) : users_(users) {}

    // Root and local location exist from the one to the other.
    void start(std::string_view local_location);
    void stop();

    named_table<pbx_location>& locations() { return locations_; }
    pbx_location& root() const { return *root_; }
    pbx_location& local() const { return *local_; }
    bool is_local(const pbx_location& location) const { return &location == local_.get(); }

    // By the digits as they are dialled in that node; without any by the name.
    pbx_destination find(const pbx_location& node, const party_number& number,
                         const ucs2_text& name = {}) const;
    // By the number from the root: that one, or the first that doesn't sort before it, or the first
    // behind it.
    enum class search : uint8_t { exact, this_or_next, next };
    pbx_user* find_user_by_number(std::string_view digits, search how = search::exact) const;
    // The first free number of the node from these digits on that is as long; empty for none.
    static std::string new_e164(const pbx_location& node, std::string_view first);

    // The numbers of the nodes from the root down to this one, each with the separator behind it.
    // Empty when it doesn't hang under the root.
    std::string node_prefix(const pbx_location& node, std::string_view separator = {}) const;
    party_number from_root(const pbx_user& user) const;
    // What is dialled in that node, without the escape digits that lead to the nodes above.
    static party_number without_escape(party_number dialled, const pbx_location& from);
    // A number of one node, as it is dialled in another. Type and presentation stay.
    party_number as_dialled(party_number number, const pbx_location& of,
                            const pbx_location& from) const;
    party_number as_dialled(const pbx_user& called, const pbx_location& from) const;

private:
    pbx_destination find_name(const std::string& name) const;

    const user_table& users_;
    named_table<pbx_location> locations_;
    named_ref<pbx_location> root_;
    named_ref<pbx_location> local_;
};

} // namespace tarv_os
