#include "common/protocol/sip/provider/sip_dns.h"

#include "common/protocol/sip/provider/sip_provider.h"

namespace tarv_os {

bool sip_dns::ask(str::view name, const sip_dns_query_context& context, bool recursion) {
    const serial* asker = context.owner.get();
    if (!asker || !resolver_.get())
        return false;
    const context_t number = ++last_query_;
    provider_.note("sip::queue_dns_event() src=%s.%u domain_name=%s caller=%x", asker->name(),
                   asker->level(), name, number);
    queries_.emplace(number, std::make_unique<sip_dns_query_context>(context));
    provider_.send(resolver_, dns_event_query(name, number, context.qtype, recursion));
    return true;
}

void sip_dns::on_result(const dns_event_query_result& answer) {
    const auto query = queries_.extract(answer.context);
    auto* asker = query ? dynamic_cast<sip_dns_asker*>(query.mapped()->owner.get()) : nullptr;
    if (asker && asker->awaits_dns())
        asker->dns_result(answer, *query.mapped());
    else
        debug::printf("sip::serial_event(DNS_QUERY_RESULT) Not found");
}

} // namespace tarv_os
