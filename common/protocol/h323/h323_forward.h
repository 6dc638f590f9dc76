// Forward declarations for the H.323 stack. Its folders, from the bottom up. Only the first three
// handle encoded bytes and ASN.1, and turn them into values:
//
//     h225/        Q.931 messages with their user-user element, RAS messages, tokens
//     h245/        control messages and the elements of fast start
//     h450/        supplementary services, and the facility entity
//
// The others work on those values. A class that needs a higher folder is declared in its own one,
// and the functions that need it are defined in the higher one:
//
//     channel/     the media of a call: fast start, the H.245 session, pause and resume
//     provider/    the module and its signalings as the others see them: settings, listeners,
//                  connections
//     ras/         a signaling's registration with a gatekeeper, and what both sides of RAS share
//     gatekeeper/  the endpoints that register here
//     call/        one call, its states and messages, and its handle for the call layer
//     module/      the module, its signalings and their calls: creates and finds all others
//
// Ownership:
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
