#include "common/dect/radio/master_leg/mastercall_media.h"

#include "common/dect/radio/master_leg/dectradio_mastercall.h"

namespace tarv_os {

mastercall_media::mastercall_media(dectradio_mastercall& leg, master_leg_owner& owner,
                                   leg_conference& conference, const radio_context& radio)
    : leg_(leg), owner_(owner), conference_(conference), radio_(radio) {}

void mastercall_media::init(coder_config config) {
    config.record = owner_.recording_address();
    leg_.send_to_channel(channel_event_init{std::move(config)});
}

// ---- From the party

void mastercall_media::keep_description(event& signal) {
    if (!signal.is<sig_event_channels, sig_event_progress, sig_event_call_proc, sig_event_alert,
                   sig_event_conn>())
        return;
    if (const packet& described = sig_media_of(signal)->channels) {
        channels_ = described;
        channels_packet_set_type(channels_, channels_type::relay);
    }
}

void mastercall_media::on_facility(const event& facility) {
    if (facility.is<fty_event_remote_hold>())
        leg_.send_master_facility(fty_event_remote_hold_result{});
    else if (facility.is<fty_event_remote_retrieve>())
        leg_.send_master_facility(fty_event_remote_retrieve_result{});

    if (facility.is<fty_event_remote_hold>())
        set_remote(leg_hold::remote::held);
    else if (facility.is<fty_event_hold_notify>())
        set_remote(leg_hold::remote::notified);
    else if (facility.is<fty_event_remote_retrieve, fty_event_retrieve_notify>() ||
             // A new party doesn't hold the call yet.
             (facility.is<fty_event_ct_complete>() && is_held()))
        set_remote(leg_hold::remote::none);
}

void mastercall_media::set_remote(leg_hold::remote how) {
    const bool holds = how != leg_hold::remote::none;
    if (!holds || !radio_.system_argument_has_a) {
        hold_.set_remote(how);
        leg_.send_to_channel(hold_.media());
    }
    conference_.send_to_unit(holds ? event(fty_event_hold_notify{})
                                   : event(fty_event_retrieve_notify{}));
}

void mastercall_media::from_channel(event e) {
    if (auto* fault = e.as<log_event_error>())
        return owner_.fault(std::move(*fault));
    if (e.is<ph_event_recv_result>())
        return;
    if (const auto* init = e.as<channel_event_init>())
        takes_dtmf_ = !init->config.no_rtp_dtmf;
    if (conference_.is_on())
        conference_.relay_media(std::move(e));
    else
        owner_.media_from_master(leg_, std::move(e));
}

// ---- From the handset

void mastercall_media::send_channel_event(event e) {
    if (e.is<channel_event_media_initialized>() && (conference_.is_on() || !leg_.has_channel()))
        return owner_.media_from_master(leg_, channel_event_media_reject{});
    if (conference_.is_on())
        return;
    const bool ends_pause = e.is<channel_event_unpause_done>();
    if (auto* config = e.as<channel_event_init>())
        init(std::move(config->config));
    else
        leg_.send_to_channel(std::move(e));
    if (ends_pause)
        leg_.media_are_back();
}

void mastercall_media::local_hold() {
    if (hold_.set_local(true))
        send_channel_event(hold_.media());
}

void mastercall_media::local_retrieve() {
    if (hold_.set_local(false))
        send_channel_event(hold_.media());
}

} // namespace tarv_os
