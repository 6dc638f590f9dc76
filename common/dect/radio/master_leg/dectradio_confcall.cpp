#include "common/dect/radio/master_leg/dectradio_confcall.h"

namespace tarv_os {

// A leg that came by broadcast has the unit called by way of the ordinary registration.
static dectradio_reg_if& ordinary_registration(const radio_context& radio,
                                               dectradio_reg_if& registration) {
    dectradio_reg_if* const ordinary = radio.masters.find(registration.reference());
    return ordinary ? *ordinary : registration;
}

dectradio_confcall::dectradio_confcall(dectradio_mastercall& partner)
    : dectradio_mastercall(partner.radio_, partner.owner_,
                           ordinary_registration(partner.radio_, *partner.registration_),
                           call_direction::from_handset, 0, nullptr,
                           {.serial = "DECTRADIO-CONFCALL", .log = "RADIOCALL-CONF"}),
      partner_(partner) {}

void dectradio_confcall::pass_to_owner(event e, std::vector<event>) {
    dispatch<&dectradio_confcall::on_channels, &dectradio_confcall::on_conn,
             &dectradio_confcall::on_disc, &dectradio_confcall::on_rel>(*this, e);
}

// The media are the remote party's.
void dectradio_confcall::on_channel_event(event e) {
    if (e.is<channel_event_media_initialized>())
        send_to_channel(channel_event_media_reject{});
}

void dectradio_confcall::on_channels(sig_event_channels& e) {
    if (!is_wanted())
        return;
    if (e.media.channels)
        channels_packet_set_type(e.media.channels, channels_type::remote);
    partner_.send_to_master(std::move(e));
}

void dectradio_confcall::on_conn(sig_event_conn&) {
    if (!is_wanted())
        return;
    partner_.send_to_channel(channel_event_unpause{});
    if (partner_.state() == master_leg_state::hold)
        partner_.retrieve_later_ = true;
    if (partner_.is_held())
        send_master_facility(fty_event_hold_notify{});
}

void dectradio_confcall::on_disc(sig_event_disc&) {
    send_to_master(sig_event_rel{});
}

void dectradio_confcall::on_rel(sig_event_rel&) {
    partner_.conference_.unit_leg_ended();
}

} // namespace tarv_os
