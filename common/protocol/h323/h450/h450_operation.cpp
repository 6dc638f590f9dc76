#include "common/protocol/h323/h450/h450_operation.h"

#include <map>

namespace tarv_os::h450 {

namespace {

struct operation_table {
    operation_table();
    std::map<int, operation> by_code;
    std::multimap<const event_type*, operation_use> by_event;
};

operation_table::operation_table() {
    for (const auto service : {transfer_operations, diversion_operations, hold_and_park_operations,
                               busy_operations, message_and_name_operations, vendor_operations})
        for (const operation& listed : service()) {
            const operation& row = by_code.emplace(listed.code, listed).first->second;
            for (const message* as : {&row.invoke, &row.result})
                if (as->event_kind)
                    by_event.emplace(as->event_kind, operation_use{&row, as});
        }
}

const operation_table& the_operations() {
    static const operation_table table;
    return table;
}

} // namespace

const operation* find_operation(std::optional<int> code) {
    const auto& rows = the_operations().by_code;
    const auto found = code ? rows.find(*code) : rows.end();
    return found == rows.end() ? nullptr : &found->second;
}

std::vector<operation_use> operations_for(const event& e) {
    std::vector<operation_use> uses;
    for (auto [at, end] = the_operations().by_event.equal_range(e.type()); at != end; ++at)
        if (const message& as = *at->second.as; !as.fits || as.fits(e))
            uses.push_back(at->second);
    return uses;
}

} // namespace tarv_os::h450
