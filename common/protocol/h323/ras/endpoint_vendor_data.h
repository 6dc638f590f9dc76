// Vendor data exchanged between an endpoint and its gatekeeper.
#pragma once

#include "common/protocol/h323/ras/ras_link.h"
#include "common/protocol/h323/ras/vendor_channel.h"

namespace tarv_os {

// Passes received vendor data to the call layer that uses the signaling.
class endpoint_vendor_data final : private vendor_channel::carrier {
public:
    endpoint_vendor_data(h323_signaling& owner, ras_link& link, p_timer& timer)
        : owner_(owner), link_(link), channel_(*this, timer) {}

    void begin(uint32_t features); // features granted by the gatekeeper for a new registration
    vendor_channel& channel() { return channel_; }

private:
    uint16_t next_fragment_number() override { return link_.next_number(); }
    packet encode_vendor_message(uint16_t number, packet data) override;
    void transmit(packet message) override { link_.send(std::move(message)); }
    void block_received(uint8_t command, packet block) override;
    byte_view cipher_key() override;
    std::u16string_view endpoint_id() override { return link_.endpoint_id; }

    h323_signaling& owner_;
    ras_link& link_;
    vendor_channel channel_;
    uint32_t features_ = 0;
};

} // namespace tarv_os
