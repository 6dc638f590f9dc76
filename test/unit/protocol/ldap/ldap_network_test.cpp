#include "common/protocol/ldap/net/ldap_message.h"
#include "test/unit/rig/ldap_rig.h"
#include "test/unit/rig/memory/memory_network.h"
#include "test/unit/rig/running_time.h"

#include <ldap.h>
#include <openldap.h>
#include <sys/socket.h>
#include <unistd.h>

namespace tarv_os {

// Two devices. They share the store of this process, so their contexts have different names.
class ldap_network : public testing::Test {
protected:
    static constexpr ip_addr server_addr = ip_addr::v4(192, 0, 2, 1);
    static constexpr ip_addr client_addr = ip_addr::v4(192, 0, 2, 2);
    static constexpr char account[] = "cn=_PBX_,cn=pbx.example";

    ldap_network() {
        offer("secret");
        master.put("Anna", {{"e164", "10"}, {"pbx", "<a/>"}, {"pbx", "<b/>"}});
        master.put("Ben, jr.", {{"e164", "11"}, {"loc", "south"}});
        master.put("Cleo", {{"e164", "20"}, {"loc", "north"}});
    }
    void offer(const char* password) {
        master.tell_module(ldap_event_server_map_dn{"pbx.example", "MASTER",
                                                    password ? "_PBX_" : nullptr, password});
    }
    static ldap_event_replicator_config copy_of_master(const char* local_dn,
                                                       const char* own_location = nullptr) {
        return {.server = lib_string("%a:389", server_addr),
                .user = "_PBX_",
                .password = "secret",
                .remote_dn = "cn=MASTER",
                .local_dn = local_dn,
                .own_location = own_location};
    }
    static std::string states_heard_by(directory_user& user) {
        std::string states;
        while (!user.heard.empty())
            states.append(states.empty() ? "" : " ")
                .append(
                    ldap_replicator_state_name(user.next<ldap_event_replication_update>().state));
        return states;
    }

    no_script script;
    running_time time;
    memory_network net;
    memory_host& server_tcp = net.add_host("SERVER_TCP", server_addr);
    memory_host& server_tls = net.add_host("SERVER_TLS", server_addr);
    memory_host& client_tcp = net.add_host("CLIENT_TCP", client_addr);
    memory_host& client_tls = net.add_host("CLIENT_TLS", client_addr);
    started_directory server{"SERVER", "SERVER_TCP SERVER_TLS"};
    started_directory client{"CLIENT", "CLIENT_TCP CLIENT_TLS"};
    directory_user master{server, "MASTER"};
};

TEST_F(ldap_network, the_client_searches_a_server) {
    net.largest_piece = 1;
    directory_user user(client, {.addr = server_addr, .tls = true});
    ASSERT_EQ(user.bind(account, "secret"), 0u);
    EXPECT_EQ(client_tls.socket_count(), 1u);

    const auto found = user.search({.base = "cn=pbx.example",
                                    .filter = "(e164=1*)",
                                    .attributes = {"pbx", "", "e164"},
                                    .context = 42});
    EXPECT_EQ(found.context, 42u);
    const std::vector<ldap_entry> expected{
        {"cn=Anna,cn=MASTER", {{"e164", "10"}, {"pbx", "<a/>"}, {"pbx", "<b/>"}}},
        {"cn=Ben\\, jr.,cn=MASTER", {{"e164", "11"}}}};
    EXPECT_EQ(found.entries, expected);
    EXPECT_EQ(user.put("Eve"), 53u);

    EXPECT_EQ(user.request<ldap_event_disconnected>(ldap_event_unbind{}).reason, 0u);
    EXPECT_EQ(client_tls.socket_count(), 0u);
    EXPECT_TRUE(mem_client_count_is("ldap_session", 0));
}

TEST_F(ldap_network, only_accounts_with_the_right_password_may_bind) {
    const std::tuple<const char*, const char*, uint32_t> cases[] = {
        {account, "secret", 0},
        {account, "secre", 49},
        {"cn=_PBX_,cn=MASTER", "secret", 0},
        {account, "", 49},
        {"cn=_PBX_,cn=OTHER", "secret", 49},
        {"cn=Anna,cn=MASTER", "secret", 49},
        {"cn=MASTER", "", 49},
        {"", "", 49},
    };
    directory_user user(client, {.addr = server_addr});
    for (const auto& [dn, password, result] : cases) {
        EXPECT_EQ(user.bind(dn, password), result) << dn << ' ' << password;
        const auto found = user.search({.filter = "(cn=*)"});
        EXPECT_EQ(found.result, result);
        EXPECT_EQ(found.entries.size(), result ? 0u : 3u);
        if (!result)
            user.tell(ldap_event_search::notification(1));
    }
    master.put("Dora");
    EXPECT_TRUE(user.heard.empty()); // a refused login ends the earlier one
}

TEST_F(ldap_network, the_server_admits_only_its_current_password) {
    directory_user user(client, {.addr = server_addr}), late(client, {.addr = server_addr});
    ASSERT_EQ(user.bind(account, "secret"), 0u);
    offer("secret");
    EXPECT_EQ(user.names("(cn=a*)"), "Anna");
    offer("changed");
    EXPECT_EQ(user.next<ldap_event_disconnected>().reason, 52u);

    directory_user returned(client, {.addr = server_addr});
    ASSERT_EQ(returned.bind(account, "changed"), 0u);
    offer("");
    EXPECT_EQ(returned.next<ldap_event_disconnected>().reason, 52u);
    EXPECT_EQ(late.request<ldap_event_disconnected>(ldap_event_bind{account, "changed"}).reason,
              52u);
    EXPECT_EQ(server_tcp.socket_count() + server_tls.socket_count() + client_tcp.socket_count(),
              0u);
}

// A PBX tells its slaves its new password by replication.
TEST_F(ldap_network, a_changed_password_arrives_before_the_session_ends) {
    directory_user slave(client, "SLAVE"), replicator(client);
    replicator.tell(copy_of_master("cn=SLAVE"));
    net.is_jammed = true;
    master.put("Dora");
    master.put("_ADMIN_", {{"pwd", "changed"}});
    offer("changed");
    EXPECT_EQ(slave.entry("_ADMIN_").value("pwd"), "changed");
}

TEST_F(ldap_network, a_misbehaving_peer_leaves_no_objects) {
    for (const std::string_view bytes :
         {"GET / HTTP/1.0\r\n", "\x30\x82\x10\x01\x02", "\x30\x05"}) {
        memory_peer peer(client_tcp);
        ASSERT_TRUE(peer.connect({server_addr, ldap_port}));
        peer.write(bytes);
        if (bytes.size() == 2) {
            EXPECT_TRUE(peer.connected());
            time.pass(30 * ticks_per_second);
        }
        EXPECT_EQ(peer.read(), "");
        EXPECT_FALSE(peer.connected());
        EXPECT_TRUE(mem_client_count_is("ldap_session", 0));
    }

    memory_peer silent(server_tcp);
    silent.listen(1389);
    directory_user user(client, {.addr = server_addr, .port = 1389});
    user.tell(ldap_event_bind{account, "secret"});
    time.pass(30 * ticks_per_second);
    EXPECT_EQ(user.next<ldap_event_disconnected>().reason, 52u);
}

TEST_F(ldap_network, the_oldest_unauthenticated_connection_is_closed_at_the_limit) {
    directory_user user(client, {.addr = server_addr});
    ASSERT_EQ(user.bind(account, "secret"), 0u);
    std::list<memory_peer> unbound;
    while (unbound.size() < 4097)
        ASSERT_TRUE(unbound.emplace_back(client_tcp).connect({server_addr, ldap_port}));
    EXPECT_FALSE(unbound.front().connected());
    EXPECT_TRUE(std::next(unbound.begin())->connected());
    EXPECT_EQ(user.names("(cn=a*)"), "Anna");
}

TEST_F(ldap_network, a_replicator_copies_follows_and_catches_up) {
    for (int i = 0; i < 250; ++i)
        master.put(lib_string("user%u", i));
    directory_user slave(client, "SLAVE"), replicator(client);
    const char* people = "(!(cn=user*))";
    slave.put("Anna", {{"dn", "another"}});
    slave.put("Stale");

    replicator.tell(ldap_event_replicator_config{.server = "192.0.2.9:389",
                                                 .alt_server = lib_string("%a:636", server_addr),
                                                 .user = "_PBX_",
                                                 .password = "secret",
                                                 .remote_dn = "cn=MASTER",
                                                 .local_dn = "cn=SLAVE",
                                                 .location = "north"});
    EXPECT_EQ(states_heard_by(replicator), "Starting Up Completed");
    EXPECT_EQ(slave.names(people), "Anna,Cleo");
    EXPECT_EQ(slave.search({.filter = "(cn=user*)"}).entries.size(), 250u);
    const std::string guid(master.entry("Anna").value("guid"));
    EXPECT_EQ(slave.entry("Anna").value("guid"), guid);
    EXPECT_EQ(slave.entry("Anna").value("dn"), "");

    master.put("Anne", {{"guid", guid}});
    master.put("Ben, jr.", {{"loc", "north"}});
    master.put("Cleo", {{"loc", "south"}});
    EXPECT_EQ(slave.names(people), "Anne,Ben, jr.");
    master.remove("Ben, jr.");
    EXPECT_EQ(slave.names(people), "Anne");

    net.unplug(server_addr);
    master.remove("Anne");
    master.put("Dora");
    time.pass(10 * ticks_per_second);
    EXPECT_EQ(states_heard_by(replicator), "Down Starting Down");
    EXPECT_EQ(slave.names(people), "Anne");
    const std::string unchanged(slave.entry("user0").value("usn"));
    net.plug_in(server_addr);
    EXPECT_EQ(time.next_timer(), 10 * ticks_per_second);
    EXPECT_EQ(states_heard_by(replicator), "Starting Up Completed");
    EXPECT_EQ(slave.names(people), "Dora");
    EXPECT_EQ(slave.entry("user0").value("usn"), unchanged);

    replicator.request<ldap_event_replicator_close>(ldap_event_replicator_close{});
    for (const char* objects : {"ldap_replicator", "ldap_client_conn", "ldap_session"})
        EXPECT_TRUE(mem_client_count_is(objects, 0)) << objects;
}

TEST_F(ldap_network, a_copy_is_kept_while_a_restarted_server_fills_its_directory) {
    directory_user slave(client, "SLAVE"), replicator(client);
    replicator.tell(copy_of_master("cn=SLAVE"));
    net.unplug(server_addr);
    for (const char* name : {"Anna", "Ben, jr.", "Cleo"})
        master.remove(name);
    net.plug_in(server_addr);
    time.pass(60 * ticks_per_second);
    EXPECT_EQ(slave.names("(cn=*)"), "Anna,Ben, jr.,Cleo");

    master.put("_ADMIN_"); // a PBX writes this entry with its first password
    master.put("DECT", {{"pbx", R"(<pseudo type="dect"/>)"}}); // and a DECT master this one
    for (int restarts = 0; restarts < 2; ++restarts) {
        master.put("Anna");
        time.pass(10 * ticks_per_second);
        net.unplug(server_addr);
        master.remove("Anna");
        net.plug_in(server_addr);
        for (int tries = 0; tries < 30; ++tries) {
            EXPECT_EQ(slave.names("(cn=A*)"), "Anna");
            time.pass(10 * ticks_per_second);
        }
        EXPECT_EQ(slave.names("(cn=A*)"), "");
    }
}

TEST_F(ldap_network, a_branch_keeps_the_subscriptions_of_its_handsets) {
    directory_user branch(client, "BRANCH"), replicator(client);
    replicator.tell(copy_of_master("cn=BRANCH", "north"));
    const auto put = [](directory_user& at, const char* user, const char* handset) {
        at.put("Cleo", {{"pbx", user}, {"pbx", handset}});
    };
    const auto values = [&] { return branch.entry("Cleo").values("pbx"); };
    using strings = std::vector<std::string>;
    master.put("Cleo", {{"e164", "21"}});
    EXPECT_EQ(branch.entry("Cleo").attributes.back().value, "21"); // in the server's order
    put(master, "<user/>", "<gw name='DECT'/>");
    put(branch, "<user/>", "<gw name='DECT' subs='01'/>");
    const std::string unchanged(branch.entry("Cleo").value("usn"));
    put(master, "<user/>", "<gw name='DECT'/>");
    EXPECT_EQ(branch.entry("Cleo").value("usn"), unchanged);
    branch.put("Cleo", {{"e164", "99"}, {"auth", "cordless"}}); // only DECT masters write "auth"
    master.put("Cleo", {{"dn", "Cleo Berg"}});
    EXPECT_EQ(branch.entry("Cleo").value("e164"), "21");
    EXPECT_EQ(branch.entry("Cleo").value("auth"), "cordless");
    master.put("Cleo", {{"e164", ""}});
    EXPECT_EQ(branch.entry("Cleo").value("e164"), "");
    branch.put("Cleo", {{"e164", "99"}});
    master.put("Cleo", {{"dn", "Cleo Karg"}});
    EXPECT_EQ(branch.entry("Cleo").value("e164"), "99");
    put(master, "<user cfnr='9'/>", "<gw name='DECT'/>");
    EXPECT_EQ(values(), (strings{"<user cfnr='9'/>", "<gw name='DECT' subs='01'/>"}));
    put(master, "<user/>", "<gw name='DECT' ipei='2'/>");
    EXPECT_EQ(values(), (strings{"<user/>", "<gw name='DECT' ipei='2'/>"}));
    put(master, "<user/>", "<gw name='DECT' ipei='3'/>");
    EXPECT_EQ(values(), (strings{"<user/>", "<gw name='DECT' ipei='3'/>"}));
}

TEST_F(ldap_network, a_branch_keeps_the_settings_of_its_own_dect_system) {
    const ldap_attribute dect{"pbx", R"(<pseudo type="dect"/>)"};
    directory_user branch(client, "BRANCH"), replicator(client);
    master.put("DECT", {dect});
    master.put("DECT2", {{"pbx", "<dect/>"}, dect}); // imported from an export of the branch
    branch.put("DECT3", {dect});
    replicator.tell(copy_of_master("cn=BRANCH", "north"));
    EXPECT_EQ(branch.names("(cn=D*)"), "DECT,DECT2,DECT3");

    branch.put("DECT2", {{"pbx", "<dect ac='1234'/>"}, dect});
    net.unplug(server_addr);
    master.remove("DECT");
    net.plug_in(server_addr);
    time.pass(10 * ticks_per_second);
    EXPECT_EQ(branch.names("(cn=D*)"), "DECT2,DECT3");
    EXPECT_EQ(branch.entry("DECT2").value("pbx"), "<dect ac='1234'/>");
}

// The system's LDAP library as a client, over a pair of sockets.
class library_client {
public:
    library_client(memory_host& host, const memory_endpoint& server) : peer_(host) {
        const int version = LDAP_VERSION3;
        EXPECT_EQ(socketpair(AF_UNIX, SOCK_STREAM, 0, ends_), 0);
        EXPECT_EQ(ldap_init_fd(ends_[0], 1, nullptr, &ld), LDAP_SUCCESS);
        ldap_set_option(ld, LDAP_OPT_PROTOCOL_VERSION, &version);
        EXPECT_TRUE(peer_.connect(server));
    }
    ~library_client() {
        ldap_unbind_ext(ld, nullptr, nullptr);
        close(ends_[1]);
    }

    struct answer {
        int result = -1;
        std::string entries; // "dn: value value; "
        std::string cookie;
    };
    answer answer_to(int id, const char* attribute = "pbx") {
        std::array<char, 4096> request;
        const ssize_t n = recv(ends_[1], request.data(), request.size(), MSG_DONTWAIT);
        peer_.write({request.data(), static_cast<size_t>(std::max<ssize_t>(n, 0))});
        const std::string response = peer_.read();
        EXPECT_EQ(write(ends_[1], response.data(), response.size()), std::ssize(response));

        answer got;
        timeval patience{5, 0};
        LDAPMessage* all = nullptr;
        LDAPControl** controls = nullptr;
        if (::ldap_result(ld, id, LDAP_MSG_ALL, &patience, &all) <= 0)
            return got;
        for (auto* each = ldap_first_entry(ld, all); each; each = ldap_next_entry(ld, each))
            got.entries += describe(each, attribute);
        ldap_parse_result(ld, all, &got.result, nullptr, nullptr, nullptr, &controls, 1);
        if (LDAPControl* paged = ldap_control_find(LDAP_CONTROL_PAGEDRESULTS, controls, nullptr)) {
            berval cookie{};
            ber_int_t count;
            EXPECT_EQ(ldap_parse_pageresponse_control(ld, paged, &count, &cookie), LDAP_SUCCESS);
            got.cookie = std::string_view(cookie.bv_val, cookie.bv_len);
            ber_memfree(cookie.bv_val);
        }
        ldap_controls_free(controls);
        return got;
    }

    int bind(const char* dn, std::string password) {
        berval credentials{password.size(), password.data()};
        int id = 0;
        ldap_sasl_bind(ld, dn, LDAP_SASL_SIMPLE, &credentials, nullptr, nullptr, &id);
        return answer_to(id).result;
    }

    answer page(const char* filter, std::string sort, std::string cookie) {
        berval after{cookie.size(), cookie.data()};
        LDAPControl* controls[3] = {};
        LDAPSortKey** keys = nullptr;
        ldap_create_sort_keylist(&keys, sort.data());
        ldap_create_page_control(ld, 2, &after, 1, &controls[0]);
        ldap_create_sort_control(ld, keys, 1, &controls[1]);
        int id = 0;
        ldap_search_ext(ld, "cn=pbx.example", LDAP_SCOPE_SUBTREE, filter, nullptr, 0, controls,
                        nullptr, nullptr, 0, &id);
        ldap_control_free(controls[0]);
        ldap_control_free(controls[1]);
        ldap_free_sort_keylist(keys);
        return answer_to(id);
    }

    LDAP* ld = nullptr;

private:
    std::string describe(LDAPMessage* entry, const char* attribute) {
        char* dn = ldap_get_dn(ld, entry);
        berval** values = ldap_get_values_len(ld, entry, attribute);
        std::string line = std::string(dn) + ":";
        for (int i = 0; i < ldap_count_values_len(values); ++i)
            line.append(" ").append(values[i]->bv_val, values[i]->bv_len);
        ldap_value_free_len(values);
        ldap_memfree(dn);
        return line + "; ";
    }

    memory_peer peer_;
    int ends_[2] = {};
};

TEST_F(ldap_network, an_independent_client_binds_and_searches_page_by_page) {
    master.put("Dora", {{"e164", "05"}});
    library_client peer(client_tcp, {server_addr, ldap_port});
    const char* filter = "(&(objectClass=*)(|(cn=a*n*a)(cn=*JR.)(e164<=09))(!(loc=north)))";
    EXPECT_EQ(peer.page(filter, "e164", "").result, LDAP_INVALID_CREDENTIALS);
    EXPECT_EQ(peer.bind(account, "wrong"), LDAP_INVALID_CREDENTIALS);
    ASSERT_EQ(peer.bind(account, "secret"), LDAP_SUCCESS);

    const auto first = peer.page(filter, "e164", "");
    EXPECT_EQ(first.result, LDAP_SUCCESS);
    EXPECT_EQ(first.entries, "cn=Dora,cn=MASTER:; cn=Anna,cn=MASTER: <a/> <b/>; ");
    const auto second = peer.page(filter, "e164", first.cookie);
    EXPECT_EQ(second.entries, "cn=Ben\\, jr.,cn=MASTER:; ");
    EXPECT_EQ(second.cookie, "");

    EXPECT_EQ(peer.page(filter, "-e164", "").result, LDAP_UNAVAILABLE_CRITICAL_EXTENSION);
    int id = 0;
    ldap_delete_ext(peer.ld, "cn=Anna,cn=MASTER", nullptr, nullptr, &id);
    EXPECT_EQ(peer.answer_to(id).result, LDAP_UNWILLING_TO_PERFORM);
}

} // namespace tarv_os
