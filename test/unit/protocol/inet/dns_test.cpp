#include "common/os/debug.h"
#include "common/os/module.h"
#include "common/protocol/inet/dns_event.h"
#include "test/unit/hex.h"
#include "test/unit/script_run.h"

using namespace tarv_os;

static std::string behind_ttl(const std::optional<std::string>& xml) {
    const std::string mark = "ttl=\"60\"";
    const size_t start = xml ? xml->find(mark) : std::string::npos;
    return start == std::string::npos ? "none" : xml->substr(start + mark.size());
}

TEST(dns_record, is_built_and_printed) {
    const struct {
        dns_data data;
        const char *hex, *attributes;
    } cases[] = {
        {dns_a{ip_addr::v4(10, 0, 0, 1)}, "0a000001", R"( address="10.0.0.1")"},
        {dns_aaaa{str::to_ip("2001:db8::1").address}, "20010db8000000000000000000000001",
         R"( ip6address="2001:db8::1")"},
        {dns_dname{dns_type::ns, "n.b"}, "036e2e62", R"( nsdname="n.b")"},
        {dns_dname{dns_type::cname, "<b>"}, "033c623e", R"( cname="&lt;b&gt;")"},
        {dns_dname{dns_type::ptr, ""}, "00", R"( ptr="")"},
        {dns_soa{"n.b", "h.b", 1, 7200, 900, 86400},
         "036e2e6203682e6201000000201c00008403000080510100",
         R"( mname="n.b" rname="h.b" serial="1" refresh="7200" retry="900" expire="86400")"},
        {dns_mx{10, "m.b"}, "0a00036d2e62", R"( preference="10" exchanger="m.b")"},
        {dns_txt{"\3abc\3d\"e"}, "080361626303642265", R"( txt="abcd&quot;e")"},
        {dns_srv{10, 20, 5060, "s.b"}, "0a001400c41303732e62",
         R"( priority="10" weight="20" port="5060" target="s.b")"},
        {dns_naptr{100, 10, "u", "E2U+sip", "!^.*$!sip:\\1@b!", ""},
         "64000a000175074532552b7369700f215e2e2a24217369703a5c31406221"
         "00",
         R"( order="100" preference="10" flags="u" services="E2U+sip")"
         R"( regex="!^.*$!sip:\1@b!" replacement="")"},
    };
    for (const auto& c : cases) {
        const packet record = dns_rr_make("b.c", 60, c.data);
        EXPECT_EQ(hex(record.str()), std::string("0300622e633c000000") + c.hex);
        EXPECT_EQ(dns_rr_get_name(record), "b.c");
        EXPECT_EQ(dns_rr_get_ttl(record), 60u);
        EXPECT_EQ(behind_ttl(dns_rr_to_xml({{record}})), std::string(c.attributes) + "/>\r\n");
    }
}

TEST(dns_record, is_printed_with_type_and_owner_in_the_order_of_the_list) {
    const packet other = dns_rr_make("a\"b", dns_ttl_forever, static_cast<dns_type>(99), {});
    const packet address = dns_rr_make("b.c", 0, dns_a{ip_addr::v4(1, 2, 3, 4)});
    EXPECT_EQ(dns_rr_to_xml({{other, address}}),
              "<rr rr-type=\"99\" rr-name=\"\" name=\"a&quot;b\" ttl=\"4294967295\"/>\r\n"
              "<rr rr-type=\"1\" rr-name=\"A\" name=\"b.c\" ttl=\"0\" address=\"1.2.3.4\"/>\r\n");
    EXPECT_EQ(dns_rr_to_xml({}), "");
    EXPECT_EQ(dns_rr_to_xml({{address, dns_rr_make("b.c", 0, dns_mx{.preference = 10})}}),
              std::nullopt);
}

TEST(dns_record, returns_its_data_only_as_its_own_type) {
    const packet srv = dns_rr_make("b.c", 60, dns_srv{10, 20, 5060, "s.b"});
    const auto found = dns_rr_get_srv(srv);
    ASSERT_TRUE(found);
    EXPECT_EQ(found->port, 5060);
    EXPECT_EQ(found->target, "s.b");
    EXPECT_FALSE(dns_rr_get_naptr(srv));
    EXPECT_FALSE(dns_rr_get_dname(srv));

    const packet without_exchange = dns_rr_make("b.c", 60, dns_mx{.preference = 10});
    EXPECT_EQ(dns_rr_get_mx(without_exchange)->preference, 10);
    EXPECT_FALSE(dns_rr_get_mx(without_exchange)->exchange);

    const packet aaaa = dns_rr_make("b.c", 60, dns_aaaa{str::to_ip("2001:db8::1").address});
    for (const packet& record : {aaaa, packet()})
        EXPECT_EQ(dns_rr_get_a(record), ip_addr{});
    EXPECT_EQ(dns_rr_get_a(dns_rr_make("b.c", 60, dns_a{})), ip_addr::v4(0, 0, 0, 0));
}

TEST(dns_record, truncated_anywhere_is_invalid) {
    for (const dns_data& data : std::vector<dns_data>{
             dns_a{}, dns_aaaa{}, dns_dname{dns_type::ns, "n.b"}, dns_soa{"n.b", "h.b"},
             dns_mx{10, "m.b"}, dns_txt{"\3abc"}, dns_srv{.target = "s.b"}, dns_naptr{}}) {
        const packet whole = dns_rr_make("b.c", 60, data);
        EXPECT_TRUE(dns_rr_to_xml({{whole}}));
        for (int length = 0; length < whole.length(); ++length) {
            packet cut = whole.copy_head(length);
            cut.set_sort_key(whole.sort_key());
            const bool is_empty_txt = whole.sort_key() == 16 && length == 10;
            EXPECT_EQ(dns_rr_to_xml({{cut}}).has_value(), is_empty_txt) << length;
        }
    }
}

TEST(dns_event, query_asks_for_the_name_of_an_address_or_a_telephone_number) {
    const struct {
        dns_type qtype;
        const char *asked, *name;
    } cases[] = {
        {dns_type::ptr, "1.2.3.4", "4.3.2.1.in-addr.arpa"},
        {dns_type::ptr, "2001:db8::1",
         "1.0.0.0.0.0.0.0.0.0.0.0.0.0.0.0.0.0.0.0.0.0.0.0.8.b.d.0.1.0.0.2.ip6.arpa"},
        {dns_type::ptr, "4.3.2.1.in-addr.arpa", "4.3.2.1.in-addr.arpa"},
        {dns_type::ptr, "::", "::"},
        {dns_type::ptr, "pbx", "pbx"},
        {dns_type::naptr, "+49(30)1234", "4.3.2.1.0.3.9.4.e164.arpa"},
        {dns_type::naptr, "5", "5"},
        {dns_type::naptr, "1.9.4.example.com", "1.9.4.example.com"},
        {dns_type::a, "1.2.3.4", "1.2.3.4"},
        {dns_type::any, "", ""},
    };
    for (const auto& c : cases)
        EXPECT_EQ(dns_event_query(c.asked, 0, c.qtype).name, c.name) << c.asked;
}

TEST(dns_event, an_address_instead_of_a_name_may_end_with_a_port) {
    for (const char* address : {"10.1.2.3", "10.1.2.3:5060", "[::ffff:10.1.2.3]:5060"})
        EXPECT_EQ(dns_ip_literal(address), ip_addr::v4(10, 1, 2, 3)) << address;
    for (const char* name : {"", "10.1.2.3.example.com", "10.1.2.3:", "10.1.2.3:sip", "pbx"})
        EXPECT_FALSE(dns_ip_literal(name)) << name;
}

TEST(dns_event, traces_show_context_and_result) {
    const struct {
        event e;
        const char* trace;
    } cases[] = {
        {dns_event_gethostbyname{.context = 0x12}, "DNS_GETHOSTBYNAME ctx=0x12 rd=1"},
        {dns_event_gethostbyname_result{ip_addr::v4(10, 0, 0, 1), dns_result::nxdomain, 0x12},
         "DNS_GETHOSTBYNAME_RESULT ctx=0x12 result=3 addr=10.0.0.1"},
        {dns_event_query("a", 0x12, dns_type::srv, false), "DNS_QUERY ctx=0x12 type=33 rd=0"},
        {dns_event_query_result{.context = 0x12, .result = dns_result::local_error},
         "DNS_QUERY_RESULT ctx=0x12 result=17"},
    };
    for (const auto& c : cases) {
        trace_text trace(100);
        c.e.trace(trace);
        EXPECT_EQ(trace.str(), c.trace);
    }
    EXPECT_STREQ(dns_result_name(dns_result::nxdomain), "NXDOMAIN/NAME ERROR");
    EXPECT_STREQ(dns_result_name(static_cast<dns_result>(6)), "");
}

namespace {

// Plays the code under test: looks up the names given by commands, and prints the results.
class directory final : public tested_module {
public:
    using tested_module::tested_module;

    bool cmd(arguments words) override {
        serial& resolver = *modman::find_interface<dns_provider>("DNS");
        for (const char* name : words.subspan(1))
            if (words[0] == std::string_view("host"))
                send(resolver, dns_event_gethostbyname{.name = name});
            else
                send(resolver, dns_event_query(name, ++queries_, dns_type::srv));
        return true;
    }
    void serial_event(serial*, event& e) override {
        if (const auto* found = e.as<dns_event_query_result>())
            for (const packet& record : found->answer_rrs)
                debug::printf("%s: query %u: %s is %a for %u seconds", name(), found->context,
                              dns_rr_get_name(record), dns_rr_get_a(record),
                              dns_rr_get_ttl(record));
        if (const auto* found = e.as<dns_event_gethostbyname_result>())
            debug::printf("%s: host %a, %s", name(), found->addr, dns_result_name(found->result));
    }

private:
    context_t queries_ = 0;
};
module_of<directory> directory_kind("test_directory");

} // namespace

TEST(dns_double, answers_the_last_sender_with_the_context_of_its_query) {
    const script_run run(R"(
        <exe obj="modman"><start cmdline="test_dns DNS"/></exe>
        <exe obj="modman"><start cmdline="test_directory A"/></exe>
        <exe obj="modman"><start cmdline="test_directory B"/></exe>

        <exe obj="modman"><cmd cmdline="A find one two"/></exe>
        <chk obj="DNS"><ev><dns_query name="one" qtype="QTYPE_SRV"/></ev></chk>
        <chk obj="DNS"><ev><dns_query/></ev></chk>
        <exe obj="DNS"><ev><dns_query_result name="two"><answer_rrs code="QTYPE_A" ttl="60" addr="10.0.0.2"/></dns_query_result></ev></exe>
        <exe obj="DNS"><ev><dns_query_result name="none"><answer_rrs code="QTYPE_A"/></dns_query_result></ev></exe>

        <exe obj="modman"><cmd cmdline="B find three"/></exe>
        <chk obj="DNS"><ev src="$>b"><dns_query name="three"/></ev></chk>
        <exe obj="DNS"><ev><dns_query_result><answer_rrs code="QTYPE_A" addr="10.0.0.3"/></dns_query_result></ev></exe>

        <exe obj="modman"><cmd cmdline="A host four"/></exe>
        <chk obj="DNS"><ev><dns_gethostbyname name="four" recursion="true"/></ev></chk>
        <exe obj="DNS"><ev dst="A"><dns_gethostbyname_result addr="10.0.0.4"/></ev></exe>
        <exe obj="DNS"><ev dst="$b"><dns_gethostbyname_result result="DNS_RES_NXDOMAIN"/></ev></exe>)");
    EXPECT_EQ(run.error, "");
    for (const char* line :
         {"A: query 2: two is 10.0.0.2 for 60 seconds", "A: query 0: none is 0.0.0.0 for 0 seconds",
          "B: query 1:  is 10.0.0.3 for 0 seconds", "A: host 10.0.0.4, SUCCESS",
          "B: host ::, NXDOMAIN/NAME ERROR"})
        expect_shown(run, line);
}

TEST(dns_double, shows_differences) {
    const std::string started = start("test_dns DNS") + start("test_directory A");
    const std::string find = started + "<exe obj='modman'><cmd cmdline='A find a'/></exe>";
    const std::string host = started + "<exe obj='modman'><cmd cmdline='A host a'/></exe>";
    expect_runs({
        {find + "<chk obj='DNS'><ev><dns_query name='A'/></ev></chk>", "event compare failed",
         "difference: name"},
        {find + "<chk obj='DNS'><ev><dns_query name='a' qtype='QTYPE_A'/></ev></chk>",
         "event compare failed", "DNS_QUERY ctx=0x1 type=33 rd=1"},
        {host + "<chk obj='DNS'><ev><dns_gethostbyname recursion='false'/></ev></chk>",
         "event compare failed", "difference: recursion"},
        {started + "<exe obj='DNS'><ev><dns_query_result/></ev></exe>", "serial not found", ""},
    });
}
