#include "common/protocol/sip/dialog/sip_call_dialog.h"

#include "common/protocol/sip/message/sip_headers.h"
#include "common/protocol/sip/message/sip_text.h"
#include "common/protocol/sip/message/sip_uri.h"
#include "common/protocol/sip/provider/sip_port.h"

namespace tarv_os {

bool sip_call_dialog::is(const sip_dialog_key& key) const {
    return !key.call_id.empty() && call_id() == key.call_id &&
           str::contains(remote_uri(), key.remote_tag) && str::contains(local_uri(), key.local_tag);
}

void sip_call_dialog::read_parties(const SIPMessage& request) {
    dialog_.to = request.header(sip_header::from);
    dialog_.from = request.header(sip_header::to);
    begun_by_ = request.fingerprint();
}

bool sip_call_dialog::is_begun_by(const SIPMessage& request) const {
    return request.fingerprint() == begun_by_;
}

// Reads the route set of a dialog (RFC 3261, section 12.2.1.1).
sip_routing sip_call_dialog::read_routes(const SIPMessage& message) {
    using enum sip_routing;
    sip_route_set& routes = dialog_.route_set;
    routes = sip_build_route_set(message);
    if (!routes.empty() && !str::contains(routes.front(), ";lr")) {
        dialog_.request_uri = sip_get_uri_with_params(routes.front());
        routes.erase(routes.begin());
        return strict;
    }
    const std::string target = SIP_Contact(message).address;
    if (target.empty())
        return unknown;
    dialog_.request_uri = sip_get_uri_with_params(target);
    return routes.empty() ? direct : loose;
}

// Peers write the same target in different ways, and some omit its port in some messages.
static bool is_same_target(const SIP_URI& before, const SIP_URI& now, uint16_t default_port) {
    return before.user == now.user && str::equal_nocase(before.host, now.host) &&
           before.maddr == now.maddr &&
           (now.port.empty() || now.get_port(0) == before.get_port(default_port));
}

// The routes don't change during a dialog (RFC 3261, section 12.2.2). If the first route is a
// strict router, it also remains the target.
bool sip_call_dialog::update_target(const SIPMessage& reinvite, uint16_t default_port) {
    const sip_route_set& routes = dialog_.route_set;
    const bool first_router_is_strict = !routes.empty() && !str::contains(routes.back(), ";lr");
    const std::string contact = SIP_Contact(reinvite).address;
    const std::string_view moved_to = sip_get_uri_with_params(contact);
    if (moved_to.empty() || first_router_is_strict ||
        is_same_target(SIP_URI(target()), SIP_URI(moved_to), default_port))
        return false;
    dialog_.request_uri = moved_to;
    return true;
}

sip_route_set sip_call_dialog::release_routes() {
    return std::exchange(dialog_.route_set, {});
}

void sip_call_dialog::reset() {
    begun_by_ = 0;
    if (SIP_To to(dialog_.to); !to.tag.empty()) {
        to.tag.clear();
        dialog_.to = to.encode();
    }
    dialog_.route_set.clear();
}

} // namespace tarv_os
