#include "common/os/debug.h"
#include "common/protocol/dummyvoip/dummyvoip.h"

#include <algorithm>

namespace tarv_os {

dummyvoip_channel::dummyvoip_channel(const char* name, dummyvoip_call_user& call)
    : serial(name, 0, false, call.owner()), medialib(static_cast<serial&>(*this)), call_(&call) {}

dummyvoip_channel::~dummyvoip_channel() {
    watch("_dummyvoip_channel");
}

void dummyvoip_channel::serial_event(serial* sender, event& e) {
    if (!lending_event(*sender, e))
        dispatch<&dummyvoip_channel::on_pause, &dummyvoip_channel::on_unpause,
                 &dummyvoip_channel::on_unpause_ack, &dummyvoip_channel::on_unpause_start,
                 &dummyvoip_channel::on_unpause_done>(*this, e);
}

dummyvoip_media_channel* dummyvoip_channel::media() const {
    return call_ && call_->state() ? call_->state()->media.get() : nullptr;
}

void dummyvoip_channel::deactivate() {
    deactivating_ = true;
    if (media_close())
        media_closed();
}

void dummyvoip_channel::media_closed() {
    if (!deactivating_)
        return continue_unpause();
    send_bound(ph_event_deactivate{});
    unbind();
}

// ---- Media

void dummyvoip_channel::choose_mode(const packet& described) {
    if (mode_ == mode::undecided && described)
        mode_ = channels_packet_peek(described).type == channels_type::local ? mode::local
                                                                             : mode::remote;
}

// Finds the first codec of the line that RTP channels and the other side support, and moves it to
// the front.
static bool choose_coder(channels& line, const channels& other) {
    const auto chosen = std::ranges::find_if(line.coders, [&](const coder_entry& entry) {
        const uint8_t type = channel_coder_to_media_coder(entry.coder);
        return type != media_type::none && type != media_type::unknown &&
               std::ranges::any_of(other.coders, [&](const coder_entry& theirs) {
                   return coder_compatible(entry.coder, theirs.coder, coder_match::exclusive);
               });
    });
    if (chosen == line.coders.end())
        return false;
    std::rotate(line.coders.begin(), chosen, chosen + 1);
    return true;
}

void dummyvoip_channel::line_selected(const packet& selected) {
    const dummyvoip_media_channel& call = *media();
    const channels proposed =
        channels::decode(call.user_channels ? call.user_channels : call.line_channels);
    channels line = channels::decode(selected);
    if (mode_ == mode::local && choose_coder(line, proposed))
        start_media(line, proposed.key, ice_role::controlling);
}

// Sends the line the address of the new media channel.
void dummyvoip_channel::initialized(const media_transport& own) {
    dummyvoip_media_channel* call = media();
    if (!call)
        return;
    const channels user = channels::decode(call->user_channels);
    channels line = channels::decode(call->line_channels);
    const bool agreed = choose_coder(line, user);
    channels here = line;
    here.set_media_addr(own.addr, own.rtp_port, own.t38_port);
    here.audio = own.audio;
    here.t38 = own.t38;
    if (agreed) {
        here.key = user.key;
        call->select(here.encode());
        start_media(line, user.key, ice_role::controlled);
    } else {
        call->line_channels = here.encode();
        call->request_media(channels_command::proposal, call->line_channels);
    }
}

void dummyvoip_channel::start_media(const channels& line, const srtp_key& own_key, ice_role role) {
    const coder_entry& chosen = line.coders.front();
    const candidate_section& ice = chosen.coder == coder::t38udp ? line.t38 : line.audio;
    bearer().media_config({.media_type = channel_coder_to_media_coder(chosen.coder),
                           .addr = chosen.addr,
                           .rtp_port = chosen.port,
                           .rtcp_port = static_cast<uint16_t>(chosen.port + 1),
                           .own_key = own_key,
                           .peer_key = line.key,
                           .xmit_type = static_cast<uint8_t>(chosen.pt),
                           .recv_type = static_cast<uint8_t>(chosen.pt),
                           .peer_ice = ice.empty() ? std::nullopt : std::optional(ice),
                           .ice_controlling = role == ice_role::controlling});
    media_initialized();
    send_bound(channel_event_init{{.coder = chosen.coder, .frame = chosen.xmit}});
}

// ---- Pause and unpause
// Media move when a call is held or joined with another one. Both sides pause, exchange references,
// and describe their new media.

void dummyvoip_channel::on_pause(channel_event_pause&) {
    media_close();
}

void dummyvoip_channel::on_unpause(channel_event_unpause&) {
    constexpr uint32_t relayed = 0x80000000;
    unpause_ref_ = kernel::box_unique_id() | (relay_ ? relayed : 0);
    peer_unpause_ref_ = 0;
    send_bound(channel_event_unpause_ack{unpause_ref_});
    media_close();
    mode_ = mode::unpaused;
    if (dummyvoip_media_channel* call = media())
        call->user_channels = {}; // the media that it describes have ended
}

void dummyvoip_channel::on_unpause_ack(channel_event_unpause_ack& e) {
    peer_unpause_ref_ = e.ref;
    send_bound(channel_event_unpause_start{e.ref});
}

void dummyvoip_channel::on_unpause_start(channel_event_unpause_start& e) {
    if (e.ref != unpause_ref_)
        return;
    start_seen_ = true;
    continue_unpause();
}

void dummyvoip_channel::on_unpause_done(channel_event_unpause_done& e) {
    if (e.ref != unpause_ref_)
        return;
    if (dummyvoip_media_channel* call = media())
        call->line_channels = std::move(e.channels);
    done_seen_ = true;
    continue_unpause();
}

void dummyvoip_channel::continue_unpause() {
    if (!start_seen_ && !done_seen_)
        return;
    if (!media_close())
        return; // media_closed() will call this again
    if (std::exchange(start_seen_, false))
        send_bound(
            channel_event_unpause_done{.ref = peer_unpause_ref_ ? peer_unpause_ref_ : unpause_ref_,
                                       .channels = packet_from_type(channels_type::remote)});
    if (std::exchange(done_seen_, false))
        restart_media();
}

void dummyvoip_channel::restart_media() {
    dummyvoip_media_channel* call = media();
    if (!call)
        return;
    const channels_type type = channels_packet_peek(call->line_channels).type;
    relay_ = type == channels_type::relay;
    mode_ = relay_ || type == channels_type::local ? mode::local : mode::remote;
    if (mode_ == mode::remote)
        return call->request_media(channels_command::request, {});
    if (!relay_) {
        channels own = channels::decode(call->line_channels);
        media_local_config(own, own.key.tag, own.key.suite);
        call->line_channels = own.encode();
    }
    media_initialize({.user = this});
}

} // namespace tarv_os
