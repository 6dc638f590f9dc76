// A PC whose programs reach a module through the real web server. To the programs it looks like
// that module: it accepts login, command and message events, and turns them into HTTP requests.
//
//     web_pc pc(net.add_host("PC", ip_addr::v4(192, 0, 2, 9)), box_addr, "PBX0");
//     browser anna(pc);                                          // on a websocket
//     soap_client app(pc, {.user = "app", .password = "secret"}); // a request for each command
//
// The server needs the files "websocket" and "user.soap". Commands without a login go to files
// named after them, such as "pbx-client-message".
#pragma once

#include "common/os/module.h"
#include "test/unit/rig/memory/memory_network.h"

#include <map>

namespace tarv_os {

class web_pc final : public serial {
public:
    web_pc(memory_host& host, const ip_addr& server, std::string module);
    ~web_pc() override;
    void switch_off(); // ends all connections without notice

private:
    class connection;
    struct account {
        std::string path, credentials;
        connection* websocket = nullptr; // one of connections_
    };

    void serial_event(serial* sender, event& e) override;
    void log_in(serial* client, const module_event_login& e);
    void command(serial* client, const module_event_cmd& e);
    connection& open(serial* client, std::string request);

    memory_host& host_;
    const ip_addr server_;
    const std::string module_;
    std::map<context_t, account> accounts_;
    context_t last_account_ = 0;
    std::vector<std::unique_ptr<connection>> connections_; // including those that have ended
};

} // namespace tarv_os
