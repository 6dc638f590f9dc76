// The requests by which an endpoint finds its gatekeeper, registers and unregisters.
#include "common/protocol/h323/provider/h323.h"
#include "common/protocol/h323/provider/h323_signaling.h"
#include "common/protocol/h323/ras/ras_endpoint.h"

namespace tarv_os {

// False if the device has no address yet. The endpoint then soon tries again.
bool ras_endpoint::require_own_address() {
    if (!ip_addr_is_any(link_.own_address()))
        return true;
    request_.drop();
    state_ = state::waiting;
    request_.start_timer(ticks_per_second / 2);
    return false;
}

static void describe_self(const h323_settings& settings, endpoint_description& endpoint,
                          packet& aliases) {
    endpoint = settings.describe_endpoint();
    if (!settings.aliases)
        return alias_list_put_h323(aliases, kernel::get_serial_number());
    for (const alias_entry& alias : alias_list_entries(settings.aliases)) {
        if (alias.type == alias_type::e164 && alias.value.starts_with('!'))
            endpoint.prefixes.push_back(alias.value.substr(1));
        else
            alias_list_put(aliases, alias);
    }
}

void ras_endpoint::send_grq() {
    if (!require_own_address())
        return;
    ras::gatekeeper_request grq{.version = h323::h225_version(),
                                .ras_address = link_.ras_address(),
                                .gatekeeper_id = link_.gatekeeper_id(),
                                .has_password = !owner_.key().empty()};
    describe_self(owner_.settings(), grq.endpoint, grq.aliases);
    request_.send(grq);
    request_.start_timer(timing_.request_timeout);
}

// A keep-alive has all the contents of the first request, except vendor data.
void ras_endpoint::send_rrq() {
    if (!require_own_address())
        return;
    const h323_settings& settings = owner_.settings();
    ras::registration_request rrq{.version = h323::h225_version(),
                                  .call_address = link_.call_address(),
                                  .ras_address = link_.ras_address(),
                                  .gatekeeper_id = link_.gatekeeper_id(),
                                  .time_to_live = timing_.time_to_live,
                                  .keep_alive = is_registered()};
    describe_self(settings, rrq.endpoint, rrq.aliases);
    rrq.vendor = vendor_description::own(settings.product.or_null());
    if (rrq.keep_alive)
        rrq.endpoint_id = link_.endpoint_id;
    else
        rrq.own_data = vendor_block{.features = settings.features, .data = vendor_data_}.encode();
    request_.send(rrq);
    request_.start_timer(timing_.request_timeout * (device_is_starting() ? 2 : 1));
}

void ras_endpoint::send_urq() {
    request_.delay(0);
    request_.send(ras::unregistration_request{link_.call_address(), link_.endpoint_id});
    request_.start_timer(timing_.request_timeout);
}

} // namespace tarv_os
