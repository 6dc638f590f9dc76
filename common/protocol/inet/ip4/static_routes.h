// The routes RT0 to RT3 of the configuration.
#pragma once

#include "common/protocol/inet/ip4/admin/ip_config.h"
#include "common/protocol/inet/ip4/route_table.h"

namespace tarv_os {

class static_routes {
public:
    static_routes(ip_config& config, const interface_table& interfaces, route_table& routes,
                  ip_log& log)
        : config_(config), interfaces_(interfaces), routes_(routes), log_(log) {}

    // Applies a line "rtadd"; false if the name isn't RT0 to RT3.
    bool apply(const char* name, arguments options);
    // Selects the interfaces again, because their addresses decide which one leads to a gateway.
    void interfaces_changed();

private:
    void set_up(int number);
    std::optional<int> interface_of(route_config& route, ip_alarm alarm);
    void raise(ip_alarm alarm, const char* text, const char* attribute, const std::string& value);

    ip_config& config_;
    const interface_table& interfaces_;
    route_table& routes_;
    ip_log& log_;
};

} // namespace tarv_os
