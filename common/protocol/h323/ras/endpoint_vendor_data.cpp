#include "common/protocol/h323/ras/endpoint_vendor_data.h"

#include "common/protocol/h323/provider/h323_signaling.h"

namespace tarv_os {

void endpoint_vendor_data::begin(uint32_t features) {
    features_ = features;
    channel_.drop_unsent();
    channel_.forget_received();
}

packet endpoint_vendor_data::encode_vendor_message(uint16_t number, packet data) {
    return link_.encode(number, ras::vendor_message{vendor_channel::with_identifier(
                                    link_.endpoint_id, std::move(data))});
}

void endpoint_vendor_data::block_received(uint8_t command, packet block) {
    owner_.send_bound(ras_event_tarvelonics_data{.data = std::move(block), .cmd = command});
}

byte_view endpoint_vendor_data::cipher_key() {
    return features_ & ras_feature::enciphered_data ? owner_.key().view() : byte_view();
}

} // namespace tarv_os
