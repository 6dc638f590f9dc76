#include "common/protocol/sip/transaction/sip_dialog.h"

#include "common/protocol/sip/message/sip_headers_routing.h"

#include <algorithm>

namespace tarv_os {

sip_route_set sip_build_route_set(const SIPMessage& message) {
    constexpr size_t max_routes = 20, max_contact = 255;

    sip_route_set routes;
    for (size_t line = 0; line < message.count_header(sip_header::record_route); ++line)
        for (std::string& route : SIP_Record_Route(message, line).routes)
            if (routes.size() < max_routes)
                routes.push_back(std::move(route));
    if (routes.empty())
        return routes;
    if (message.is_response())
        std::ranges::reverse(routes);

    const auto contact = sip_get_name_addr(message.header(sip_header::contact), max_contact);
    if (!str::contains(routes.front(), ";lr") && !contact.empty())
        routes.emplace_back(contact);
    return routes;
}

} // namespace tarv_os
