#include "common/protocol/inet/dns/dns_cache.h"
#include "common/protocol/inet/dns/dns_message.h"
#include "common/protocol/inet/ip4/ethernet/arp.h"
#include "common/protocol/inet/nameprep.h"
#include "test/unit/expect_has.h"
#include "test/unit/hex.h"
#include "test/unit/protocol/inet/frames.h"

#include <gtest/gtest.h>

using namespace tarv_os;

namespace {

// A DNS answer for "a.example". Compressed names can refer to "a.example" at offset 12 and to
// "example" at 14.
std::string response_with(uint16_t type, const std::string& data_in_digits) {
    const std::string data = bytes(data_in_digits);
    return bytes("0001 8180 0001 0001 0000 0000 0161 076578616d706c65 00 0001 0001") +
           bytes(lib_string("c00c %04x 0001 0000003c %04x", type, data.size())) + data;
}

class dns_module : public testing::Test, protected ip_rig {
protected:
    dns_module() {
        start_ip4("/addr 192.0.2.1 /dns 192.0.2.9");
        start("dns", "DNS0", "0 IP0 /a-name pbx.example /a-addr 192.0.2.10");
        eth0.receive(arp_frame(arp_message::request, "192.0.2.9", "192.0.2.1"));
        eth0.take();
    }
    // Answers the query that was sent last.
    void respond(std::string response, const char* from = "192.0.2.9", uint16_t port = 53) {
        for (const std::string& query : eth0.take())
            id_ = query.substr(42, 2);
        eth0.receive(udp_frame({from, "192.0.2.1"}, port, 2051, response.replace(0, 2, id_)));
    }

private:
    std::string id_;
};

} // namespace

TEST(dns_message, names_in_queries) {
    const auto question = [](const std::string& name) {
        const std::optional<packet> query = dns_encode_query(1, name, dns_type::srv, false);
        return query ? hex(query->str().substr(dns_header::size)) : "none";
    };
    EXPECT_EQ(question("a.bc"), "01610262630000210001");
    EXPECT_EQ(question("a.bc."), question("a.bc"));
    EXPECT_EQ(question("."), "0000210001");
    for (const std::string& bad : {std::string("a..b"), std::string(".a"), std::string(64, 'a')})
        EXPECT_EQ(question(bad), "none");
}

TEST(dns_message, records_in_responses) {
    const struct {
        uint16_t type;
        const char* data;
        const char* shown; // text of the record; "" if it is ignored
    } cases[] = {
        {1, "c0000209", "192.0.2.9"},
        {1, "c00002", ""},
        {28, "20010db8000000000000000000000009", "2001:db8::9"},
        {5, "0162 c00e", "\"b.example\""},
        {5, "0162 c027", ""}, // a compressed name that refers to itself
        {5, "c0ff", ""},
        {6, "c00c c00e 00000007 00000002 00000003 00000004 00000005", "serial=\"7\""},
        {6, "c00c c00e 00000007 00000002 00000003 00000004", ""},
        {15, "000a c00c", "preference=\"10\""},
        {16, "026869 0121", "hi"},
        {33, "0001 0002 13c4 0162 c00e", "port=\"5060\" target=\"b.example\""},
        {35, "0001 0002 0175 03452b73 0121 00", "regex=\"!\""},
        {35, "0001 0002 0175 09452b73", ""},
        {99, "00", ""},
    };
    for (const auto& c : cases) {
        const std::optional<dns_sections> sections =
            dns_decode_response(response_with(c.type, c.data));
        ASSERT_TRUE(sections) << c.data;
        const std::string xml = dns_rr_to_xml((*sections)[0]).value_or("damaged");
        EXPECT_TRUE(*c.shown ? str::contains(xml, c.shown) : xml.empty()) << c.data << xml;
    }
    EXPECT_FALSE(dns_decode_response(bytes("0001 8180 0001 0000 0000 0000 c00c 0001 0001")));
    EXPECT_FALSE(dns_decode_response(bytes("0001 0100 0000 0000 0000 0000")));
}

TEST(dns_cache, follows_aliases_and_forgets_in_time) {
    stack_kernel kernel;
    running_time time;
    const auto cache = std::make_unique<dns_db>(serial("DNS"));
    const auto name = [](int number) { return lib_string("n%i.example", number); };
    for (int number = 0; number < 20; ++number)
        cache->add(dns_rr_make(name(number), 10, dns_dname{dns_type::cname, name(number + 1)}));
    // This record is ignored, because n19 is an alias.
    cache->add(dns_rr_make(name(19), 10, dns_a{addr_of("192.0.2.19")}));
    cache->add(dns_rr_make(name(20), 5, dns_a{addr_of("192.0.2.20")}));
    cache->add(dns_rr_make("N20.EXAMPLE", 20, dns_a{addr_of("192.0.2.20")}));
    cache->add(dns_rr_make(name(20), 600000, dns_aaaa{addr_of("2001:db8::20")}));
    cache->add(dns_rr_make("_sip._udp.example", dns_ttl_forever, dns_srv{1, 2, 5060, name(19)}));
    EXPECT_TRUE(cache->lookup(name(0), dns_type::a).empty());
    EXPECT_EQ(cache->lookup(name(1), dns_type::a).size(), 1u);
    packet_list additional;
    EXPECT_EQ(cache->lookup("_sip._udp.example", dns_type::srv, &additional).size(), 1u);
    ASSERT_EQ(additional.size(), 2u);
    EXPECT_EQ(lib_string("%a %a", dns_rr_get_aaaa(additional[0]), dns_rr_get_a(additional[1])),
              "2001:db8::20 192.0.2.20");

    for (const size_t entries : {3, 2, 2}) {
        run_for(10 * ticks_per_second);
        EXPECT_TRUE(mem_client_count_is("dns_entry", entries));
    }
    cache->remove_static();
    EXPECT_TRUE(mem_client_count_is("dns_bucket", 1));
}

TEST(nameprep, folds_case_and_drops_ignored_characters) {
    EXPECT_EQ(nameprep(u"A\u00adß\u0100\u0101\u0390\u1e9b\u24b6\ufb00\uff21\uff5e"),
              u"ass\u0101\u0101\u03b9\u0308\u0301\u1e61\u24d0ff\uff41\uff5e");
}

TEST_F(dns_module, accepts_answers_only_from_the_server_that_it_asked) {
    tell("DNS0", dns_event_gethostbyname{"a.example", 7});
    respond(response_with(1, "c0000242"), "192.0.2.8");
    respond(response_with(1, "c0000242"), "192.0.2.9", 54);
    respond(response_with(1, "c0000242"), "0.0.0.0", 0);
    respond(response_with(5, "0162c00e"));
    respond(response_with(1, "c0000242") + std::string(500, 0));
    EXPECT_EQ(admin.received(), "");
    respond(response_with(1, "c0000205"));
    const auto& result = admin.last<dns_event_gethostbyname_result>();
    EXPECT_EQ(lib_string("%a %u", result.addr, result.context), "192.0.2.5 7");
    EXPECT_TRUE(mem_client_count_is("dns_req", 0));
}

TEST_F(dns_module, obeys_commands_of_administrators) {
    EXPECT_EQ(
        command("DNS0", "query 192.0.2.10 12"),
        "<result val=\"0\" title=\"SUCCESS\">\r\n\r\n<answer_rrs title=\"Answer Records\">\r\n" +
            *dns_rr_to_xml(std::vector{dns_rr_make("10.2.0.192.in-addr.arpa", dns_ttl_forever,
                                                   dns_dname{dns_type::ptr, "pbx.example"})}) +
            "</answer_rrs>\r\n\r\n<ns_rrs title=\"Authoritative Nameserver "
            "Records\">\r\n</ns_rrs>\r\n"
            "\r\n<ar_rrs title=\"Additional Records\">\r\n</ar_rrs>\r\n\r\n</result>\r\n");
    EXPECT_TRUE(
        command("DNS0", "xml-query /search a..b /rr-type 15").starts_with("<result val=\"17\""));
    EXPECT_TRUE(command("DNS0", "query pbx.example").starts_with("<result value=\"17\""));
    EXPECT_EQ(command("DNS0", "enum +1202"), "(no answer)");
    EXPECT_HAS(eth0.take().at(0), "\0012\0010\0012\0011\4e164\4arpa");

    EXPECT_EQ(command("DNS0", "form /a-name a%20/trace%0Areset /a-addr 192.0.2.1 /a-name b "
                              "/aaaa-name m%C3%BCller.example /aaaa-addr ::1 /op ok"),
              "ok");
    EXPECT_EQ(stored, "change DNS0 /a-name a%20/trace%0Areset /a-addr 192.0.2.1 "
                      "/aaaa-name xn--mller-kva.example /aaaa-addr ::1\nwrite\nactivate\n");
    EXPECT_EQ(command("DNS0", "form /op OK /userlevel 1"), "ok");
    EXPECT_EQ(stored, "");
    for (const bool is_admin : {false, true}) {
        tell("DNS0", module_event_login{.admin = is_admin});
        EXPECT_EQ(admin.last<module_event_login_result>().ok, is_admin);
    }

    const char* const new_line[] = {"DNS0",        "0",          "IP0",           "/aaaa-name",
                                    "pbx.example", "/aaaa-addr", "2001%3Adb8::10"};
    module::find("dns")->update(new_line, *modman::find("DNS0"));
    const std::string shown = command("DNS0", "xml-info");
    EXPECT_TRUE(shown.starts_with("<info><rrs><rr rr-type=\"28\"") && !str::contains(shown, "192"))
        << shown;
    EXPECT_EQ(command("DNS0", "cache clear"), "ok\r\n");
    EXPECT_EQ(command("DNS0", "cache print"), "");
}
