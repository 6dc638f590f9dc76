#include "common/pbx/conference/conference_legs.h"

#include "common/pbx/conference/conference_trace.h"
#include "common/pbx/conference/share_filter.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/routing/call_flow.h"
#include "common/pbx/routing/call_router.h"
#include "common/pbx/routing/visible_parties.h"
#include "common/voip/fty_event.h"
#include "common/voip/ph_event.h"

namespace tarv_os {

conference_leg::conference_leg(std::shared_ptr<conference_rooms> conference, receiver notify)
    : pbx_connector_api(conference->user()->pbx()), conference_(std::move(conference)),
      notify_(std::move(notify)) {
    marks().has_media = marks().is_ordinary = true;
    parties().own = conference_->user()->address();
    owner().set(*conference_->user());
    set_ids({.call = kernel::create_guid(), .conference = kernel::create_guid()});
}

sig_event_setup conference_leg::new_setup(packet offer) const {
    return {.cgpn = parties().own.number,
            .sending_complete = true,
            .conf_id = ids().conference,
            .call_id = ids().call,
            .media = {std::move(offer), channels_command::proposal, any_channel}};
}

void conference_leg::to_far_leg(event e) {
    if (pbx_connector_api* far = links().far_leg())
        far->xmit(std::move(e));
}

void conference_leg::drop(const cause_ie& cause) {
    attached_ = false;
    release_peers(*this, {.cause = cause});
    end();
}

void conference_leg::notify_owner(event& e) {
    if (attached_)
        notify_(e);
}

void conference_leg::on_xmit(event& e) {
    state().update(e, message_to_endpoint(e));
    if (ended())
        return;
    trace("xmit:", &e);
    if (e.is<sig_event_rel>())
        return end();
    store_media(e);
    notify_owner(e);
}

void conference_leg::recv(event e) {
    trace("recv:", &e);
    pbx_connector_api::recv(std::move(e));
}

void conference_leg::on_end() {
    trace("deleted.");
    if (event release = sig_event_rel{.cause = state().cause()}; std::exchange(attached_, false))
        notify_(release);
}

// ---- Announcements

static constexpr uint8_t announcement_discriminator = 3;

static octets announcement_text(const char* text) {
    return ie_from_text(text, announcement_discriminator, 256);
}

pbx_conference_webmedia_call::pbx_conference_webmedia_call(
    std::shared_ptr<conference_rooms> conference, receiver notify)
    : conference_leg(std::move(conference), std::move(notify)) {
    marks().is_conference = true;
    trace("new");
}

void pbx_conference_webmedia_call::trace(const char* what, const event* e) const {
    conference_trace(conference_->config(), "PBX_CONFERENCE_WEBMEDIA_CALL", this, what,
                     unless_digits(e));
}

void pbx_conference_webmedia_call::place(std::vector<event> facilities) {
    sig_event_setup setup = new_setup(packet_from_type(channels_type::remote));
    setup.dest_email = parties().own.h323;
    setup.user_user = announcement_text("?coder=g711u,g711a,g723,g723,g729,g729a,g729b,g729ab,"
                                        "g726_16,g726_24,g726_32,g726_40,g722&uui-dtmf=on");
    const endpoint_addr& announcer = conference_->config().ext_announce;
    if (!announcer.is_set()) {
        pbx().router().call_tone_source(*this, std::move(setup));
    } else if (user()) {
        setup.cdpn = announcer.number;
        setup.dest_email = announcer.h323;
        pbx().router().route_call(*user(), *this, std::move(setup), std::move(facilities));
    }
}

bool pbx_conference_webmedia_call::play_to(pbx_connector_api& listener) {
    if (!is_connected())
        return false;
    listener.media().unjoin();
    if (const std::string url = std::exchange(pending_url_, {}); !url.empty())
        to_far_leg(sig_event_user_info{announcement_text(url.c_str())});
    if (pbx_connector_api* far = links().peer())
        listener.media().join_unpause(*far);
    return true;
}

std::string_view pbx_conference_webmedia_call::report_in(const event& e) {
    const auto* info = e.as<sig_event_user_info>();
    if (!info || info->user_user.empty())
        return {};
    const std::string_view report =
        byte_view(info->user_user.data(), info->user_user.size()).characters().substr(1);
    // Reports of dialled keys can have any protocol discriminator.
    return info->user_user.data()[0] == announcement_discriminator || report.starts_with("DTMF ")
               ? report
               : std::string_view();
}

// ---- MCU devices

pbx_conference_mcu_call::pbx_conference_mcu_call(std::shared_ptr<conference_rooms> conference,
                                                 conference_rooms::room_ptr room, mcu_share& share,
                                                 receiver notify)
    : conference_leg(std::move(conference), std::move(notify)), room_(std::move(room)),
      share_(share) {
    trace("new");
}

void pbx_conference_mcu_call::trace(const char* what, const event* e) const {
    conference_trace(conference_->config(), "PBX_CONFERENCE_MCU_CALL", this, what, e);
}

bool pbx_conference_mcu_call::place(const pbx_registration& device, const endpoint_addr& caller,
                                    packet offer) {
    caller_at_ = place_in(offer);
    sig_event_setup setup = new_setup(std::move(offer));
    setup.set_called(share_.now == mcu_share::state::connected ? share_.connected : share_.to_dial);
    setup.source_email = shown_party(pbx(), caller).name;
    std::vector<event> facilities;
    if (const text& name = caller.dn.empty() ? caller.cn : caller.dn;
        !name.empty() && !is_withheld(pbx(), caller.number))
        facilities.emplace_back(fty_event_name_identification{.name = name});
    if (share_.now == mcu_share::state::idle)
        share_.now = mcu_share::state::calling;
    return static_cast<bool>(
        pbx().router().call_registration(*this, device, std::move(setup), std::move(facilities)));
}

// After a hold, an H.323 device selects media at a new address without having been asked. That is
// an offer for the caller.
void pbx_conference_mcu_call::store_media(event& e) {
    call_media* media = sig_media_of(e);
    if (!media || !media->channels)
        return;
    if (const media_place now = place_in(media->channels); now.second && now != device_at_) {
        device_at_ = now;
        if (is(channel_state::selected) && e.is<sig_event_channels>())
            media->command = channels_command::proposal;
    }
    if (media->command == channels_command::proposal) {
        offer_ = channels::decode(media->channels).encode();
        channel_state_ = channel_state::offered;
    } else if (media->command == channels_command::select) {
        selection_ = filter_for_share(share_.device, media->channels).encode();
        channel_state_ = channel_state::selected;
    }
}

void pbx_conference_mcu_call::send(event e) {
    if (e.is<sig_event_channels>())
        return xmit(std::move(e));
    trace("send:", &e);
    to_far_leg(std::move(e));
}

void pbx_conference_mcu_call::channel_xmit(event e) {
    trace("channel xmit:", &e);
    if (e.is<ph_event_dtmf, ph_event_dtmf_start>())
        notify_owner(e);
}

pbx_conference_mcu_call::media_place pbx_conference_mcu_call::place_in(const packet& media) {
    const channels record = channels::decode(media);
    return record.coders.empty() ? media_place()
                                 : media_place(record.coders[0].addr, record.coders[0].port);
}

void pbx_conference_mcu_call::reoffer(packet offer) {
    if (!is(channel_state::none))
        send_channels(channel_state::none, channels_command::proposal, std::move(offer));
}

void pbx_conference_mcu_call::request_offer() {
    if (is(channel_state::selected))
        send_channels(channel_state::asked_for_offer, channels_command::request, {});
}

void pbx_conference_mcu_call::select(packet selection) {
    if (is(channel_state::offered))
        send_channels(channel_state::selected, channels_command::select, std::move(selection));
    else if (const media_place now = place_in(selection);
             is(channel_state::selected) && now.second && now != caller_at_)
        reoffer(std::move(selection));
}

void pbx_conference_mcu_call::send_channels(channel_state next, channels_command command,
                                            packet channels) {
    channel_state_ = next;
    if (channels)
        caller_at_ = place_in(channels);
    if (pbx_connector_api* far = links().far_leg())
        media().join(*far);
    to_far_leg(sig_event_channels{.media = {std::move(channels), command, any_channel}});
}

std::string pbx_conference_mcu_call::dump() const {
    return lib_string("      pbx conference mcu call: channel state %i\r\n",
                      static_cast<int>(channel_state_)) +
           share_.dump();
}

} // namespace tarv_os
