// Tones, announcements and music: calls that are placed only for a leg to listen to.
#pragma once

#include "common/pbx/routing/call_router.h"

#include <functional>

namespace tarv_os {

using place_call = std::function<route_result(pbx_connector_api& caller)>;

// The listener keeps its peer, and hears the source until its media are joined with another leg.
enum class tone_kind : bool { tone, music_on_hold };
route_result play_tone(pbx_connector_api& listener, tone_kind kind, const place_call& place);

// Plays a tone to a leg that has a peer. For a leg without a peer, or one that is being
// transferred, this is an ordinary call to the source.
route_result call_for_media(pbx_connector_api& leg, const place_call& place);

} // namespace tarv_os
