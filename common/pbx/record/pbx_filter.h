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

// The filters of a PBX. A filter that is referenced but not defined exists without destinations.
class filter_table {
public:
    // Returns the value of a boolean object.
    using bool_finder = std::function<bool(const std::string& name)>;
    using filter_ref = named_ref<const pbx_filter>; // must not outlive the table

    explicit filter_table(bool_finder value_of) : value_of_(std::move(value_of)) {}

    // Returns true while the number is too short to decide, so call this again after each digit.
    // Without a filter of that name, all numbers are allowed.
    bool allows(std::string_view filter, const party_number& number) const;

    filter_ref acquire(const std::string& name);            // null if the name is invalid
    void define(const std::vector<filter_record>& filters); // replaces all definitions

    std::vector<filter_record> records() const; // sorted by name
    // Adds destinations to a filter, which uses the first that matches. So inserts each one before
    // any more general destination, and drops those that could never be used.
    static void add_destinations(filter_record& to, const filter_record& from);

private:
    using destination = filter_record::destination;
    enum class verdict : uint8_t { allowed, barred, no_match };
    // Filters already tried, and how many digits were left then.
    using visits = std::vector<std::pair<const pbx_filter*, size_t>>;

    verdict evaluate(std::string_view name, std::string_view digits, visits& seen) const;
    static void add_destination(std::vector<destination>& to, const destination& added);
    bool is_on(const destination& each) const;

    bool_finder value_of_;
    named_table<pbx_filter> filters_;
    // The defined filters, and those to which they lead.
    std::vector<named_ref<pbx_filter>> defined_;
};

} // namespace tarv_os
