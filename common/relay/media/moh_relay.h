// Music on hold: one call to the music source feeds all calls on hold at an interface with "/moh".
#pragma once

#include "common/lib/list.h"
#include "common/relay/call/relay_context.h"

namespace tarv_os {

// The music channels of one held call. The first call at an interface is routed to the music
// source, and its object is the master. The objects of later calls attach to the master. The call
// table owns each object until its channels have closed.
class relay_moh_relay final : public serial, public list_element {
public:
    MEM_CLASS(relay_moh_relay, "relay_moh_relay")

    explicit relay_moh_relay(relay_entity& call);
    bool open_as_master();                       // false if a channel is unavailable
    bool open_as_slave(relay_moh_relay& master); // false if a channel is unavailable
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
    serial_ptr<relay_moh_relay> master_; // a master points to itself
    // In a master: all objects whose call is on hold, which may include the master.
    list<relay_moh_relay> listeners_;
    const coder_config held_coder_;
    packet source_channels_;
    bool connected_ = false;
};

bool start_music_source(relay_entity& call); // false if no channels are available
bool join_music(relay_entity& call);         // false if no call at its interface has music yet

} // namespace tarv_os
