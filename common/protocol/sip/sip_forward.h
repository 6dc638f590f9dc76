// The classes of the SIP stack, from the wire upwards. Each folder knows only those above it here.
//
//     message/      messages, their headers and addresses
//     body/         the documents that messages carry
//     transaction/  one request and its responses
//     transport/    one local port, its sockets and connections
//
// The last three know each other:
//
//     provider/     the module, its interfaces and their registrations at servers
//     endpoint/     the peers, their registrations here, subscriptions, and what they send
//     call/         one dialog, its media, and the objects that the call layer holds
//
// Who owns whom:
//
//     sip ─┬─ sip_port ─┬─ sip_transaction
//          │            └─ sip_client ── sip_subscription
//          ├─ sip_registrar
//          └─ sip_signaling ─┬─ sip_reg ── sip_subscription
//                            ├─ sip_subscription
//                            ├─ sip_call_user ── sip_channel
//                            └─ sip_call
#pragma once

namespace tarv_os {

class SIPMessage;
class SIP_Body;
class SIP_URI;

class sip_transaction;
class sip_tac;
class sip_tac_invite;
class sip_tas;
class sip_tas_invite;

class sip;
class sip_port;
class sip_signaling;
class sip_reg;

class sip_client;
class sip_registrar;
class sip_subscription;

class sip_call;
class sip_call_user;
class sip_channel;

} // namespace tarv_os
