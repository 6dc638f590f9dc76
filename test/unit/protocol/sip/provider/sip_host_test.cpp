#include "common/protocol/sip/provider/sip_host.h"
#include "test/unit/protocol/sip/sip_rig.h"

#include <gtest/gtest.h>

using namespace tarv_os;

namespace {

constexpr ip_addr server(uint8_t n) {
    return ip_addr::v4(192, 0, 2, n);
}

dns_event_query_result srv_answer(const std::vector<dns_srv>& records) {
    dns_event_query_result answer;
    uint32_t ttl = 300;
    for (const dns_srv& record : records)
        answer.answer_rrs.add(dns_rr_make("_sip._udp.example.com", ttl++, record));
    return answer;
}

std::string addresses_of(const sip_host& host) {
    std::string list;
    for (size_t i = 0; i < host.addr_count(); ++i)
        list += lib_string("%a:%u%s ", host.get_addr(i).addr, host.get_addr(i).port,
                           host.is_failed(i) ? "!" : "");
    return list;
}

class sip_hosts : public testing::Test {
protected:
    sip_hosts() { cache = {}; }
    ~sip_hosts() override { cache = {}; }

    stack_kernel kernel;
    running_time time;
    sip_host_cache& cache = sip_host_cache::instance();
};

} // namespace

// If all other weights are 0, the target with a weight always comes first.
TEST_F(sip_hosts, srv_targets_are_ordered_by_priority_and_weight) {
    const struct {
        std::vector<dns_srv> records; // given as priority, weight, port and target
        const char* order;
    } cases[] = {
        {{}, ""},
        {{{10, 0, 1, "a"}, {10, 0, 1, "b"}, {10, 9, 1, "c"}, {10, 0, 1, "d"}}, "cabd"},
        {{{10, 0, 1, "a"}, {10, 9, 1, "b"}, {20, 0, 1, "c"}}, "bc"},
        {{{20, 0, 1, "a"}, {20, 9, 1, "b"}, {10, 0, 1, "c"}, {20, 0, 1, "d"}}, "cbad"},
        {{{4, 0, 1, "a"}, {4, 9, 1, "b"}, {3, 0, 1, "c"}, {2, 0, 1, "d"}, {1, 0, 1, "e"}}, "edcb"},
        {{{5, 0, 1, "a"}, {4, 0, 1, "b"}, {3, 0, 1, "c"}, {2, 0, 1, "d"}, {1, 0, 1, "e"}}, "edcb"},
        {{{1, 0, 1, ""}, {2, 0, 1, "b"}}, "b"},
        {std::vector<dns_srv>(12, {1, 0, 1, "a"}), "aaaaaaaaaa"},
    };
    for (const auto& [records, order] : cases) {
        std::string names;
        for (const sip_srv_target& target : sip_srv_order(srv_answer(records), "x").targets)
            names += target.name;
        EXPECT_EQ(names, order);
    }
    EXPECT_TRUE(cache.entries().empty()); // no answer had an address
}

TEST_F(sip_hosts, srv_answers_add_their_addresses_to_the_cache) {
    auto answer =
        srv_answer({{2, 0, 5062, "192.0.2.2"}, {1, 0, 5061, "a.example"}, {3, 0, 1, "c"}});
    answer.ar_rrs.add(dns_rr_make("A.example", 5, dns_a{server(1)}));
    // SRV records after this one are ignored.
    answer.answer_rrs.add(dns_rr_make("x", 5, dns_a{server(9)}));
    answer.answer_rrs.add(dns_rr_make("x", 5, dns_srv{0, 0, 1, "late"}));

    const sip_srv_targets found = sip_srv_order(answer, "example.com");
    EXPECT_EQ(found.ttl, 300u);
    sip_host host;
    host.set_results(found.targets, 5060, found.ttl);
    EXPECT_EQ(addresses_of(host), "192.0.2.1:5061 192.0.2.2:5062 ");

    std::string cached;
    for (const auto& entry : cache.entries())
        cached += lib_string("%s=%a:%u ", entry.name, entry.addr, entry.port);
    EXPECT_EQ(cached,
              "192.0.2.2=192.0.2.2:5062 a.example=192.0.2.1:5061 example.com=192.0.2.1:5061 ");
}

TEST_F(sip_hosts, the_cache_keeps_the_last_forty_different_entries) {
    cache.add_srv("example.com", "former.example.com", 5061);
    cache.add_srv("example.com", "proxy.example.com", 5061);
    cache.add("example.com", server(1), 5060);
    cache.add("EXAMPLE.com", server(1), 5060);
    EXPECT_EQ(cache.find_target("Example.com")->target, "proxy.example.com");
    for (uint16_t port = 1; port <= 39; ++port)
        cache.add("example.com", server(2), port);
    EXPECT_EQ(cache.find_target("example.com"), nullptr);
    EXPECT_EQ(cache.find_addr("Example.com")->addr, server(1));
    EXPECT_EQ(cache.entries().size(), 40u);
}

TEST_F(sip_hosts, only_names_are_looked_up) {
    const std::tuple<const char*, const char*, int, bool> cases[] = {
        {"proxy.example.com", "proxy.example.com", 0, true},
        {"proxy.example.com:5070", "proxy.example.com", 5070, true},
        {"192.0.2.1:5070", "192.0.2.1", 5070, false},
        {"2001:db8::1", "2001:db8::1", 0, false},
        {"[2001:db8::1]:5070", "[2001:db8::1]", 5070, false},
        {"0.0.0.0", "0.0.0.0", 0, false},
        {"", "", 0, false},
    };
    for (const auto& [configured, name, port, due] : cases) {
        sip_host host;
        host.set_text(configured);
        EXPECT_EQ(host.name, name);
        EXPECT_EQ(host.fixed_port, port) << configured;
        EXPECT_EQ(host.lookup_due(), due) << configured;
    }
}

TEST_F(sip_hosts, results_are_limited_and_expire_with_their_time_to_live) {
    sip_host host;
    host.set_text("proxy:5070");
    host.begin_lookup();
    EXPECT_FALSE(host.lookup_due());

    const sip_srv_target found[] = {{"a", server(1), 5060}, {"b"}, {"c", server(2)}};
    host.set_results(found, 5060, 0x80000000 + 60);
    host.set_failed({server(2), 5070}, true);
    EXPECT_EQ(addresses_of(host), "192.0.2.1:5070 192.0.2.2:5070! ");
    time.pass(60 * ticks_per_second);
    EXPECT_FALSE(host.lookup_due());
    time.pass(ticks_per_second);
    EXPECT_TRUE(host.lookup_due());

    for (int answer = 0; answer < 9; ++answer)
        host.set_results(found, 5060, 60);
    EXPECT_EQ(host.addr_count(), 10u);

    host.begin_lookup();
    host.set_results(found, 5060, dns_ttl_forever);
    time.pass(1000 * ticks_per_second);
    EXPECT_FALSE(host.lookup_due());
}
