// Forward declarations for the SIP stack. The lower layer doesn't depend on the upper one:
//
//     message/      messages, their headers and addresses
//     body/         the documents that messages carry
//     description/  the media of one side as plain values: codecs, streams, SDP text
//     transaction/  one request and its responses
//     transport/    one local port, its sockets and connections
//
// The folders of the upper layer, from the bottom up. Each includes only those before it, as the
// test "subsystems" checks; only call/ and negotiation/ include each other. A class that needs a
// higher folder is declared in its own one, and the functions that need it are defined in the
// higher one.
//
//     provider/      shared by all objects of a module: settings, addresses, names, causes
//     subscription/  dialogs of SUBSCRIBE and NOTIFY
//     interface/     configured by the call layer: gateways, and registrations with servers
//     endpoint/      the peers, their registrations and subscriptions here
//     dialog/        parts of a call that don't depend on it: its dialog, its parties, its timers
//     call/          the call, its states, and the call object that the call layer holds
//     negotiation/   offer and answer, and the media channel; begin with sip_session.h and
//                    sip_offer_answer.cpp
//     session/       actions of the peer and the call layer on a call, from INVITE to BYE
//     service/       messages, notifications, and the control calls that represent them
//     module/        the module, its ports, commands and status: creates and finds all others
//
// Ownership:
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
