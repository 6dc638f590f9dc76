#include "common/protocol/h323/gatekeeper/client_vendor_data.h"

#include "common/protocol/h323/gatekeeper/h323_ras.h"
#include "common/protocol/h323/provider/h323_signaling.h"

namespace tarv_os {

client_vendor_data::client_vendor_data(h323_ras& gatekeeper, h323_ras_client& client)
    : gatekeeper_(gatekeeper), client_(client),
      timer_(gatekeeper, client.identity.number, 0, p_timer::calls::timeoutx) {}

void client_vendor_data::on_timeout() {
    if (client_.is_registered())
        channel_.send_head();
}

packet client_vendor_data::encode_vendor_message(uint16_t number, packet data) {
    return gatekeeper_.sockets().encode(number, ras::vendor_message{std::move(data)},
                                        client_.credentials());
}

void client_vendor_data::transmit(packet message) {
    gatekeeper_.sockets().send(client_.identity.path, std::move(message));
}

void client_vendor_data::block_received(uint8_t command, packet block) {
    if (h323_signaling* signaling = client_.identity.signaling)
        signaling->send_bound(
            ras_event_tarvelonics_data{client_.identity.reference, std::move(block), command});
}

byte_view client_vendor_data::cipher_key() {
    return client_.request().has(ras_feature::enciphered_data) ? byte_view(client_.login().password)
                                                               : byte_view();
}

std::u16string_view client_vendor_data::endpoint_id() {
    return client_.identity.identifier;
}

} // namespace tarv_os
