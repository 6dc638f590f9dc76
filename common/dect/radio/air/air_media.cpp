#include "common/dect/radio/air/air_media.h"

#include "common/os/module.h"
#include "common/voip/ph_event.h"
#include "common/voip/voip_options.h"

namespace tarv_os {

static packet channels_of_handset(serial& air_channel, const system_settings& settings) {
    channel_ctrl* const lister = get_interface<channel_ctrl>(air_channel);
    if (!lister)
        return {};
    tarv_os::channels record =
        tarv_os::channels::decode(lister->make_channels({.skip_special = true, .dtmf = true}));
    record.select(settings.coder, settings.lcoder, peer_place::remote, {});
    return record.encode();
}

bool air_media::open(const system_settings& settings) {
    if (master_.exists() || slave_.exists())
        return false; // channels of an earlier try haven't closed yet
    master_.open(forwarder_kind::master, "FWD-MASTER");
    slave_.open(forwarder_kind::slave, "FWD-SLAVE");
    if (!master_.exists() || !slave_.exists() ||
        !air_.create_channel(channel_kind::audio, "DECT-CH")) {
        master_.disconnect();
        slave_.disconnect();
        return false;
    }
    channels_ = channels_of_handset(*air_.channel(), settings);
    air_.send_to_channel(channel_event_init{});
    slave_.attach_to(master_);
    slave_.send(channel_event_fwd_active{});
    const channel_event_unpause_done ready{.channels = packet_from_type(channels_type::local)};
    air_.send_to_channel(ready);
    slave_.send(ready);
    return true;
}

bool air_media::has(const serial* channel) const {
    return channel && (channel == air_.channel() || master_.is(channel) || slave_.is(channel));
}

event air_media::relay(serial* channel, event e) {
    if (e.is<ph_event_recv_result>())
        return {};
    if (e.is<ph_event_deactivate>())
        closed(channel);
    else if (master_.is(channel))
        return for_master_leg(std::move(e));
    else
        relay_between_air_and_slave(*channel, std::move(e));
    return {};
}

event air_media::for_master_leg(event e) const {
    if (e.is<channel_event_init>())
        return {};
    if (auto* done = e.as<channel_event_unpause_done>())
        done->channels = channels_;
    return e;
}

void air_media::relay_between_air_and_slave(serial& from, event e) {
    const bool from_slave = slave_.is(&from);
    const bool arrives = from_slave ? has_air_channel() : slave_.usable();
    if (const auto* init = e.as<channel_event_init>(); init && from_slave && init->config.coder)
        coder_ = init->config;
    if (!arrives && e.is<channel_event_media_initialized>())
        leg_.send(from, channel_event_media_reject{});
    else if (from_slave)
        air_.send_to_channel(std::move(e));
    else
        slave_.send(std::move(e));
}

void air_media::closed(serial* channel) {
    if (master_.is(channel)) {
        master_.close();
    } else if (slave_.is(channel)) {
        slave_.close();
    } else {
        air_.close_channel();
        slave_.disconnect();
    }
}

void air_media::leave_air() {
    slave_.disconnect();
}

bool air_media::finish() {
    if (has_air_channel() || slave_.exists())
        return false;
    master_.disconnect();
    return !master_.exists();
}

} // namespace tarv_os
