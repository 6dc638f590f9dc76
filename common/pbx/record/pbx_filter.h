// Number filters: which numbers a user may call or divert to.
#pragma once

#include "common/pbx/record/admin_record.h"

#include <functional>
#include <map>
#include <memory>

namespace tarv_os {

class pbx_filter;

// The filters of a PBX. One exists while it is defined, and empty while somebody holds it.
class filter_table {
public:
    using bool_finder = std::function<bool(const std::string& name)>; // a boolean object's value
    using hold = std::shared_ptr<const pbx_filter>;                   // may outlive the table

    explicit filter_table(bool_finder value_of) : value_of_(std::move(value_of)) {}

    // A number that is too short to judge is allowed, so ask again with each digit. So is every
    // number where there is no filter of that name.
    bool allows(std::string_view filter, const party_number& number) const;

    hold hold_on(const std::string& name); // null for a name that no filter can have
    void define(const std::vector<filter_record>& filters); // in place of all that were

    std::vector<filter_record> records() const; // in the order of their names
    // Puts each destination in front of those that would hide it; one that can't count is dropped.
    void add_destinations(filter_record& to, const filter_record& from) const;

private:
    struct walk;
    const filter_record* find(std::string_view name) const;
    std::shared_ptr<pbx_filter> make(const std::string& name);
    bool is_on(const filter_record::destination& destination) const;

    bool_finder value_of_;
    std::map<std::string, std::weak_ptr<pbx_filter>, std::less<>> filters_;
    std::vector<std::shared_ptr<pbx_filter>> defined_; // and those that these go on in
};

} // namespace tarv_os
