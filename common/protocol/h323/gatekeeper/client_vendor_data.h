// Vendor data exchanged between the gatekeeper and one endpoint.
#pragma once

#include "common/protocol/h323/h225/ras_message.h"
#include "common/protocol/h323/h323_forward.h"
#include "common/protocol/h323/ras/vendor_channel.h"

namespace tarv_os {

// Passes vendor data received from the client to the client's signaling.
class client_vendor_data final : private vendor_channel::carrier {
public:
    client_vendor_data(h323_ras& gatekeeper, h323_ras_client& client);

    vendor_channel& channel() { return channel_; }
    void on_timeout();

private:
    uint16_t next_fragment_number() override {
        return last_number_ = next_ras_number(last_number_);
    }
    packet encode_vendor_message(uint16_t number, packet data) override;
    void transmit(packet message) override;
    void block_received(uint8_t command, packet block) override;
    byte_view cipher_key() override;
    std::u16string_view endpoint_id() override;

    h323_ras& gatekeeper_;
    h323_ras_client& client_;
    p_timer timer_;
    vendor_channel channel_{*this, timer_};
    uint16_t last_number_ = 0;
};

} // namespace tarv_os
