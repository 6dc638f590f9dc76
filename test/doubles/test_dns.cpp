#include "test/doubles/test_dns.h"

namespace tarv_os {

static module_of<test_dns> test_dns_kind("test_dns");

static context_t query_context = 0;

context_t test_dns::take_query_context() {
    return std::exchange(query_context, 0);
}

void test_dns::matched_event(serial&, serial& sender, event& e, const script_element&) {
    const auto* query = e.as<dns_event_query>();
    if (!query)
        return;
    query_context = query->context;
    unbind();
    bind(sender, 0);
}

} // namespace tarv_os
