#include "common/dect/master/handover/dectmaster_handover.h"

#include "common/dect/dect_registration.h"
#include "common/dect/master/context/master_statistics.h"
#include "common/dect/master/radios/dectmaster_reg.h"
#include "common/voip/media/channels.h"
#include "common/voip/ph_event.h"

namespace tarv_os {

dectmaster_handover::dectmaster_handover(master_context& master, const std::string& ipei,
                                         uint16_t number, const dectmaster_reg_if& from,
                                         const dectmaster_reg_if& to)
    : serial(master.self, "DECTMASTER-HANDOVER", number), master_(master), ipei_(ipei),
      report_(master_report(master, "HO", number)), sides_{{{*this, source}, from.name()},
                                                           {{*this, destination}, to.name()}} {
    trace = master.log.trace(master_trace::handovers);
}

void dectmaster_handover::side::read_address(const packet& channels) {
    if (channels)
        channels_packet_media_addr(channels, addr, port);
}

bool dectmaster_handover::open(side& at, signaling* on, const char* call, const char* channel) {
    if (!on || !at.handle.create_call(*on, dect_call_options, call, trace))
        return false;
    at.handle.create_channel(channel_kind::audio, channel);
    return true;
}

void dectmaster_handover::start(const dectmaster_reg_if& from, const dectmaster_reg_if& to,
                                serial* offered_by, sig_event_setup& setup) {
    side& there = sides_[source];
    side& here = sides_[destination];
    const bool can_go_on =
        open(there, from.stack(), "HANDOVER-SOURCE-CALL", "HANDOVER-SOURCE-CHANNEL") &&
        open(here, to.stack(), "HANDOVER-DEST-CALL", "HANDOVER-DEST-CHANNEL");
    there.read_address(setup.media.channels);
    line("%s Setup %s(%a:%u)->%s(-)", ipei_, there.radio, there.addr, there.port, here.radio);
    there.handle.send(sig_event_bind{});
    here.handle.send(sig_event_bind{});
    send(serial_ref(offered_by), sig_event_accept{.taker = there.handle.get_call()});
    if (!can_go_on) {
        there.handle.send(sig_event_rel{.cause = cause_ie::of(cause_destination_out_of_order)});
        return end();
    }
    setup.cdpn = setup.cgpn;
    setup.clear_addresses();
    setup.reference = to.handle();
    here.handle.send(std::move(setup));
}

// ---- Forwarding between the two sides

void dectmaster_handover::serial_event(serial* sender, event& e) {
    const auto from = static_cast<side_number>(e.context());
    call_handle& own = sides_[from].handle;
    call_handle& other = sides_[from == source ? destination : source].handle;
    if (ended_ || !sender)
        return;
    if (e.is<ph_event_deactivate>()) {
        own.close_channel();
    } else if (sender == own.channel()) {
        other.send_to_channel(std::move(e));
    } else if (sender == own.get_call() && !e.is<sig_event_accept_complete>()) {
        signalled(from, e);
        if (e.is<sig_event_rel>())
            own.close();
        other.send(std::move(e));
    }
    end();
}

void dectmaster_handover::log_media(const char* step, const call_media& media) {
    const side& there = sides_[source];
    side& here = sides_[destination];
    here.read_address(media.channels);
    line("%s %s %s(%a:%u)->%s(%a:%u)", ipei_, step, there.radio, there.addr, there.port, here.radio,
         here.addr, here.port);
}

void dectmaster_handover::signalled(side_number from, event& e) {
    if (const auto* channels = e.as<sig_event_channels>())
        log_media("Channels", channels->media);
    else if (e.is<sig_event_call_proc>())
        line("%s CallProc", ipei_);
    else if (const auto* alert = e.as<sig_event_alert>())
        log_media("Alert", alert->media);
    else if (const auto* conn = e.as<sig_event_conn>())
        log_media("Conn", conn->media);
    else if (const auto* disc = e.as<sig_event_disc>())
        line("%s %sDisc %.0u", ipei_, from == source ? "A" : "B", disc->cause.value());
    else if (const auto* rel = e.as<sig_event_rel>();
             rel && sides_[from == source ? destination : source].handle.get_call())
        line("%s Rel %.0u", ipei_, rel->cause.value());
    else if (e.is<sig_event_facility>())
        completed_ |= from == source;
}

void dectmaster_handover::end() {
    if (sides_[source].handle.get_call() || sides_[destination].handle.get_call())
        return;
    ended_ = true;
    master_.statistics.handovers_cancel += !completed_;
    send(master_.self, serial_event_close{.closing = this});
}

} // namespace tarv_os
