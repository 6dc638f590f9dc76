// A client of a module's administration, in its own session.
#pragma once

#include "common/os/module.h"
#include "test/unit/rig/call_layer.h"

namespace tarv_os {

class session_client : public event_recorder<> {
public:
    session_client(serial& module, module_event_login login) {
        partner = &module;
        login.create_session = true;
        send(std::move(login));
        session_ = last<module_event_login_result>().context;
    }
    ~session_client() override { send(module_event_logout{session_}); }

    bool logged_in() const { return session_; }

    std::string command(std::string_view line) { // "(none)" if there is no answer
        ask(packet(line));
        return answers();
    }

protected:
    context_t session() const { return session_; }
    void ask(packet line) {
        forget();
        send(module_event_cmd{.data = std::move(line), .context = session_});
    }
    std::string answers() const {
        std::string all;
        for (const event& e : events)
            if (const auto* result = e.as<module_event_cmd_result>())
                all += result->data.str();
        return events.empty() ? "(none)" : all;
    }

private:
    context_t session_ = 0;
};

} // namespace tarv_os
