// A PBX with its web administration, and an administrator at the pages.
#pragma once

#include "common/pbx/admin/admin_entry.h"
#include "common/pbx/admin/pbx_secrets.h"
#include "test/unit/rig/pbx_rig.h"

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
};

class web_admin_client : public event_recorder<> {
public:
    // Without a user he is the administrator of the device, who at level 1 may only look.
    explicit web_admin_client(const started_pbx& at, const char* user = nullptr,
                              const char* password = nullptr, uint8_t level = 0) {
        partner = &at.pbx().own_serial();
        tell(module_event_login{.user = user ? user : "device",
                                .password = password,
                                .module = "ADMIN",
                                .admin = !user,
                                .level = level,
                                .create_session = true});
        session_ = last<module_event_login_result>().context;
    }
    ~web_admin_client() override { tell(module_event_logout{session_}); }

    bool logged_in() const { return session_; }

    std::string command(std::string_view line) { // "(none)" without an answer
        ask(packet(line));
        return answers();
    }
    // All at once, before the PBX comes to any.
    template <class Line>
    std::string commands_and_logout(std::initializer_list<Line> lines) {
        forget();
        for (const Line& line : lines)
            send(partner, module_event_cmd{.data = packet(line), .context = session_});
        tell(module_event_logout{session_});
        return answers();
    }
    std::string exported(std::string_view line) { // all pieces, with '|' between them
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
            tell(module_event_upload{.context = session_,
                                     .data = packet(text.substr(from, to - from)),
                                     .first = from == 0,
                                     .last = to == text.size()});
            from = to;
        }
        return last<module_event_upload_result>().info.str();
    }

private:
    void ask(packet line) {
        forget();
        tell(module_event_cmd{.data = std::move(line), .context = session_});
    }
    std::string answers() const {
        std::string all;
        for (const event& e : events)
            if (const auto* result = e.as<module_event_cmd_result>())
                all += result->data.str();
        return events.empty() ? "(none)" : all;
    }

    context_t session_ = 0;
};

} // namespace tarv_os
