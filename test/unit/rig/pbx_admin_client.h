// A client of a PBX's XML commands.
#pragma once

#include "test/unit/rig/pbx_rig.h"

namespace tarv_os {

class pbx_admin_client : public event_recorder<> {
public:
    // Without a user name, the client logs in as the device's administrator, who may only read if
    // `level` is 1.
    explicit pbx_admin_client(const started_pbx& at, const char* user = nullptr,
                              const char* password = nullptr, uint8_t level = 0) {
        partner = &at.pbx().own_serial();
        send(module_event_login{.user = user,
                                .password = password,
                                .addr = ip_addr::v4(192, 0, 2, 7),
                                .admin = !user,
                                .level = level,
                                .create_session = true});
        session_ = last<module_event_login_result>().context;
    }
    ~pbx_admin_client() override { send(module_event_logout{session_}); }

    bool logged_in() const { return session_; }

    // Sends a command without running the event queue, so several commands can be in progress.
    void post(std::string_view command) {
        send(partner, module_event_cmd{.data = packet(command), .context = session_});
    }
    std::string replies() { // returns the answers since the last call
        serial_queue_run();
        std::string all;
        for (const event& e : news())
            if (const auto* result = e.as<module_event_cmd_result>())
                all += result->data.str();
        return all;
    }
    std::string command(std::string_view text) {
        post(text);
        return replies();
    }

private:
    context_t session_ = 0;
};

} // namespace tarv_os
