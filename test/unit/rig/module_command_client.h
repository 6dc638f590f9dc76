// Sends commands to a module, and records the lines that its forms store.
#pragma once

#include "common/os/command_events.h"
#include "common/os/module.h"

namespace tarv_os {

struct module_command_client final : serial {
    explicit module_command_client(std::vector<std::string>& stored)
        : serial("ADMIN"), stored(stored) {}

    void serial_event(serial* sender, event& e) override {
        if (auto* result = e.as<module_event_cmd_result>()) {
            answer = result->data.str();
        } else if (auto* config = e.as<module_event_config>()) {
            stored.push_back(config->data.str());
            send(sender, module_event_config_result{config->context});
        }
    }

    std::vector<std::string>& stored;
    std::string answer;
};

} // namespace tarv_os
