// The radio of a DECT system: a base station that registers at the masters, tells the handsets and
// what they do to and fro between air side and master, and runs their calls.
//
//     USERS-MODULE dectradio RADIO PROVIDER ARGUMENT AIR DISPLAY USERS COMMANDS STREAMS
//         SRTP-STREAMS [/OPTION ...]
//
// It is a sub-object of the module `dectusers`. The map of this room, the lowest first:
//     context/       the options and other settings, and what all parts see of the radio
//     interface/     how calls, their legs and the registrations see each other
//     broadcast/     calls that reach a handset through all radios near it
//     master_leg/    the legs towards the master
//     air/           the legs towards the handset, and those of its moves to another radio
//     call/          what one handset does at this radio: all its calls, keys, tones and texts
//     handsets/      the copy of the system's handsets, and their news between air side and master
//     registration/  the registrations at masters, and how a new radio finds one
//     .              the module, its form and commands; what it tells of itself; the way of each
//                    call and of each message of a master
//
// The radio owns its calls, and a call its legs. A leg sees its call by air_leg_owner or
// master_leg_owner, and the call its legs by air_leg and radio_master_leg: neither knows the
// other's insides, and each is tested with the other played.
#pragma once

#include "common/dect/radio/context/radio_context.h"
#include "common/dect/radio/interface/dectradio_reg_if.h"
#include "common/dect/radio/interface/leg_factory.h"
