// An administrator on the web pages of the DECT users. The device stores the options that the pages
// change.
#pragma once

#include "test/unit/rig/session_client.h"

namespace tarv_os {

class users_admin_client : public session_client {
public:
    // Without a user name, the client logs in as the administrator of the device.
    explicit users_admin_client(serial& module, const char* user = nullptr,
                                const char* password = nullptr)
        : session_client(module,
                         {.user = user ? user : "device", .password = password, .admin = !user}) {}

    std::vector<std::string> lines; // lines written to the configuration store

    // Sends two commands before the module handles the first. Returns both answers.
    std::string commands(std::string_view first, std::string_view second) {
        forget();
        send(partner, module_event_cmd{.data = packet(first), .context = session()});
        send(module_event_cmd{.data = packet(second), .context = session()});
        return answers();
    }
    std::string upload(uint32_t kind, std::string_view file) {
        constexpr size_t piece = 1000;
        for (size_t from = 0; from < file.size(); from += piece)
            send(module_event_upload{.kind = kind,
                                     .data = packet(file.substr(from, piece)),
                                     .first = from == 0,
                                     .last = from + piece >= file.size()});
        return last<module_event_upload_result>().info.str();
    }

private:
    void serial_event(serial* sender, event& e) override {
        if (const auto* config = e.as<module_event_config>()) {
            lines.push_back(config->data.str());
            send(*sender, module_event_config_result{config->context});
        }
        events.push_back(std::move(e));
    }
};

} // namespace tarv_os
