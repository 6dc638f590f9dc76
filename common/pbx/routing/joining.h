// Joins two legs as peers.
#pragma once

#include "common/voip/cause.h"
#include "common/voip/fty/fty_transfer.h"

#include <vector>

namespace tarv_os {

class pbx_connector_api;
class pbx_user;
struct sig_event_conn;

// Makes two legs each other's peers, which they aren't yet. Releases their former peers, and all
// legs that still ring for them. Doesn't change their media.
void make_peers(pbx_connector_api& a, pbx_connector_api& b);
// Like make_peers(), but also connects their media.
void replace_peer(pbx_connector_api& leg, pbx_connector_api& new_peer);
// Like make_peers(), but also connects their media, and notifies each endpoint of its new party. If
// the call of an endpoint isn't answered yet, it is answered now.
void connect_transferred(pbx_connector_api& transferred, pbx_connector_api& target);

// True if the leg's call brings a text message, or lights or clears the lamp for waiting messages.
// All phones of the user must receive it, also after one of them has answered.
bool is_for_all_phones(const pbx_connector_api& leg);
// Called when a leg has found its party. Stops all other ringing for the leg, and completes its
// transfer.
void party_found(pbx_connector_api& leg);
// Releases only this leg, not the legs linked with it.
void unlink_and_release(pbx_connector_api& leg, const cause_ie& cause = {});
// Releases several legs that ring for one caller. Unlinks all of them first, so that the caller
// doesn't wait for a leg that is about to be released.
void unlink_and_release(const std::vector<pbx_connector_api*>& ringing, const cause_ie& cause = {});
// Releases a party that has no peer and for which no phone rings any more.
void release_if_alone(pbx_connector_api& party, const cause_ie& cause = {});

// True for announcements, conferences and places where calls are parked. Never join two of them:
// their call would never end.
bool never_hangs_up(const pbx_connector_api& party);

// Whether a leg may be joined with a leg of that user. Joining two outside lines can be forbidden;
// the attempt is then logged as an error.
bool may_join(const pbx_connector_api& leg, const pbx_user* other);

// Notifies a leg's endpoint that it is now connected with the leg's remote address.
void send_ct_complete(pbx_connector_api& leg, transfer_end::kind end);
// Adds the name of the leg's remote address to the answer, unless it has one.
void add_connected_name(const pbx_connector_api& leg, sig_event_conn& conn);

} // namespace tarv_os
