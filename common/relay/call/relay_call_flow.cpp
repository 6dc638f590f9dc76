#include "common/relay/call/relay_call_flow.h"

#include "common/lib/date.h"
#include "common/relay/call/call_setup.h"
#include "common/relay/call/relayfty.h"
#include "common/relay/media/media_relay.h"
#include "common/relay/media/moh_relay.h"
#include "common/relay/service/facilities.h"
#include "common/relay/service/relay_transfer.h"
#include "common/voip/fty_event.h"
#include "common/voip/media/channels.h"

namespace tarv_os {

namespace {

// Handles one event from a leg, and passes it to the other leg.
class leg_step {
public:
    leg_step(relay_connector& from, event& e)
        : from_(from), to_(from.other()), call_(from.entity), relay_(call_.relay), event_(e) {}

    void run() {
        using s = leg_step;
        dispatch<&s::on_accept_complete, &s::on_channels, &s::on_setup_ack, &s::on_progress,
                 &s::on_call_proc, &s::on_alert, &s::on_conn, &s::on_conn_ack, &s::on_hold,
                 &s::on_retrieve, &s::on_facility, &s::on_user_info, &s::on_cei, &s::on_media_info>(
            *this, event_);
    }

private:
    void on_accept_complete(sig_event_accept_complete& e) { from_.ref = e.reference; }
    void on_user_info(sig_event_user_info&) { to_.send(std::move(event_)); }
    void on_cei(sig_event_cei& e) {
        from_.ref = e.reference;
        from_.peer_addr = e.addr;
        from_.peer_port = e.port;
    }

    // ---- Before the answer

    void on_channels(sig_event_channels& e) {
        if (!to_.has_call() || release_if_circular(from_))
            return;
        adjust_media(from_, e.media);
        to_.send(std::move(event_));
    }

    void pass_channels_alone(call_media& media) {
        if (media.channels)
            to_.send(sig_event_channels{std::exchange(media, {{}, media.command, media.channel})});
    }

    // Some interfaces can't play audio before the call is answered. Connects such a caller early,
    // so that the caller hears announcements.
    bool connect_early(bool in_band_info, call_media& media) {
        if (!in_band_info || !to_.at.early_connect)
            return false;
        media.command = channels_command::select;
        media.channel = any_channel;
        to_.send(sig_event_conn{.media = std::move(media)});
        return true;
    }

    void on_setup_ack(sig_event_setup_ack& e) {
        constexpr uint8_t special_dial_tone = 13;
        from_.in_band_info |= e.in_band_info;
        if (!to_.has_call())
            return;
        adjust_media(from_, e.media);
        if (call_.routing.number_is_complete()) {
            call_media answer = media_selected(std::move(e.media.channels));
            answer.faststart = std::move(e.media.faststart);
            to_.send(sig_event_call_proc{std::move(answer), e.in_band_info});
        }
        if (e.in_band_info)
            to_.play({});
        else if (!e.signal.empty() && e.signal.octets[0] == special_dial_tone)
            to_.play(tone::special_dial);
        pass_channels_alone(e.media);
        if (e.in_band_info)
            to_.send(sig_event_progress{.media = {.command = channels_command::select},
                                        .in_band_info = true});
    }

    void on_call_proc(sig_event_call_proc& e) {
        call_.progress.proceed();
        relay_.records.call_event("Proceed", from_);
        complete_transfer_initiate(call_);
        from_.in_band_info |= e.in_band_info;
        if (!to_.has_call())
            return;
        adjust_media(from_, e.media);
        if (connect_early(e.in_band_info, e.media))
            return;
        to_.play({});
        to_.send(std::move(event_));
    }

    void on_progress(sig_event_progress& e) {
        complete_transfer_initiate(call_);
        from_.in_band_info |= e.in_band_info;
        if (!to_.has_call())
            return;
        pass_facilities(from_, event_);
        if (e.in_band_info)
            to_.play({});
        adjust_media(from_, e.media);
        if (connect_early(e.in_band_info, e.media))
            return;
        pass_channels_alone(e.media);
        to_.send(std::move(event_));
    }

    void play_ringback(sig_event_alert& e) {
        const auto is_clear = [](const relay_connector& leg) {
            return leg.media.general.coder == coder::xparent;
        };
        if (is_clear(from_) || is_clear(to_))
            e.in_band_info = false;
        if (to_.generates_tones() && !is_clear(to_)) {
            e.in_band_info = true;
            to_.play(tone::ringback);
        }
        if (!e.in_band_info && !from_.in_band_info && from_.generates_tones())
            from_.play(tone::line_ringback);
    }

    void on_alert(sig_event_alert& e) {
        const bool from_h323 = from_.uses(voip_protocol::h323);
        call_.progress.alert();
        call_.routing.stop_retries();
        from_.url = e.url;
        relay_.records.call_event("Alert", from_);
        complete_transfer_initiate(call_);
        from_.in_band_info |= e.in_band_info;
        adjust_media(from_, e.media);
        if (to_.has_call()) {
            if (connect_early(e.in_band_info, e.media))
                return;
            to_.send(sig_event_call_proc{media_selected()});
            play_ringback(e);
        }
        pass_facilities(from_, event_);
        pass_notifications(from_, e);
        if (from_h323 && !call_.completion.is_recall)
            offer_completion(to_, e.facilities);
        to_.deliver(std::move(event_));
    }

    // ---- The answer

    void exchange_dates(sig_event_conn& e) const {
        if (from_.at.set_time && e.datetime.length >= 5)
            follow_clock_of(e.datetime.octets);
        if (!to_.at.generate_time)
            return;
        const std::tm now = kernel::get_local_date();
        const auto octet = [](int value) { return static_cast<uint8_t>(value); };
        e.datetime = {octet(now.tm_year % 100), octet(now.tm_mon + 1), octet(now.tm_mday),
                      octet(now.tm_hour), octet(now.tm_min)};
    }

    // Sets our clock by the time from the network, which is local time without a time zone. When
    // summer time ends, one hour occurs twice. So leave the clock unchanged if its local time is
    // the same.
    void follow_clock_of(std::span<const uint8_t> datetime) const {
        constexpr int64_t tolerance = 90; // seconds, because the element has no seconds
        const std::tm shown{.tm_min = datetime[4],
                            .tm_hour = datetime[3],
                            .tm_mday = datetime[2],
                            .tm_mon = datetime[1] - 1,
                            .tm_year = datetime[0] + 100,
                            .tm_isdst = -1}; // summer time depends on the date
        const int64_t reading = lib_timegm(shown);
        // 0 for an invalid date: some networks send zeros.
        const int64_t date = reading ? kernel::local_to_date(shown) : 0;
        if (date <= 0)
            return;
        const int64_t own = kernel::get_date();
        const auto is_near = [](int64_t a, int64_t b) { return std::abs(a - b) <= tolerance; };
        if (is_near(date, own) || is_near(reading, lib_timegm(kernel::get_local_date())))
            return;
        kernel::set_date(date);
        for (relay_entity* each : relay_.calls.all())
            each->progress.clock_moved(date - own);
    }

    void on_conn(sig_event_conn& e) {
        call_.progress.connect();
        from_.is_transfer_target = false;
        pass_facilities(from_, event_);
        from_.url = e.url;
        relay_.records.call_event("Connect", from_);
        if (e.cn.is_restricted()) // a party that gets this call by a transfer isn't told the number
            from_.remote.set_restricted(true);
        from_.play({});
        if (to_.playing != tone::call_waiting) // another caller may have come before the answer
            to_.play({});
        // ISDN requests call completion outside calls, so there is no call to connect.
        if (!call_.has_media() && call_.completion.inbound && to_.at.scn) {
            if (!e.facilities.empty())
                to_.send(sig_event_facility{std::move(e.facilities)});
            return;
        }
        complete_transfer_initiate(call_);
        if (e.cn)
            e.cn = map_across(from_, number_role::calling, e.cn);
        exchange_dates(e);
        adjust_media(from_, e.media);
        to_.deliver(std::move(event_));
        if (from_.is_incoming())
            return;
        call_.routing.stop_retries();
        call_.timer.stop();
        sig_event_setup& setup = call_.request.setup;
        setup = {.bc = setup.bc, .extra_ie = setup.extra_ie, .hops = setup.hops};
        if (!call_.attempt.post_dial.empty())
            call_.timer.start(ticks_per_second);
    }

    void on_conn_ack(sig_event_conn_ack&) { release_replaced_leg(from_); }

    // ---- During the call

    void on_hold(sig_event_hold&) {
        if (!to_.has_call())
            return;
        relay_.records.call_event("Hold", from_);
        from_.held = true;
        to_.send_facility(relay_.options.silent_xfer ? event(fty_event_hold_notify{})
                                                     : event(fty_event_remote_hold{}));
        from_.send(sig_event_hold_ack{});
    }

    // An ISDN phone has released its channel during the hold, and needs a new one.
    void on_retrieve(sig_event_retrieve&) {
        if (!to_.has_call())
            return;
        if (!from_.create_channel(channel_kind::audio, "RELAY-CH-X")) {
            relay_.records.call_event("Retr-Rej", from_, &to_);
            return from_.send(sig_event_retrieve_rej{});
        }
        relay_.records.call_event("Retr", from_, &to_);
        to_.send_facility(fty_event_remote_retrieve{});
        from_.held = false;
        from_.send_coder_settings(call_.outgoing.media);
        from_.send(sig_event_retrieve_ack{});
        release_waiting_transfer(from_);
        from_.send_to_channel(channel_event_unpause{});
    }

    void on_facility(sig_event_facility& e) {
        pass_facilities(from_, event_);
        if (!e.facilities.empty() && to_.has_call())
            to_.deliver(sig_event_facility{std::move(e.facilities)});
    }

    void on_media_info(sig_event_media_info& e) {
        if (*e.protocol) { // later statistics name neither
            from_.media_prot = e.protocol;
            from_.media_mode = e.mode;
        }
        update_media_records(from_, &e.xmit, &e.recv);
        if (to_.at.scn) // tells the gateway at the far end how the port receives its media
            from_.send_facility(event_);
    }

    relay_connector &from_, &to_;
    relay_entity& call_;
    relay_context& relay_;
    event& event_;
};

} // namespace

void on_leg_event(relay_connector& from, event& e) {
    relay_entity& call = from.entity;
    const bool releases = e.is<sig_event_rel>();
    if (call.moh_relay && !releases)
        return call.moh_relay->leg_event(from, e);
    if (!from.hook)
        return handle_leg_event(from, e);
    if (!releases)
        return from.hook->peer_event(std::move(e));
    const context_t connection = from.connection_context();
    from.hook->leg_released(e.clone());
    if (relay_connector* still_there = call.relay.calls.find_leg(connection))
        on_rel(*still_there, e);
}

void handle_leg_event(relay_connector& from, event& e) {
    if (e.is<sig_event_disc>())
        on_disc(from, e);
    else if (e.is<sig_event_rel>())
        on_rel(from, e);
    else if (auto* info = e.as<sig_event_info>())
        on_info(from, *info);
    else
        leg_step(from, e).run();
}

void update_media_records(relay_connector& leg, const sig_event_media_info::direction* sent,
                          const sig_event_media_info::direction* received) {
    const auto coders = [&] {
        const relay_connector& other = leg.other();
        return std::pair(leg.tx_media.coder ? leg.tx_media.coder : other.rx_media.coder,
                         other.tx_media.coder ? other.tx_media.coder : leg.rx_media.coder);
    };
    const auto before = coders();
    leg.tx_media = sent ? *sent : leg.tx_media;
    leg.rx_media = received ? *received : leg.rx_media;
    if (coders() != before)
        leg.entity.relay.records.call_event("Media", leg.entity);
}

// ---- Events between channels

static serial* media_partner_of(const relay_connector& leg) {
    const relay_entity& call = leg.entity;
    if (call.media_relay)
        return call.media_relay->channel_for(leg);
    return call.moh_relay ? call.moh_relay->channel_for(leg) : leg.other().channel();
}

void on_channel_event(relay_connector& from, event& e) {
    relay_entity& call = from.entity;
    if (e.is<ph_event_deactivate>()) {
        from.close_channel();
        return release_if_idle(call);
    }
    if (e.is<channel_event_init, channel_event_media_initialized>()) {
        if (serial* partner = media_partner_of(from))
            call.relay.self.send(*partner, std::move(e));
        else if (e.is<channel_event_media_initialized>())
            from.send_to_channel(channel_event_media_reject{});
        return;
    }
    if (const auto* key = e.as<ph_event_dtmf>())
        call.relay.records.call_event(dtmf_event_word(from, key->digit), call);
    if (auto* done = e.as<channel_event_unpause_done>(); done && done->channels && call.media_relay)
        done->channels = channels_to_relay(done->channels);
    if (e.is<channel_event_msg, channel_event_unpause_ack, channel_event_unpause_start,
             channel_event_unpause_done, channel_event_efc, ph_event_dtmf_start, ph_event_dtmf>())
        from.other().send_to_channel(std::move(e));
}

} // namespace tarv_os
