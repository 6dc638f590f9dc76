#include "common/protocol/sip/transaction/sip_dialog.h"

#include "common/protocol/sip/message/sip_headers_dialog.h"
#include "common/protocol/sip/message/sip_headers_routing.h"
#include "common/protocol/sip/message/sip_uri.h"
#include "common/protocol/sip/transport/sip_protocol.h"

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

std::string sip_remote_target_of(const SIPMessage& response) {
    const std::string address = response.has_header(sip_header::contact)
                                    ? SIP_Contact(response).address
                                    : SIP_To(response).address;
    return std::string(sip_get_uri_with_params(address));
}

// Returns the first hop without looking up host names. If the first route has a host name, the
// request goes to the address from which the response came.
sip_destination sip_first_hop_of(const sip_route_set& routes, sip_destination source) {
    if (routes.empty())
        return source;
    const SIP_URI first(routes.front());
    if (const ip_addr addr = first.get_host_addr(); !ip_addr_is_any(addr)) {
        source.addr = addr;
        source.port = first.get_port(sip_default_port());
    }
    return source;
}

} // namespace tarv_os
