// Hold by the PBX, for a party whose endpoint doesn't do it itself.
#pragma once

namespace tarv_os {

class pbx_connector_api;

// Tells the leg's peer, and plays it music. False without a peer, or when that is held already.
bool hold(pbx_connector_api& leg);
void retrieve(pbx_connector_api& leg); // tells a held peer, and joins the two anew
void end_hold(pbx_connector_api& leg); // only tells it, for it is about to get another party

// Between new peers. One that an application has on hold stays so, and the other hears music.
void begin_media(pbx_connector_api& a, pbx_connector_api& b);

void play_music_on_hold(pbx_connector_api& leg); // until its media are joined with others

} // namespace tarv_os
