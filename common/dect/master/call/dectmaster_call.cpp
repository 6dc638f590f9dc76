#include "common/dect/master/call/dectmaster_call.h"

#include "common/dect/master/context/master_context.h"
#include "common/dect/master/handsets/master_endpoints.h"
#include "common/dect/master/radios/radio_table.h"
#include "common/dect/master/trunks/trunk_table.h"

namespace tarv_os {

static uint32_t response_ticks(const master_options& options, master_call_table::from side) {
    return side == master_call_table::from::pbx ? options.response_timeout * ticks_per_second : 0;
}

dectmaster_call::dectmaster_call(master_context& master, const std::string& ipei, from side,
                                 uint64_t number)
    : serial(master.self, "DECTMASTER-CALL", static_cast<uint16_t>(number)), master_(master),
      number_(number), record_(master, ipei, side, static_cast<uint16_t>(number)),
      response_timer_(
          *this, [this] { no_response(); }, response_ticks(master.options, side)) {
    record_.start_duration();
    trace = master.log.trace(master_trace::calls);
}

void dectmaster_call::begin(shared_signaling on, sig_event_setup& setup) {
    for (const running_trunk& trunk : master_.trunks.all())
        trunk_retries_ +=
            trunk.state == trunk_line_state::up || trunk.state == trunk_line_state::active;
    const bool with_media = setup.media.channel != 0;
    open_pbx_side(std::move(on), with_media);
    if (with_media)
        record_.attempt();
    if (record_.is_from(from::handset)) {
        const dectmaster_reg* radio = master_.radios.find_handle(setup.reference);
        if (radio && radio->region_code() != master_.options.region_code.value())
            dialling_.set_region_prefix(std::string(radio->region_code().view()));
        return;
    }
    media_.pbx.read_address(setup.media.channels);
    dialling_.set_remote(setup.cgpn, setup.source_email, phase_);
    record_.line("%s < Setup %n (-,%a:%u)", ipei(), setup.cdpn, media_.pbx.addr, media_.pbx.port);
    if (master_.options.discard_gk_display)
        setup.display = {};
}

void dectmaster_call::open_pbx_side(shared_signaling on, bool with_media) {
    pbx_.create_call(std::move(on), master_.call_options, "GK-CALL", trace);
    pbx_.create_facility_entity("GK-FTY", trace);
    pbx_.send(sig_event_bind{});
    if (!with_media || !pbx_.create_channel(channel_kind::audio, "GK-CHANNEL"))
        return;
    const system_settings& settings = master_.users.settings();
    pbx_.send_to_channel(channel_event_init{settings.coder});
    coder_config local = settings.lcoder;
    local.local = true;
    pbx_.send_to_channel(channel_event_init{std::move(local)});
}

dectmaster_ep* dectmaster_call::get_ep() const {
    return master_.endpoints.find(ipei());
}

// ---- Facilities in the PBX's encoding

std::vector<event> dectmaster_call::fty_decode(const packet_list& packets) {
    std::vector<event> facilities = pbx_.decode(packets);
    for (event& facility : facilities)
        if (auto* info = facility.as<sig_event_media_info>())
            media_.record(master_call_media::side::pbx, *info);
    return facilities;
}

packet_list dectmaster_call::fty_encode(const std::vector<event>& facilities) {
    return pbx_.encode(facilities);
}

// ---- Release

void dectmaster_call::to_pbx(event e) {
    if (pbx_.get_call())
        return pbx_.send(std::move(e));
    // Without a call in the stack, no SIG_REL follows: the stack has ended, or has created no call.
    if (!ended_)
        end({.cause = cause_ie::of(cause_temporary_failure)});
}

void dectmaster_call::end(const sig_event_rel& rel) {
    ended_ = true;
    legs.withdraw();
    dialling_.stop();
    pbx_.close();
    legs.release_all(rel);
    send(master_.self, serial_event_close{.closing = this});
}

void dectmaster_call::clear() {
    switch (phase_) {
    case phase::pbx_proceeds:
    case phase::pbx_alerts:
    case phase::radio_proceeds:
    case phase::radio_alerts:
    case phase::connected:
        phase_ = phase::cleared;
        return to_pbx(sig_event_rel{.cause = cause_ie::of(cause_normal)});
    case phase::begun:
    case phase::pbx_awaits_digits:
    case phase::cleared:
    case phase::pbx_disconnects:
        break;
    }
}

void dectmaster_call::no_response() {
    if (phase_ == phase::begun)
        pbx_.send(sig_event_disc{.cause = cause_ie::of(cause_no_user_responding)});
}

} // namespace tarv_os
