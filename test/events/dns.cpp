#include "common/protocol/inet/dns_event.h"

#include "test/script_form.h"
#include "test/test_dns.h"

namespace tarv_os {

static void fields(dns_event_gethostbyname& e, script_fields& f) {
    f("name", e.name);
    f("recursion", e.recursion);
}

static void fields(dns_event_gethostbyname_result& e, script_fields& f) {
    f("addr", e.addr);
    f("result", e.result, as::flags);
}

static void fields(dns_event_query& e, script_fields& f) {
    f("name", e.name);
    f("qtype", e.qtype, as::flags);
}

// A record of the name that was asked for. Its data are the four bytes of an address, whatever the
// type says.
static packet answer(const script_element& record, std::string_view owner) {
    uint32_t type = 0;
    uint32_t ttl = 0;
    ip_addr addr;
    test_read_attr_flags(type, record, "code");
    test_read_attr_u32(ttl, record, "ttl");
    test_read_attr_addr(addr, record, "addr");
    return dns_rr_make(owner, ttl, static_cast<dns_type>(type), {addr.v4_bytes(), 4});
}

static void fields(dns_event_query_result& e, script_fields& f) {
    f("name", e.name);
    f("result", e.result, as::flags);
    if (f.checking())
        return;
    e.context = test_dns::take_query_context();
    if (const script_element record = f.element().child("answer_rrs"))
        e.answer_rrs.add(answer(record, e.name));
}

static const script_form<dns_event_gethostbyname> gethostbyname("dns_gethostbyname", fields);
static const script_form<dns_event_gethostbyname_result>
    gethostbyname_result("dns_gethostbyname_result", fields);
static const script_form<dns_event_query> query("dns_query", fields);
static const script_form<dns_event_query_result> query_result("dns_query_result", fields);

} // namespace tarv_os
