#include "common/relay/media/moh_relay.h"

#include "common/os/module.h"
#include "common/relay/media/media_relay.h"
#include "common/voip/media/channels.h"

namespace tarv_os {

static relay_moh_relay& new_moh_relay(relay_entity& call) {
    return call.relay.calls.add_helper(std::make_unique<relay_moh_relay>(call));
}

bool start_music_source(relay_entity& call) {
    constexpr uint16_t source_frame = 60;
    relay_moh_relay& made = new_moh_relay(call);
    if (!made.open_as_master()) {
        made.close();
        return false;
    }
    call.moh_relay = &made;
    call.ids.offer_music(call.incoming.at.id);
    const channel_event_unpause_done local{.channels = packet_from_type(channels_type::local)};
    call.outgoing.send_to_channel(channel_event_init{{.frame = source_frame, .setting = 0}});
    call.outgoing.send_to_channel(channel_event_unpause_done(local));
    call.relay.self.send(made.channel_for(call.outgoing), channel_event_unpause_done(local));
    return true;
}

bool join_music(relay_entity& call) {
    const relay_entity* source = call.relay.calls.music_source(call.incoming.at.id);
    if (!source || !source->moh_relay)
        return false;
    relay_moh_relay& made = new_moh_relay(call);
    if (made.open_as_slave(*source->moh_relay)) {
        call.moh_relay = &made;
        return true;
    }
    made.close();
    call.incoming.send(sig_event_rel{.cause = cause_ie::of(cause_no_circuit)});
    call.relay.records.call_event("No-Channel", call);
    return true;
}

// ---- Channels

relay_moh_relay::relay_moh_relay(relay_entity& call)
    : serial("RELAY-MOH-RELAY", call.id, false, call.relay.self.owner()), relay_(call.relay),
      call_(call.link()), held_coder_(call.incoming.media.general) {}

bool relay_moh_relay::open_slave_channel(const serial& master_channel) {
    slave_channel_ = modman::create_channel(forwarding_slave, *this, 0, "FWD-SLAVE", nullptr);
    if (slave_channel_)
        attach_forwarding(*this, *slave_channel_, master_channel);
    return slave_channel_;
}

bool relay_moh_relay::open_as_master() {
    master_channel_ = modman::create_channel(forwarding_master, *this, 0, "FWD-MASTER", nullptr);
    return open_as_slave(*this);
}

bool relay_moh_relay::open_as_slave(relay_moh_relay& master) {
    if (!master.master_channel_ || !open_slave_channel(*master.master_channel_))
        return false;
    master_ = &master;
    master.listeners_.put_tail(*this);
    if (master.connected_)
        start_music(master);
    return true;
}

serial* relay_moh_relay::channel_for(const relay_connector& leg) const {
    return leg.is_incoming() ? slave_channel_ : master_channel_;
}

void relay_moh_relay::close() {
    call_ = {};
    list_element::remove();
    close_next_channel();
}

// Closes the slave channel before the master channel to which it is attached.
void relay_moh_relay::close_next_channel() {
    if (!slave_channel_ && !master_channel_)
        send(relay_.self, serial_event_close{this});
    else if (!call_)
        send(slave_channel_ ? *slave_channel_ : *master_channel_, channel_event_disconnect{});
}

void relay_moh_relay::serial_event(serial* sender, event& e) {
    const bool of_master = sender == master_channel_;
    if (!of_master && sender != slave_channel_)
        return;
    if (e.is<ph_event_deactivate>()) {
        send(modman::manager(),
             serial_event_close{(of_master ? master_channel_ : slave_channel_).take()});
        close_next_channel();
    } else if (of_master && e.is<channel_event_media_initialized>()) {
        if (serial* source = call_ ? call_->outgoing.channel() : nullptr)
            send(*source, std::move(e));
        else
            send(*master_channel_, channel_event_media_reject{});
    }
}

// ---- The music

coder_config relay_moh_relay::music() const {
    return {
        .coder = held_coder_.coder, .frame = held_coder_.frame, .setting = 0, .exclusive = true};
}

void relay_moh_relay::start_music(const relay_moh_relay& master) {
    if (!call_ || !call_->incoming.channel())
        return;
    coder_config local = master.music();
    local.dtmf = local.switch_pcm = false;
    local.local = true;
    call_->incoming.send_coder_settings({master.music(), local});
    call_->incoming.send(sig_event_conn{
        .media = {master.source_channels_, channels_command::proposal, any_channel}});
    call_->progress.set_state(relay_call_state::connected);
}

void relay_moh_relay::leg_event(relay_connector& from, event& e) {
    if (e.is<sig_event_disc>())
        return from.send(sig_event_rel{});
    if (from.is_incoming() || e.is<sig_event_channels>())
        return;
    if (call_media* media = sig_media_of(e); media && media->channels)
        source_channels_ = std::move(media->channels);
    if (!e.is<sig_event_conn>())
        return;
    from.send_to_channel(channel_event_init{music()});
    connected_ = true;
    for (relay_moh_relay& listener : listeners_)
        listener.start_music(*this);
}

void relay_moh_relay::leg_released(const relay_connector& leg) {
    if (leg.is_incoming()) {
        list_element::remove();
        if (master_)
            master_->stop_source_if_unused();
        return;
    }
    leg.entity.ids.remove_music();
    for (relay_moh_relay& listener : listeners_)
        listener.call_->incoming.send(sig_event_rel{});
}

void relay_moh_relay::stop_source_if_unused() {
    if (!call_ || !listeners_.empty())
        return;
    call_->ids.remove_music();
    call_->outgoing.send(sig_event_disc{});
    call_->outgoing.send(sig_event_rel{});
}

} // namespace tarv_os
