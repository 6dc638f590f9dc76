#include "common/protocol/h323/gatekeeper/client_poller.h"

#include "common/protocol/h323/gatekeeper/h323_gk_user.h"
#include "common/protocol/h323/gatekeeper/h323_ras.h"

namespace tarv_os {

constexpr int client_retries = 19; // one retry a second

client_poller::client_poller(h323_ras& gatekeeper, h323_ras_client& client)
    : gatekeeper_(gatekeeper), client_(client),
      timer_(gatekeeper, client.identity.number, 0, p_timer::calls::timeoutx) {}

void client_poller::await_registration() {
    retries_ = client_retries;
    timer_.start(20 * ticks_per_second);
}

void client_poller::await_refresh() {
    retries_ = 0;
    timer_.start(client_.request().time_to_live);
}

void client_poller::poll() {
    if (!retries_)
        on_timeout();
}

void client_poller::poll_now() {
    constexpr int ten_requests_left = client_retries - 10;
    if (retries_ >= ten_requests_left)
        return;
    retries_ = ten_requests_left;
    timer_.start(1);
}

void client_poller::ask(octets command) {
    command_ = std::move(command);
    send_irq();
    retries_ = 0;
    timer_.start(ticks_per_second);
}

void client_poller::unregister() {
    retries_ = 0;
    timer_.start(ticks_per_second);
    send_urq();
}

void client_poller::send_irq() {
    request_number_ = gatekeeper_.sockets().next_number();
    client_.send(*request_number_, ras::info_request{packet(byte_view(command_)),
                                                     {client_.identity.path.local.ip,
                                                      gatekeeper_.sockets().ras_port()}});
}

void client_poller::send_urq() {
    request_number_ = gatekeeper_.sockets().next_number();
    client_.send(*request_number_,
                 ras::unregistration_request{.call_address = client_.request().call_address,
                                             .register_again = true});
}

void client_poller::on_info(uint16_t number, const ras::info_response& response) {
    if (!is_last_request(number))
        return;
    await_refresh();
    h323_gk_user* owner = client_.identity.owner;
    // The endpoint has answered the command. The answer of another vendor's device is empty.
    if (!std::exchange(command_, {}).empty() && owner)
        owner->send_bound(ras_event_non_standard_info{client_.identity.reference,
                                                      octets(response.own_data.str())});
}

void client_poller::on_timeout() {
    using enum h323_ras_client::state;
    if (client_.current_state() == registering || client_.current_state() == released)
        return;
    if (retries_ == client_retries) {
        if (client_.is_registered())
            client_.log("REGISTRATION-LOST");
        return gatekeeper_.release(client_);
    }
    client_.is_registered() ? send_irq() : send_urq();
    ++retries_;
    timer_.start(ticks_per_second);
}

} // namespace tarv_os
