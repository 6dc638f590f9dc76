// A PBX with its web administration, and an administrator on its pages.
#pragma once

#include "common/pbx/admin/admin_entry.h"
#include "common/pbx/admin/pbx_secrets.h"
#include "common/pbx/settings/dyn_instances.h"
#include "test/unit/rig/pbx_rig.h"
#include "test/unit/rig/session_client.h"

namespace tarv_os {

inline void start_web_admin(const started_pbx& at) {
    static constexpr const char* entity[] = {"pbx_admin", "ADMIN", "start.xml"};
    if (!at.pbx().module().cmd(entity))
        fail("the PBX has no administration");
    serial_queue_run();
}

struct web_admin_rig : pbx_rig {
    web_admin_rig() {
        set_passwords(pbx(), nullptr, {.password = "master"});
        start_web_admin(*this);
    }
    void restart() { // restarts the PBX, which then reads its directory again
        for (const char* mode : {"", "/mode master "}) {
            pbx().module().update(
                packet(pbx().instances().dyn_start_format("PBX0") + mode + "/gk-id pbx.example"));
            serial_queue_run();
        }
    }
};

class web_admin_client : public session_client {
public:
    // Without a user name, the client logs in as the device's administrator, who may only read if
    // `level` is 1.
    explicit web_admin_client(const started_pbx& at, const char* user = nullptr,
                              const char* password = nullptr, uint8_t level = 0)
        : session_client(at.pbx().own_serial(), {.user = user ? user : "device",
                                                 .password = password,
                                                 .module = "ADMIN",
                                                 .admin = !user,
                                                 .level = level}) {}

    // Sends all commands, and logs out, before the PBX handles the first command.
    template <class Line>
    std::string commands_and_logout(std::initializer_list<Line> lines) {
        forget();
        for (const Line& line : lines)
            send(partner, module_event_cmd{.data = packet(line), .context = session()});
        send(module_event_logout{session()});
        return answers();
    }
    // Returns all parts of the export, separated by '|'.
    std::string exported(std::string_view line) {
        std::string all = command(line);
        while (last<module_event_cmd_result>().more) {
            ask({});
            all += "|" + answers();
        }
        return all;
    }
    std::string upload(std::string_view text, std::vector<size_t> cuts = {}) {
        cuts.push_back(text.size());
        size_t from = 0;
        for (const size_t to : cuts) {
            send(module_event_upload{.context = session(),
                                     .data = packet(text.substr(from, to - from)),
                                     .first = from == 0,
                                     .last = to == text.size()});
            from = to;
        }
        return last<module_event_upload_result>().info.str();
    }
};

} // namespace tarv_os
