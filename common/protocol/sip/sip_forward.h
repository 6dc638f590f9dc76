// The classes of the SIP stack. The lower layer knows nothing of the upper one:
//
//     message/      messages, their headers and addresses
//     body/         the documents that messages carry
//     transaction/  one request and its responses
//     transport/    one local port, its sockets and connections
//
// The folders of the upper layer, the lowest first. Each includes only those before it, as the test
// "rooms" checks; call/ and negotiation/ know each other. A class that needs a higher folder is
// declared low, and the functions in question stand there.
//
//     provider/      what all objects of a module share: settings, addresses, names, causes
//     subscription/  dialogs of SUBSCRIBE and NOTIFY
//     interface/     what the call layer configures: gateways, and registrations at servers
//     endpoint/      the peers, their registrations and subscriptions here
//     dialog/        what a call is made of that knows no call: its dialog, its parties, its timers
//     call/          the call, its states, and the call object that the call layer holds
//     negotiation/   offer and answer, the choice of coders, and the media channel
//     session/       what peer and call layer do to a call, from INVITE to BYE
//     service/       messages, notifications, and the control calls that stand for them
//     module/        makes and finds all others: the module's life, its ports, commands and status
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
class sip_provider;
class sip_port;
class sip_signaling;
class sip_reg;

class sip_client;
class sip_registrar;
class sip_subscription;
class sip_inbound_subscription;
class sip_outbound_subscription;

class sip_call;
class sip_call_user;
class sip_channel;

} // namespace tarv_os
