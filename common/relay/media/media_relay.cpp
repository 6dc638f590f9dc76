#include "common/relay/media/media_relay.h"

#include "common/os/module.h"
#include "common/relay/call/call_setup.h"
#include "common/voip/media/channels.h"

namespace tarv_os {

void attach_forwarding(serial& from, serial& slave, const serial& master) {
    from.send(slave, channel_event_fwd_attach{reinterpret_cast<context_t>(&master)});
}

bool start_media_relay(relay_entity& call, packet& offer) {
    relay_media_relay& made =
        call.relay.calls.add_helper(std::make_unique<relay_media_relay>(call));
    if (!made.open()) {
        made.detach();
        return false;
    }
    call.media_relay = &made;
    if (offer && made.relays_video())
        offer = channels::decode(offer).encode_as(channels_type::relay);
    else if (offer)
        offer = channels_to_relay(offer);
    call.outgoing.send_to_channel(channel_event_init{call.outgoing.media.general});
    return true;
}

void adjust_media(const relay_connector& from, call_media& media) {
    if (relay_media_relay* forwarding = from.entity.media_relay)
        forwarding->adjust(from, media);
}

// ---- Channels

relay_media_relay::relay_media_relay(relay_entity& call)
    : serial("RELAY-MEDIA-RELAY", call.id, false, call.relay.self.owner()), relay_(call.relay),
      call_(call.link()) {}

bool relay_media_relay::open_pair(serial_ptr<serial> side::*channel, const char* master,
                                  const char* slave) {
    serial_ptr<serial>&first = sides_[0].*channel, &second = sides_[1].*channel;
    first = modman::create_channel(forwarding_master, *this, 0, master, nullptr);
    if (first)
        second = modman::create_channel(forwarding_slave, *this, 1, slave, nullptr);
    if (!second)
        return false;
    attach_forwarding(*this, *second, *first);
    send(*second, channel_event_fwd_active{});
    return true;
}

bool relay_media_relay::open() {
    if (!open_pair(&side::audio, "FWD-MASTER", "FWD-SLAVE"))
        return false;
    video_ =
        relay_.rtpch && (call_->incoming.media.video_relay || call_->outgoing.media.video_relay);
    if (!video_)
        return true;
    if (!open_pair(&side::video, "VIDEO-MASTER", "VIDEO-SLAVE"))
        return false;
    for (context_t which = 0; side & each : sides_)
        each.rtp = relay_.rtpch->create_rtp(*this, which++, "VIDEO-RTP", false);
    if (!sides_[0].rtp || !sides_[1].rtp)
        return false;
    for (const side& each : sides_)
        send(*each.rtp, channel_event_rtpch_start{});
    return true;
}

void relay_media_relay::detach() {
    call_ = {};
    for (const side& each : sides_) {
        send(each.audio.get(), channel_event_disconnect{});
        send(each.video.get(), channel_event_disconnect{});
        send(each.rtp.get(), channel_event_rtpch_stop{});
    }
    close_if_done();
}

void relay_media_relay::close_if_done() {
    if (std::ranges::none_of(sides_,
                             [](const side& each) { return each.audio || each.video || each.rtp; }))
        send(relay_.self, serial_event_close{this});
}

void relay_media_relay::serial_event(serial* sender, event& e) {
    const bool of_incoming = e.context() == 0;
    side& own = sides_[!of_incoming];
    if (sender == own.rtp)
        return on_video_rtp_event(own, e);
    if (sender != own.audio && sender != own.video)
        return;
    if (e.is<ph_event_deactivate>()) {
        send(modman::manager(),
             serial_event_close{(sender == own.audio ? own.audio : own.video).take()});
        close_if_done();
    } else if (e.is<channel_event_init>() && sender == own.audio && call_) {
        send((of_incoming ? call_->incoming : call_->outgoing).channel(), std::move(e));
    }
}

void relay_media_relay::on_video_rtp_event(side& own, event& e) {
    if (e.is<channel_event_media_initialized>()) {
        if (own.video)
            send(*own.video, std::move(e));
        else
            send(*own.rtp, channel_event_media_reject{});
    } else if (const auto* started = e.as<channel_event_rtpch_started>()) {
        own.rtp_port = started->value;
        if (setup_waits_ && call_)
            send_held_setup(*call_);
    } else if (e.is<channel_event_rtpch_stopped>()) {
        send(relay_.rtpch.get(), serial_event_close{own.rtp.take()});
        close_if_done();
    }
}

// ---- Video

bool relay_media_relay::setup_may_go() {
    setup_waits_ = video_ && !(sides_[0].rtp_port && sides_[1].rtp_port);
    return !setup_waits_;
}

void relay_media_relay::configure_rtp(const side& of) {
    constexpr uint8_t any_rtp = 16;
    send(of.rtp.get(),
         channel_event_media_config{{.media_type = any_rtp,
                                     .addr = of.remote_addr,
                                     .rtp_port = of.remote_port,
                                     .rtcp_port = static_cast<uint16_t>(of.remote_port + 1),
                                     .xmit_type = of.remote_type,
                                     .recv_type = of.local_type}});
}

// Video passes through our own ports: replaces the sender's address for video by our port, and
// forwards the video from there to the sender.
void relay_media_relay::adjust(const relay_connector& from, call_media& media) {
    side &sender = sides_[!from.is_incoming()], &receiver = sides_[from.is_incoming()];
    const bool selects = media.command == channels_command::select;
    if (!sender.rtp_port || !receiver.rtp_port || !media.channels ||
        (!selects && media.command != channels_command::proposal))
        return;
    channels record = channels::decode(media.channels);
    for (coder_entry& entry : record.coders) {
        if (entry.coder != coder::h264)
            continue;
        sender.remote_addr = std::exchange(entry.addr, {});
        sender.remote_port = std::exchange(entry.port, *receiver.rtp_port);
        sender.remote_type = receiver.local_type = static_cast<uint8_t>(entry.pt);
    }
    media.channels = record.encode();
    if (!selects)
        return;
    configure_rtp(sender);
    configure_rtp(receiver);
}

} // namespace tarv_os
