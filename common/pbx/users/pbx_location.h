// A location is a PBX that serves users, and a node of the number plan.
#pragma once

#include "common/pbx/named_table.h"
#include "common/pbx/users/pbx_group.h"
#include "common/voip/party.h"

namespace tarv_os {

class pbx_user;

class pbx_location {
public:
    // Users by the digits of their numbers.
    using number_table = std::map<std::string, pbx_user*, std::less<>>;

    explicit pbx_location(std::string name) : name_(std::move(name)) {}

    const std::string& name() const { return name_; }
    named_table<pbx_group>& groups() { return groups_; }
    const named_table<pbx_group>& groups() const { return groups_; }

    // The object of type "loc" that defines the location, or null. It belongs to the node above,
    // and the escape digits lead back to that node.
    pbx_user* object() const { return object_; }
    const std::string& escape() const { return escape_; }
    void define(pbx_user* object, std::string escape);
    const pbx_location* above() const; // null if no object defines this location

    const number_table& numbers() const { return numbers_; }
    pbx_user* find_number(std::string_view digits) const;
    bool add_number(std::string_view digits, pbx_user& user); // false if the number is taken
    void remove_number(std::string_view digits);

private:
    const std::string name_;
    named_table<pbx_group> groups_;
    pbx_user* object_ = nullptr;
    std::string escape_;
    number_table numbers_;
};

} // namespace tarv_os
