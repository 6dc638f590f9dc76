// A DNS resolver whose answers come from the script.
#pragma once

#include "common/protocol/inet/dns_event.h"
#include "test/doubles/double.h"

namespace tarv_os {

// A DNS resolver in scripts. Results go to the sender of the last query.
class test_dns final : public module_double<dns_provider> {
public:
    explicit test_dns(arguments args) : module_double(args, "DNS") {}

    // Returns the context of the last query that a step has checked, for the result that answers
    // it. Returns 0 if there is none, or if the context has already been taken.
    static context_t take_query_context();

private:
    void matched_event(serial& receiver, serial& sender, event& e,
                       const script_element& element) override;
};

} // namespace tarv_os
