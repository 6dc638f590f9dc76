// Music on hold: one call to the music source feeds all calls on hold at an interface with "/moh".
#pragma once

#include "common/lib/list.h"
#include "common/relay/call/relay_context.h"

namespace tarv_os {

// The first held call is routed to the music source, and its relay is the master, to which those of
// later calls attach. Owned by the call table; closes after its channels.
class relay_moh_relay final : public serial, public list_element {
public:
    MEM_CLASS(relay_moh_relay, "relay_moh_relay")

    explicit relay_moh_relay(relay_entity& call);
    bool open_as_master(); // both return false if a channel is unavailable
    bool open_as_slave(relay_moh_relay& master);
    void close();

    serial* channel_for(const relay_connector& leg) const;
    void leg_event(relay_connector& from, event& e);
    void leg_released(const relay_connector& leg);

private:
    void serial_event(serial* sender, event& e) override;
    bool open_slave_channel(const serial& master_channel);
    coder_config music() const;
    void start_music(const relay_moh_relay& master);
    void stop_source_if_unused();
    void close_next_channel();

    relay_context& relay_;
    call_link<relay_entity> call_;
    serial_ptr<serial> master_channel_, slave_channel_;
    serial_ptr<relay_moh_relay> master_; // of a master: itself
    list<relay_moh_relay> listeners_;    // of a master: relays with a held call, including itself
    const coder_config held_coder_;
    packet source_channels_;
    bool connected_ = false;
};

bool start_music_source(relay_entity& call); // false: no channels available
bool join_music(relay_entity& call);         // false: no music source at its interface

} // namespace tarv_os
