// The classes of the H.323 stack. Its folders, the lowest first. Only the first three see bytes and
// ASN.1, and turn them into values:
//
//     h225/        Q.931 messages with their user-user element, RAS messages, tokens
//     h245/        control messages and the elements of fast start
//     h450/        supplementary services, and the facility entity
//
// The others work on those values. A class that needs a higher folder is declared low, and the
// functions in question stand there:
//
//     channel/     the media of a call: fast start, the H.245 session, pause and resume
//     provider/    what the others see of the module and its signalings: settings, listeners,
//                  connections
//     ras/         a signaling's registration at a gatekeeper, and what both sides of RAS share
//     gatekeeper/  the endpoints that register here
//     call/        one call, its states and messages, and the object that the call logic holds
//     module/      makes and finds all others: the module, its signalings and their calls
//
// Who owns whom:
//
//     h323 ─┬─ h323_signaling ─┬─ h323_socket
//           │                  ├─ h323_call
//           │                  ├─ h323_call_user ── h323_channel
//           │                  └─ ras_endpoint
//           ├─ h323_ras ── h323_ras_client
//           └─ h323_gk_user
#pragma once

namespace tarv_os {

class h323;
class h323_signaling;
class h323_socket;

class h323_call;
class h323_call_user;
class h323_channel;

class ras_endpoint;

class h323_gk_user;
class h323_ras;
class h323_ras_client;

} // namespace tarv_os
