// The commands of the module "dns": queries, a dump of the cache, and the settings form.
#pragma once

#include "common/os/config_writer.h"
#include "common/os/module.h"
#include "common/protocol/inet/dns/dns_cache.h"

namespace tarv_os {

// Runs the commands. Its DNS queries go to the module, like those of any other client. The module
// receives the results, and passes them to handle().
class dns_commands {
public:
    dns_commands(serial& module, dns_db& cache) : module_(module), cache_(cache) {}

    bool handle(serial* sender, event& e); // false if the event has nothing to do with commands

private:
    using answer = std::optional<std::string>; // null if the answer follows later

    void on_command(module_event_cmd& e, serial* sender);
    void on_config_result(module_event_config_result&, serial*);
    void on_query_result(dns_event_query_result& e, serial*);

    answer run(arguments words, serial* sender);
    answer query(str::view name, dns_type type, serial* sender);
    answer form(arguments words, serial* sender);
    std::string xml_info(arguments words) const;

    serial& module_;
    dns_db& cache_;
    config_writer writer_;
    std::map<context_t, serial_ref> askers_; // senders of commands, by the context of the query
    context_t last_query_ = 0;
};

} // namespace tarv_os
