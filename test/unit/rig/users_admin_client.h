// An administrator at the pages of the DECT users, whose device stores the options of the module.
#pragma once

#include "common/os/modular.h"
#include "test/unit/rig/call_layer.h"

namespace tarv_os {

class users_admin_client : public event_recorder<> {
public:
    // Without a user he is the administrator of the device.
    explicit users_admin_client(serial& module, const char* user = nullptr,
                                const char* password = nullptr) {
        partner = &module;
        tell(module_event_login{.user = user ? user : "device",
                                .password = password,
                                .admin = !user,
                                .create_session = true});
        session_ = last<module_event_login_result>().context;
    }
    ~users_admin_client() override { tell(module_event_logout{session_}); }

    bool logged_in() const { return session_; }
    std::vector<std::string> lines; // for the configuration store

    std::string command(const std::string& line) { return commands({line}); }
    // All at once, before the module comes to any. The answers follow each other.
    std::string commands(std::initializer_list<std::string> all) {
        forget();
        for (const std::string& line : all)
            send(partner, module_event_cmd{.data = packet(line), .context = session_});
        serial_queue_run();
        std::string answers;
        for (const event& e : events)
            if (const auto* result = e.as<module_event_cmd_result>())
                answers += result->data.str();
        return answers;
    }
    std::string upload(uint32_t kind, std::string_view file) {
        constexpr size_t piece = 1000;
        for (size_t from = 0; from < file.size(); from += piece)
            tell(module_event_upload{.kind = kind,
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

    context_t session_ = 0;
};

} // namespace tarv_os
