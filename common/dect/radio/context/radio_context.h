// Everything that the parts of a DECT radio share.
#pragma once

#include "common/dect/radio/context/radio_options.h"
#include "common/dect/radio/context/radio_system.h"
#include "common/os/serial_ptr.h"
#include "common/voip/ph_event.h"
#include "common/voip/signaling.h"

namespace tarv_os {

class dectdisplay_if;
class radio_leg_factory;
class radio_masters;

struct radio_statistics {
    uint32_t calls_in = 0;
    uint32_t calls_out = 0;
    uint32_t handovers = 0;
    uint32_t handovers_cancelled = 0;
    uint32_t since = 0; // uptime at which counting began
};

// Counts the media streams in use, and notifies the air side when none is left.
class stream_budget {
public:
    stream_budget() = default;
    stream_budget(const stream_budget&) = delete;

    virtual uint32_t limit() const = 0; // 0: unlimited
    uint32_t in_use() const { return in_use_; }
    // Notifies the air side if the last stream was taken or is free again. Call this after the
    // setup of a new call, since a busy air side refuses calls.
    virtual void check_limit() = 0;

protected:
    virtual ~stream_budget() = default; // virtual since friends could delete it

private:
    friend class stream_in_use;
    uint32_t in_use_ = 0;
};

// One stream in use by a leg.
class stream_in_use {
public:
    explicit stream_in_use(stream_budget& of) : budget_(of) { ++budget_.in_use_; }
    stream_in_use(const stream_in_use&) = delete;
    ~stream_in_use() {
        --budget_.in_use_;
        budget_.check_limit();
    }

private:
    stream_budget& budget_;
};

struct radio_context {
    serial& self;          // parent of calls and legs; receives their SERIAL_CLOSE
    const char* name;      // of the module's instance
    const char* full_name; // "DECT RADIO": the instance and the radio
    const radio_options& options;
    radio_system& users;
    radio_masters& masters;
    radio_leg_factory& legs;
    stream_budget& streams;

    serial_ptr<voip_provider> provider; // H.323, towards the masters
    serial_ptr<signaling> air;          // the handsets' side; null when there is none
    serial_ptr<serial> faults;          // "LOG0", which receives fault records
    dectdisplay_if* display = nullptr;  // null: handsets get no texts
    call* air_listener = nullptr; // receives the handsets' calls; null until the air side is set up

    bool system_argument_zero = false; // ARGUMENT on the command line is 0
    // ARGUMENT contains an "A": the handset's keys are sent as keypad information, and a party that
    // holds the call doesn't stop the media.
    bool system_argument_has_a = false;

    // True if the masters send the radio all their handsets. Otherwise handsets roam between
    // masters, and the radio knows only those located here.
    bool knows_all_handsets() const { return system_argument_zero; }

    uint32_t trace_mask = 1;
    radio_statistics statistics;
    uint16_t transfer_identity = 0; // last transfer identity given to a master

    bool traces(uint32_t category) const { return trace_mask & category; }
    uint32_t air_call_options() const; // options for each call on the air side

    // The tone for a signal from the network: PH-TONE-ON or PH-TONE-OFF.
    event tone_for_signal(uint8_t signal) const;
};

} // namespace tarv_os
