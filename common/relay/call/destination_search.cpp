#include "common/relay/call/destination_search.h"

namespace tarv_os {

gk_route_result destination_search::next(const gk_route_table& routes,
                                         const gk_interface_table& interfaces,
                                         const route_trace& trace) {
    using outcome = gk_route_result::outcome;
    gk_route_request request = caller_;
    request.skip = tried_;
    bars_digits_ = false;
    gk_route_result found = find_route(routes, interfaces, request, trace);
    caller_.sending_complete = found.sending_complete;
    enblock_ = found.enblock;
    dial_timeout_ = found.dial_timeout;
    retries_stopped_ = found.final;
    if (found.is != outcome::none)
        cause_ = {};
    if (found.is == outcome::found)
        flags_ = found.map->flags;
    return found;
}

// If the number was barred before, the call was placed all the same, so the later digits don't
// matter. After a barred digit, the line would take further ones for another number.
bool destination_search::bars_digits_after(const party_number& before, const gk_route_table& routes,
                                           const gk_interface_table& interfaces) {
    const auto is_barred = [&](const party_number& number) {
        gk_route_request request = caller_;
        request.is_placed = true;
        std::string digits(number.digits());
        std::erase(digits, '#'); // the mark that has ended the number isn't sent
        request.called = with_digits(number, digits);
        return find_route(routes, interfaces, request, {}).barred;
    };
    bars_digits_ |= number_is_complete() && is_barred(caller_.called) && !is_barred(before);
    return bars_digits_;
}

void destination_search::leg_ended(const cause_ie& cause) {
    if (cause.empty())
        return;
    const bool number_counts = !has(map_flag::wrong_number_ends);
    retries_stopped_ |= !cause_in_failure_set(
        cause, number_counts ? failure_causes::all : failure_causes::not_the_number);
    cause_ = cause;
}

void destination_search::retry(retry_at where, bool number_is_complete) {
    tried_ += where == retry_at::next_destination;
    retries_stopped_ = false;
    caller_.sending_complete = number_is_complete;
}

} // namespace tarv_os
