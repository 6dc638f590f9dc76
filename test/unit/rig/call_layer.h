// The call layer above a protocol stack. The test plays it with these objects.
#pragma once

#include "common/lib/format.h"
#include "common/lib/str.h"
#include "common/voip/fty_event.h"
#include "common/voip/media/channels.h"
#include "common/voip/signaling.h"
#include "test/unit/no_script.h"

#include <span>
#include <stdexcept>

namespace tarv_os {

// Records the events that it receives. The test can also send events to the other object,
// `partner`.
template <class Serial = serial>
class event_recorder : public Serial {
public:
    explicit event_recorder(const char* name = "APP") : Serial(name) {}

    // Returns the names of the events received since the last call: "SIG_ALERT
    // SIG_FACILITY(FTY_REMOTE_HOLD)".
    std::string received() {
        std::string names;
        for (const event& e : news())
            if (!e.is<sig_event_media_info>())
                names += (names.empty() ? "" : " ") + described(e);
        return names;
    }
    template <class E>
    const E& last() const { // the newest event of that class, including those inside facilities
        for (auto at = events.rbegin(); at != events.rend(); ++at) {
            if (const E* found = at->template as<E>())
                return *found;
            for (const packet& facility : facilities_of(*at))
                if (facility.held_event() && facility.held_event()->is<E>())
                    return *facility.held_event()->as<E>();
        }
        throw std::logic_error(lib_string("no %s came", E::type.name)); // fails only this test
    }
    void forget() {
        events.clear();
        returned_ = 0;
    }

    using Serial::send;
    void send(event e) { // sends to `partner`
        this->send(partner, std::move(e));
        serial_queue_run();
    }
    void send_facility(event facility) {
        send(sig_event_facility{.facilities = {{event_to_packet(std::move(facility))}}});
    }

    serial_ref partner;
    std::vector<event> events;

protected:
    std::span<const event> news() {
        return std::span(events).subspan(std::exchange(returned_, events.size()));
    }

private:
    void serial_event(serial*, event& e) override { events.push_back(std::move(e)); }

    template <class... E>
    static const packet_list& facilities_among(const event& e) {
        static const packet_list none;
        const packet_list* found = &none;
        ((e.is<E>() ? found = &e.as<E>()->facilities : found), ...);
        return *found;
    }
    static const packet_list& facilities_of(const event& e) {
        return facilities_among<sig_event_setup, sig_event_progress, sig_event_alert,
                                sig_event_conn, sig_event_disc, sig_event_rel, sig_event_facility>(
            e);
    }
    static std::string described(const event& e) {
        std::string inner;
        for (const event& facility : fty_packets_to_events(facilities_of(e)))
            inner += (inner.empty() ? "(" : " ") + described(facility);
        return (e.type()->name ? e.type()->name : "?") + inner + (inner.empty() ? "" : ")");
    }

    size_t returned_ = 0;
};

// The call layer's side of a call object, and of its channel.
struct app_call : event_recorder<> {
    event_recorder<> channel;
    serial_ref interface;

    call* its_call() const { return static_cast<call*>(partner.get()); }

    void send_media(call_media media) { send(sig_event_channels{.media = std::move(media)}); }
    void close_channel() { send(serial_event_close{.closing = channel.partner.get()}); }
    // Returns the events up to the end of the call. The stack sends SIG_REL only after the call
    // layer has closed the deactivated channel.
    std::string received_until_release() {
        if (str::contains(channel.received(), "PH-DEACTIVATE"))
            close_channel();
        return received();
    }
    void close() { // only after SIG_REL
        close_channel();
        send(interface, serial_event_close{.closing = partner.get()});
        serial_queue_run();
    }
};

inline voip_provider& provider_in(module_entity& stack) {
    return *get_interface<voip_provider>(*stack.get_serial());
}

// Returns G.711 A-law media of a device at 10.0.0.2.
inline call_media app_media(channels_command command, uint16_t port = 4000,
                            channels_type type = channels_type::remote) {
    channels record{.type = type};
    record.add_coder({.coder = coder::g711a,
                      .xmit = 20,
                      .recv = 20,
                      .rate = 8000,
                      .addr = ip_addr::v4(10, 0, 0, 2),
                      .port = port,
                      .pt = 8});
    return {.channels = record.encode(), .command = command, .channel = any_channel};
}

inline uint16_t first_port_of(const call_media& media) {
    return channels::decode(media.channels).coders.at(0).port;
}

// Returns the port to which this side was last told to send its media, or 0 if there is none.
inline uint16_t peer_port(app_call& side) {
    uint16_t port = 0;
    for (event& e : side.events)
        if (const call_media* media = sig_media_of(e))
            if (const channels told = channels::decode(media->channels); !told.coders.empty())
                port = told.coders[0].port;
    return port;
}

// A party in a call, with media at one port. follow() accepts every media request received since
// the last call.
struct agreeing_party {
    app_call& call;
    uint16_t port;
    uint16_t sends_to = 0;
    size_t seen = 0; // number of the call's events that follow() has handled

    void follow() {
        while (seen < call.events.size()) {
            event& e = call.events[seen++];
            const call_media* const media = sig_media_of(e);
            if (!media)
                continue;
            if (const channels told = channels::decode(media->channels); !told.coders.empty())
                sends_to = told.coders[0].port;
            if (!e.is<sig_event_channels>())
                continue;
            if (media->command == channels_command::proposal)
                call.send_media(app_media(channels_command::select, port));
            else if (media->command == channels_command::request)
                call.send_media(app_media(channels_command::proposal, port));
        }
    }
};

} // namespace tarv_os
