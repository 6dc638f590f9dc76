#include "common/pbx/legs/leg_media.h"

#include "common/pbx/legs/pbx_connector_api.h"
#include "common/voip/channel_event.h"

namespace tarv_os {

// Limits the events kept for a phone's channel before the answer. H.245 needs about ten.
constexpr size_t most_kept_events = 100;

pbx_connector_api& leg_media::end() const {
    pbx_connector_api* pair = leg_.links().mobility_pair();
    return pair && !leg_.is_media_end() ? *pair : leg_;
}

leg_media& leg_media::at_media_end() const {
    return end().media();
}

pbx_connector_api* leg_media::partner() const {
    return at_media_end().partner_;
}

void leg_media::join(pbx_connector_api& other) {
    leg_media &own = at_media_end(), &theirs = other.media().at_media_end();
    if (own.partner_ == &theirs.leg_ || &own == &theirs)
        return;
    own.leave();
    theirs.leave();
    if (own.leg_.ended() || theirs.leg_.ended() || own.partner_ || theirs.partner_)
        return; // an observer has joined or ended one of the legs meanwhile
    own.partner_ = &theirs.leg_;
    theirs.partner_ = &own.leg_;
}

void leg_media::join_unpause(pbx_connector_api& other) {
    join(other);
    unpause();
}

void leg_media::unjoin() {
    at_media_end().leave();
}

void leg_media::leave() {
    pbx_connector_api* const former = std::exchange(partner_, nullptr);
    if (!former)
        return;
    former->media().partner_ = nullptr;
    needs_new_media_ = former->media().needs_new_media_ = true;
    for (pbx_connector_api* leg : {former, &leg_}) {
        if (leg->marks().plays_tone && !leg->links().peer_or_caller())
            leg->release();
        else
            leg->state().set_flag(call_flag::hears_music, false);
    }
}

void leg_media::pause() {
    unjoin();
    end().channel_xmit(channel_event_pause{});
}

void leg_media::unpause() {
    pbx_connector_api &own = end(), *theirs = partner();
    if (!theirs || !own.is_media_end() || !theirs->is_media_end())
        return;
    needs_new_media_ = own.media().needs_new_media_ = theirs->media().needs_new_media_ = false;
    own.channel_xmit(channel_event_unpause{});
    theirs->channel_xmit(channel_event_unpause{});
}

bool leg_media::pass_on(event& e) const {
    pbx_connector_api *hearer = partner(), *far = leg_.links().far_leg();
    const bool early =
        !hearer && far && !leg_.state().was_connected() && !far->state().was_connected();
    std::vector<event>& kept = leg_.setup().early_media_events;
    if (early && leg_.setup().early_media.channels && kept.size() < most_kept_events) {
        kept.push_back(std::move(e));
        return true;
    }
    if (early)
        hearer = &far->media().end();
    if (!hearer || !hearer->is_media_end())
        return false;
    hearer->channel_xmit(std::move(e));
    return true;
}

bool leg_media::needs_new_media() const {
    pbx_connector_api* pair = leg_.links().mobility_pair();
    return needs_new_media_ || (pair && pair->media().needs_new_media_);
}

} // namespace tarv_os
