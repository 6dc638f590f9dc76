#include "common/protocol/inet/dns_event.h"

#include "test/doubles/test_dns.h"
#include "test/script_form.h"

namespace tarv_os {

static const script_form dns_gethostbyname([](dns_event_gethostbyname& e, script_fields& f) {
    f("name", e.name);
    f("recursion", e.recursion);
});

static const script_form dns_gethostbyname_result([](dns_event_gethostbyname_result& e,
                                                     script_fields& f) {
    f("addr", e.addr);
    f("result", e.result, as::flags);
});

static const script_form dns_query([](dns_event_query& e, script_fields& f) {
    f("name", e.name);
    f("qtype", e.qtype, as::flags);
});

// Creates a DNS record for the queried name. Its data is always the four bytes of an address,
// whatever its type.
static packet answer(const script_element& record, std::string_view owner) {
    uint32_t type = 0;
    uint32_t ttl = 0;
    ip_addr addr;
    test_read_attr_flags(type, record, "code");
    test_read_attr_u32(ttl, record, "ttl");
    test_read_attr_addr(addr, record, "addr");
    return dns_rr_make(owner, ttl, static_cast<dns_type>(type), {addr.v4_bytes(), 4});
}

static const script_form dns_query_result([](dns_event_query_result& e, script_fields& f) {
    f("name", e.name);
    f("result", e.result, as::flags);
    if (f.checking())
        return;
    e.context = test_dns::take_query_context();
    if (const script_element record = f.element().child("answer_rrs"))
        e.answer_rrs.add(answer(record, e.name));
});

} // namespace tarv_os
