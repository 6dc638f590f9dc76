// Tones, announcements and music: calls that are placed only for a leg to listen to.
#pragma once

#include "common/pbx/routing/call_router.h"

#include <functional>

namespace tarv_os {

using place_call = std::function<route_result(pbx_connector_api& caller)>;

// The listener keeps its peer, and hears the source until its media are joined with another leg.
enum class tone_kind : bool { tone, music_on_hold };
route_result play_tone(pbx_connector_api& listener, tone_kind kind, const place_call& place);

// The same for a leg that keeps its peer. A leg without one, or on its way to another, places the
// call itself.
route_result call_for_media(pbx_connector_api& leg, const place_call& place);

} // namespace tarv_os
