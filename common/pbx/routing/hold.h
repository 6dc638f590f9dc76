// Who of two peers hears whom, and hold by the PBX for a party whose endpoint doesn't do it itself.
#pragma once

namespace tarv_os {

class event;
class pbx_connector_api;

// Two peers hear each other. Beside one that an application has put aside (leg_marks::is_away) the
// other hears music, until that application or the phone retrieves; no transfer ends it.
void connect_media(pbx_connector_api& a, pbx_connector_api& b);
void begin_media(pbx_connector_api& a, pbx_connector_api& b); // the same between new peers

// Tells the leg's peer, and plays it music. False without a peer, or when that is held already.
bool hold(pbx_connector_api& leg);
void retrieve(pbx_connector_api& leg); // tells a held peer, and connects the media of the two
void end_hold(pbx_connector_api& leg); // only tells it, for it is about to get another party
void end_hold(pbx_connector_api& leg, pbx_connector_api* held); // which has got one already
void forget_hold(pbx_connector_api& leg); // its endpoint has another party, who doesn't hold
// Its phone holds or retrieves. False when its peer is to hear of that.
bool take_hold(pbx_connector_api& leg, const event& facility);

void play_music_on_hold(pbx_connector_api& leg); // until its media are joined with others

} // namespace tarv_os
