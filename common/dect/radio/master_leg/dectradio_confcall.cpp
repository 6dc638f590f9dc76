#include "common/dect/radio/master_leg/dectradio_confcall.h"

namespace tarv_os {

// For a leg that came by broadcast, the unit is called over the ordinary registration.
static dectradio_reg_if& ordinary_registration(const radio_context& radio,
                                               dectradio_reg_if& registration) {
    dectradio_reg_if* const ordinary = radio.masters.find(registration.reference());
    return ordinary ? *ordinary : registration;
}

dectradio_confcall::dectradio_confcall(radio_context& radio, master_leg_owner& owner,
                                       dectradio_reg_if& registration, dectradio_mastercall& party,
                                       leg_conference& conference)
    : dectradio_mastercall(
          radio, owner, ordinary_registration(radio, registration), call_direction::from_handset, 0,
          nullptr,
          {.serial = "DECTRADIO-CONFCALL", .log = "RADIOCALL-CONF", .looks_up_names = false}),
      party_(party), conference_(conference) {}

void dectradio_confcall::pass_to_owner(event e, std::vector<event>) {
    dispatch<&dectradio_confcall::on_channels, &dectradio_confcall::on_conn,
             &dectradio_confcall::on_disc, &dectradio_confcall::on_rel>(*this, e);
}

// Rejects the media of this leg's own channel: the channel of the party's leg negotiates them.
void dectradio_confcall::on_channel_event(event e) {
    if (e.is<channel_event_media_initialized>())
        send_to_channel(channel_event_media_reject{});
}

void dectradio_confcall::on_channels(sig_event_channels& e) {
    if (!conference_.is_on())
        return;
    if (e.media.channels)
        channels_packet_set_type(e.media.channels, channels_type::remote);
    party_.send_to_master(std::move(e));
}

void dectradio_confcall::on_conn(sig_event_conn&) {
    if (!conference_.is_on())
        return;
    party_.send_to_channel(channel_event_unpause{});
    party_.remote_retrieve(when::media_are_back);
    if (party_.media().is_held())
        send_master_facility(fty_event_hold_notify{});
}

void dectradio_confcall::on_disc(sig_event_disc&) {
    send_to_master(sig_event_rel{});
}

void dectradio_confcall::on_rel(sig_event_rel&) {
    conference_.unit_leg_ended();
}

} // namespace tarv_os
