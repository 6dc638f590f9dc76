// Media between two peers, and hold by the PBX on behalf of an endpoint.
#pragma once

namespace tarv_os {

class event;
class pbx_connector_api;

// Connects the media of two peers. If an application holds the call for one of them
// (leg_marks::holds_by_pbx), the other hears music until that application or the phone retrieves
// the call. A transfer doesn't end this.
void connect_media(pbx_connector_api& a, pbx_connector_api& b);
// Like connect_media(), for new peers: notifies a party that is now on hold.
void begin_media(pbx_connector_api& a, pbx_connector_api& b);

// Notifies the leg's peer and plays it music. False without a peer, or if it is held already.
bool hold(pbx_connector_api& leg);
void retrieve(pbx_connector_api& leg); // notifies a held peer, and connects their media
void end_hold(pbx_connector_api& leg); // notifies the peer, which is about to get another party
// Ends the hold of `held`, which already has a new peer.
void end_hold(pbx_connector_api& leg, pbx_connector_api* held);
// Call this when the leg's endpoint has a new party. If the former one has held the peer, that hold
// ends with the first media of the new party, unless that party ends it itself.
void forget_hold(pbx_connector_api& leg);
void end_former_hold(pbx_connector_api& leg);
// Handles a hold, a retrieval or their results from the leg's phone. False: the facility is for the
// peer.
bool handle_hold(pbx_connector_api& leg, const event& facility);

// Plays music until the leg's media are joined with another leg.
void play_music_on_hold(pbx_connector_api& leg);

} // namespace tarv_os
