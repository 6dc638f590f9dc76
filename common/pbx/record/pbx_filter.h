// Number filters: which numbers a user may call or divert to.
#pragma once

#include "common/pbx/named_table.h"
#include "common/pbx/record/admin_record.h"

#include <functional>

namespace tarv_os {

class pbx_filter {
public:
    MEM_CLASS(pbx_filter, "pbx_filter")
    explicit pbx_filter(std::string name) : record_{std::move(name)} {}

    const filter_record& record() const { return record_; }
    void set(filter_record record) { record_ = std::move(record); }

private:
    filter_record record_;
};

// The filters of a PBX. One exists while it is defined, and empty while somebody holds it.
class filter_table {
public:
    using bool_finder = std::function<bool(const std::string& name)>; // a boolean object's value
    using hold = named_ref<const pbx_filter>;                         // ends before the table

    explicit filter_table(bool_finder value_of) : value_of_(std::move(value_of)) {}

    // A number that is too short to judge is allowed, so ask again with each digit. So is every
    // number where there is no filter of that name.
    bool allows(std::string_view filter, const party_number& number) const;

    hold hold_on(const std::string& name); // null for a name that no filter can have
    void define(const std::vector<filter_record>& filters); // in place of all that were

    std::vector<filter_record> records() const; // in the order of their names
    // Puts each destination in front of those that would hide it; one that can't count is dropped.
    static void add_destinations(filter_record& to, const filter_record& from);

private:
    using destination = filter_record::destination;
    enum class verdict : uint8_t { allowed, barred, no_match };
    using visits = std::vector<std::pair<const pbx_filter*, size_t>>; // with the digits left

    verdict judge(std::string_view name, std::string_view digits, visits& seen) const;
    static void add_destination(std::vector<destination>& to, const destination& added);
    bool is_on(const destination& each) const;

    bool_finder value_of_;
    named_table<pbx_filter> filters_;
    std::vector<named_ref<pbx_filter>> defined_; // and those that these go on in
};

} // namespace tarv_os
