// One call to the music feeds all calls that are held at an interface with "/moh".
#pragma once

#include "common/lib/list.h"
#include "common/relay/call/relay_context.h"

namespace tarv_os {

// The first held call is routed to the source, and its relay is the master; those of later calls
// attach to that. The call table owns it; it closes when its channels have.
class relay_moh_relay final : public serial, public list_element {
public:
    MEM_CLASS(relay_moh_relay, "relay_moh_relay")

    explicit relay_moh_relay(relay_entity& call);
    bool open_as_master(); // both are false when a channel is missing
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
    void stop_source_if_unheard();
    void close_next_channel();

    relay_context& relay_;
    call_link<relay_entity> call_;
    serial_ptr<serial> master_channel_, slave_channel_;
    serial_ptr<relay_moh_relay> master_; // of a master: itself
    list<relay_moh_relay> listeners_;    // of a master: those whose held call is there, its own too
    const coder_config held_coder_;
    packet source_channels_;
    bool connected_ = false;
};

bool start_music_source(relay_entity& call); // false when there are no channels for it
bool join_music(relay_entity& call);         // false when no source plays at its interface

} // namespace tarv_os
