// The requests by which an endpoint finds its gatekeeper, registers and unregisters.
#include "common/protocol/h323/provider/h323.h"
#include "common/protocol/h323/provider/h323_signaling.h"
#include "common/protocol/h323/ras/ras_endpoint.h"

#include <cstdlib>

namespace tarv_os {

void ras_endpoint::request(const ras_body& body, uint16_t delay) {
    request_number_ = link_.next_number();
    request_ = link_.encode(request_number_, body);
    delay_ = delay;
    retries_ = delay + timing_.retry_count;
    if (!delay)
        link_.send(request_);
}

// The spread keeps the endpoints of a gatekeeper that comes back from asking all at once.
void ras_endpoint::repeat_request() {
    --retries_;
    if (delay_)
        --delay_;
    else
        link_.send(request_);
    const bool spread = state_ == state::discovering || state_ == state::registering;
    start_timer(timing_.request_timeout + (spread ? std::rand() % 150 : 0));
}

// Without an address of its own the device looks again soon.
bool ras_endpoint::can_be_reached() {
    if (!ip_addr_is_any(link_.own_address()))
        return true;
    request_ = {};
    state_ = state::waiting;
    start_timer(ticks_per_second / 2);
    return false;
}

void ras_endpoint::describe_self(endpoint_description& endpoint, packet& aliases) const {
    const h323_settings& settings = owner_.settings();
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
    if (!can_be_reached())
        return;
    ras::gatekeeper_request grq{.version = h323::h225_version(),
                                .ras_address = link_.ras_address(),
                                .gatekeeper_id = link_.gatekeeper_id(),
                                .has_password = !owner_.key().empty()};
    describe_self(grq.endpoint, grq.aliases);
    request(grq, delay_);
    start_timer(timing_.request_timeout);
}

// One that keeps the registration alive is a whole request too.
void ras_endpoint::send_rrq() {
    if (!can_be_reached())
        return;
    const h323_settings& settings = owner_.settings();
    ras::registration_request rrq{.version = h323::h225_version(),
                                  .call_address = link_.call_address(),
                                  .ras_address = link_.ras_address(),
                                  .gatekeeper_id = link_.gatekeeper_id(),
                                  .time_to_live = timing_.time_to_live,
                                  .keep_alive = is_registered()};
    describe_self(rrq.endpoint, rrq.aliases);
    rrq.vendor = vendor_description::own(settings.product.or_null());
    if (rrq.keep_alive)
        rrq.endpoint_id = link_.endpoint_id;
    else
        rrq.own_data = vendor_block{.features = settings.features, .data = vendor_data_}.encode();
    request(rrq, delay_);
    start_timer(timing_.request_timeout * (kernel::get_uptime() < 10 ? 2 : 1));
}

void ras_endpoint::send_urq() {
    request(ras::unregistration_request{link_.call_address(), link_.endpoint_id}, 0);
    start_timer(timing_.request_timeout);
}

} // namespace tarv_os
