#include "common/pbx/routing/tone.h"

#include "common/pbx/legs/leg_table.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/routing/call_attempt.h"

namespace tarv_os {

// Calls the source of a tone on behalf of the listener, and is the listener's media partner until
// the source answers.
class pbx_dialtone final : public pbx_connector_api {
public:
    MEM_CLASS(pbx_dialtone, "pbx_dialtone")

    pbx_dialtone(const pbx_connector_api& listener, tone_kind kind)
        : pbx_connector_api(listener.pbx()), kind_(kind) {
        parties().own = listener.parties().own;
        marks().has_media = true;
        marks().plays_tone = true;
    }

private:
    void send(event e) override {
        if (e.is<sig_event_conn>())
            join_source();
        else if (pbx_connector_api* source = links().far_leg();
                 source && e.is<sig_event_user_info>())
            source->xmit(std::move(e));
        else
            pbx_connector_api::send(std::move(e));
    }

    void join_source() {
        pbx_connector_api *source = links().peer(), *listener = media().partner();
        if (!source || !listener)
            return end();
        links().set_peer(nullptr);
        source->marks().plays_tone = true;
        listener->media().join_unpause(*source); // ends this leg
        if (listener->media().partner() != &source->media().end())
            return source->release();
        if (!listener->state().was_connected())
            listener->xmit(sig_event_progress{.in_band_info = true});
        listener->state().set_flag(call_flag::hears_music, kind_ == tone_kind::music_on_hold);
    }

    const tone_kind kind_;
};

route_result play_tone(pbx_connector_api& listener, tone_kind kind, const place_call& place) {
    pbx_connector_api* const heard_before = listener.media().partner();
    pbx_dialtone& stand_in = listener.pbx().legs().make<pbx_dialtone>(listener, kind);
    listener.media().join(stand_in);
    const route_result result = stand_in.media().partner()
                                    ? place(stand_in)
                                    : route_result::refused(cause_normal_unspecified);
    if (result)
        return result;
    stand_in.end();
    if (heard_before && !heard_before->released())
        listener.media().join(*heard_before);
    return result;
}

route_result call_for_media(pbx_connector_api& leg, const place_call& place) {
    const bool stays = leg.links().peer() && !call_attempt::of(leg);
    return stays ? play_tone(leg, tone_kind::tone, place) : place(leg);
}

} // namespace tarv_os
