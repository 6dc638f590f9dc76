// The radio of a DECT system: a base station that registers at the masters, relays data and events
// of the handsets between air side and master, and runs their calls.
//
//     USERS-MODULE dectradio RADIO PROVIDER ARGUMENT AIR DISPLAY USERS COMMANDS STREAMS
//         SRTP-STREAMS [/OPTION ...]
//
// It is a sub-object of the module `dectusers`. The folders, from the lowest layer up:
//     context/       the options and other settings, and the state that all parts share
//     interface/     the interfaces between calls, their legs and the registrations
//     broadcast/     calls that reach a handset through all radios near it
//     master_leg/    the legs towards the master
//     air/           the legs towards the handset, and the handovers to and from other radios
//     call/          one handset at this radio: all its calls, keys, tones and texts
//     handsets/      the copy of the system's handsets; the relay between air side and masters
//     registration/  the registrations at masters, and how a new radio finds one
//     .              the module, its form, commands and status reports; the distribution of calls
//                    and of the masters' messages
//
// The radio owns its calls, and a call its legs. A leg uses its call through air_leg_owner or
// master_leg_owner, and the call its legs through air_leg and radio_master_leg, so that each can be
// tested with a fake of the other.
#pragma once

#include "common/dect/radio/context/radio_context.h"
#include "common/dect/radio/interface/dectradio_reg_if.h"
#include "common/dect/radio/interface/leg_factory.h"
