// The radio of a DECT system: a base station that registers at the masters, tells the handsets and
// what they do to and fro between air side and master, and runs their calls.
//
//     USERS-MODULE dectradio RADIO PROVIDER ARGUMENT AIR DISPLAY USERS COMMANDS STREAMS
//         SRTP-STREAMS [/OPTION ...]
//
// It is a sub-object of the module `dectusers`. The map of this room:
//     .              the module, its options, status and commands; what the parts see of each other
//                    (radio_context.h)
//     registration/  the registrations at masters, and how a new radio finds one
//     handsets/      the copy of the system's handsets, and their news between air side and master
//     call/          what one handset does at this radio: all its calls, keys, tones and texts
//     air/           the legs towards the handset, and those of its moves to another radio
//     master_leg/    the legs towards the master
//     broadcast/     calls that reach a handset through all radios near it
//
// The radio owns its calls, and a call its legs. A leg sees its call by air_leg_owner or
// master_leg_owner, and the call its legs by air_leg and radio_master_leg: neither knows the
// other's insides, and each is tested with the other played.
#pragma once

#include "common/dect/radio/call/leg_factory.h"
#include "common/dect/radio/radio_context.h"
#include "common/dect/radio/registration/dectradio_reg_if.h"
