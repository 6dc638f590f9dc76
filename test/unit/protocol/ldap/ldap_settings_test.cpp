// Settings of a directory server and of a replicator that change while they run.
#include "test/unit/rig/changed_settings.h"
#include "test/unit/rig/ldap_rig.h"
#include "test/unit/rig/memory/memory_network.h"
#include "test/unit/rig/running_time.h"

namespace tarv_os {
namespace {

// Two servers, and a device that copies from one of them. All share the store of this process.
struct replication_with {
    static inline const settings_options options{{"/password changed"},
                                                 {"/password changed", "/server 192.0.2.2:389",
                                                  "/server 192.0.2.1:636", "/alt 192.0.2.2:636",
                                                  "/from cn=TWO", "/location north", "/own north"}};

    explicit replication_with(const settings_lines& lines) {
        user_of_one.put("Anna", {{"loc", "north"}});
        user_of_one.put("Ben", {{"loc", "south"}});
        user_of_two.put("Cleo");
        offer(user_of_two, "TWO", "secret");
        change(lines);
    }
    ~replication_with() {
        for (const char* dn : {"cn=ONE", "cn=TWO", "cn=COPY"})
            copy.tell_module(
                ldap_event_ctl{.code = ldap_event_ctl::delete_context, .argument = dn});
    }

    bool change(settings_lines lines) {
        const auto server = lib_tokenize(lines[0].data(), 100);
        const auto replicator = lib_tokenize(lines[1].data(), 100);
        const auto value = [&](const char* option, const char* otherwise = nullptr) {
            const char* given = str::args_value(replicator.words, option);
            return given ? given : otherwise;
        };
        offer(user_of_one, "ONE", server.words.empty() ? "secret" : "changed");
        copying.tell(ldap_event_replicator_config{.server = value("/server", "192.0.2.1:389"),
                                                  .alt_server = value("/alt"),
                                                  .user = "_PBX_",
                                                  .password = value("/password", "secret"),
                                                  .remote_dn = value("/from", "cn=ONE"),
                                                  .local_dn = "cn=COPY",
                                                  .location = value("/location"),
                                                  .own_location = value("/own")});
        time.pass(20 * ticks_per_second);
        return true;
    }

    // The last copy is kept while no server can be reached.
    std::string look() {
        while (!copying.heard.empty())
            state = copying.next<ldap_event_replication_update>().state;
        const bool complete = state == ldap_replicator_state::completed;
        return ldap_replicator_state_name(state) + (complete ? ": " + copy.names() : "");
    }

private:
    static void offer(directory_user& server, const char* name, const char* password) {
        server.tell_module(ldap_event_server_map_dn{"pbx.example", name, "_PBX_", password});
    }

    no_script script;
    running_time time;
    memory_network net;
    memory_host& host1 = net.add_host("HOST1", ip_addr::v4(192, 0, 2, 1));
    memory_host& host2 = net.add_host("HOST2", ip_addr::v4(192, 0, 2, 2));
    memory_host& host3 = net.add_host("HOST3", ip_addr::v4(192, 0, 2, 3));
    started_directory one{"DIR1", "HOST1 HOST1"}, two{"DIR2", "HOST2 HOST2"},
        slave{"DIR3", "HOST3 HOST3"};
    directory_user user_of_one{one, "ONE"}, user_of_two{two, "TWO"}, copy{slave, "COPY"};
    directory_user copying{slave};
    ldap_replicator_state state = ldap_replicator_state::disabled;
};

TEST(ldap_settings, hold_at_once) {
    expect_changes_hold<replication_with>(100);
}

} // namespace
} // namespace tarv_os
