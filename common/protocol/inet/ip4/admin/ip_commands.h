// The commands of the IPv4 stack. Those that change the configuration write lines to its store, and
// are answered once the store has accepted them.
#pragma once

#include "common/os/config_writer.h"
#include "common/os/module.h"
#include "common/protocol/inet/ip4/admin/ip_status.h"

#include <functional>

namespace tarv_os {

class ip_commands {
public:
    ip_commands(serial& stack, ip_status status) : stack_(stack), status_(status) {}

    bool handle(serial* sender, event& e); // false if the event has nothing to do with commands

private:
    struct command {
        serial* sender;
        arguments words;
        text user_level; // if set, the command may only read
    };
    using answer = std::optional<std::string>; // null if the answer follows later
    using later_answer = std::function<std::string()>;

    void on_command(module_event_cmd& e, serial* sender);
    void on_config_result(module_event_config_result&, serial*);

    answer run(const command& c);
    answer module_form(const command& c);
    answer interface_form(const command& c, const char* id);
    answer link_operation(const command& c);
    answer link_form(const command& c);
    answer write(const command& c, const std::vector<std::string>& lines, later_answer then);
    std::string change_line(str::view record, const std::string& options) const;
    bool is_last_enabled(const ethif& lan) const;

    serial& stack_;
    ip_status status_;
    config_writer writer_;
    later_answer when_written_;
};

} // namespace tarv_os
