#include "common/media/stun_client.h"
#include "common/os/debug.h"
#include "common/protocol/inet/socket.h"
#include "test/unit/hex.h"
#include "test/unit/script_run.h"

using namespace tarv_os;

namespace {

// Starts a NAT discovery on the command "discover", and destroys its client on any other command.
class nat_explorer final : public tested_module {
public:
    using tested_module::tested_module;

    bool cmd(arguments words) override {
        if (text(words[0]) == "discover")
            send(*client_, stun_event_discovery{.addr = ip_addr::v4(192, 0, 2, 1), .port = 3478});
        else
            client_.reset();
        return true;
    }
    void serial_event(serial*, event& e) override {
        if (const auto* result = e.as<stun_event_discovery_result>())
            debug::printf("%s at %a:%u", stun_nat_type_name(result->nat_type), result->addr,
                          result->port);
    }

private:
    std::unique_ptr<stun_client> client_ = std::make_unique<stun_client>(
        this, "STUN_CLIENT", true, modman::find_interface<socket_provider>("NET"));
};
module_of<nat_explorer> nat_explorer_kind("test_nat_explorer");

const std::string with_socket =
    "<exe obj='kernel'><set-timer auto='true'/></exe>" + start("test_socket_provider NET") +
    start("test_nat_explorer NAT") +
    "<chk obj='NET'><create_socket ret='udp' options='SOCKET_OPTION_AUTO_RECV'/></chk>"
    "<chk obj='udp'><ev><socket_bind port='0'/></ev></chk>"
    "<chk obj='udp'><ev><socket_connect port='0'/></ev></chk>";
const std::string with_port =
    with_socket + "<exe obj='udp'><ev><socket_bind_result local_port='4096'/></ev></exe>";
const std::string discover = "<exe obj='modman'><cmd cmdline='NAT discover'/></exe>";

std::string local_addr_is(const char* addr) {
    return lib_string("<chk obj='NET'><ev><socket_get_local_addr remote_addr='192.0.2.1' "
                      "addr='%s'/></ev></chk>",
                      addr);
}

// In these tests, the GUID of test N consists of the digit N.
std::string transaction_of(int test) {
    return hex(std::string(16, static_cast<char>('0' + test)));
}

std::string request_of(int test) {
    const char* change = test == 2 || test == 3 ? "0003 0004 00000006"
                         : test == 5            ? "0003 0004 00000002"
                                                : "";
    return lib_string("<chk obj='udp'><ev><socket_sendto><data type='hex'>0001 %04x %s %s</data>"
                      "</socket_sendto></ev></chk>",
                      *change ? 8 : 0, transaction_of(test), change);
}

std::string begins(int test) {
    return lib_string("<chk obj='kernel'><create_guid ret='%s'/></chk>",
                      std::string(32, static_cast<char>('0' + test))) +
           request_of(test);
}

std::string answer(int test, const std::string& attributes, const char* type = "0101") {
    return lib_string("<exe obj='udp'><ev><socket_recvfrom_result><data type='hex'>%s %04x %s %s"
                      "</data></socket_recvfrom_result></ev></exe>",
                      type, bytes(attributes).size(), transaction_of(test), attributes);
}

std::string unanswered(int test) {
    const std::string half_a_second = "<exe obj='kernel'><next-timers within='25'/></exe>";
    std::string steps;
    for (int repeat = 0; repeat < 4; ++repeat)
        steps += half_a_second + request_of(test);
    return steps + half_a_second;
}

std::string count_is(const char* name, int count) {
    return lib_string("<exe obj='memman'><check-count name='%s' count='%u'/></exe>", name, count);
}

const std::string mapped_here = "0001 0008 0001 1000 0a000001";
const std::string mapped_outside = "0001 0008 0001 1000 c6336401";
const std::string mapped_to_other_port = "0001 0008 0001 1001 c6336401";
const std::string changed_address = "0005 0008 0001 0d97 c0000202";

const std::string asking = with_port + discover + local_addr_is("10.0.0.1") + begins(1);

} // namespace

TEST(stun_client, recognises_each_kind_of_nat) {
    const std::string direct =
        asking + answer(1, mapped_here) + local_addr_is("10.0.0.1") + begins(2);
    const std::string behind_nat = asking + answer(1, mapped_outside + changed_address) +
                                   local_addr_is("10.0.0.1") + begins(3);
    const std::string filtered = behind_nat + unanswered(3) + begins(4);
    const std::string same_mapping = filtered + answer(4, mapped_outside) + begins(5);
    const std::string strays = answer(2, mapped_here) + answer(1, mapped_here, "0111") +
                               answer(1, "0001 0008 0002 1000 0a000001") + answer(1, "0001 0008");
    const std::pair<std::string, std::string> cases[] = {
        {start("test_nat_explorer NAT") + discover, "Unknown"},
        {with_socket + discover, "Unknown"},
        {with_port + discover + local_addr_is("0.0.0.0"), "Unknown"},
        {asking + strays + unanswered(1), "Blocked"},
        {direct + answer(2, mapped_here), "Open internet"},
        {direct + unanswered(2), "Symmetric firewall"},
        {behind_nat + answer(3, mapped_outside), "Full cone NAT"},
        {filtered + answer(4, mapped_to_other_port), "Symmetric NAT"},
        {filtered + unanswered(4), "Symmetric NAT"},
        {same_mapping + answer(5, mapped_outside), "Address restricted NAT"},
        {same_mapping + unanswered(5), "Port restricted NAT"},
    };
    for (const auto& [steps, name] : cases) {
        const script_run run(steps + count_is("stun_query", 0));
        EXPECT_EQ(run.error, "") << run.report;
        expect_shown(run, name + " at 192.0.2.1:3478");
    }

    const script_run longest(same_mapping + answer(5, mapped_outside));
    expect_shown(longest, "Send Test.4 to 192.0.2.2:3479 ...");
    expect_shown(longest, "Send Test.5 to 192.0.2.1:3478 ...");
    expect_shown(longest, "STUN_DISCOVERY_RESULT (Restricted NAT)");
}

TEST(stun_client, client_and_socket_may_end_in_either_order) {
    const std::string client_ends = "<exe obj='modman'><cmd cmdline='NAT end'/></exe>";
    const std::string socket_ends = "<exe obj='udp'><ev><socket_shutdown/></ev></exe>"
                                    "<chk obj='NET'><ev><serial_close/></ev></chk>" +
                                    count_is("stun_shadow", 0) + count_is("stun_query", 0);
    expect_runs({
        {asking + client_ends + "<chk obj='udp'><ev><socket_shutdown/></ev></chk>" +
             answer(1, mapped_here) + count_is("stun_shadow", 1) + socket_ends,
         "", ""},
        {asking + socket_ends + client_ends, "", "Unknown at"},
        {with_port + socket_ends + discover, "", "Unknown at"},
    });
}

TEST(stun_classic, reads_only_a_complete_mapped_address) {
    const std::string response =
        bytes("0101 0018" + transaction_of(1) + changed_address + mapped_outside);
    for (size_t length = 0; length <= response.size(); ++length) {
        const stun_mapping found = stun_read_mapped_address(packet(response.substr(0, length)));
        EXPECT_EQ(lib_string("%a:%u", found.address, found.port),
                  length == response.size() ? "198.51.100.1:4096" : lib_string("%a:0", ip_addr{}));
    }
}
