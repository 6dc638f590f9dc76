// Passes facilities (supplementary services) from one leg to the other. Normally they are passed
// unchanged, if the other leg accepts their encoding. If the map of the call has the flag "i",
// known facilities are translated and unknown ones are dropped. Some services are handled by the
// relay itself.
#pragma once

#include "common/relay/call/relay_context.h"

namespace tarv_os {

// The way to handle one facility.
struct facility_action {
    enum class kind : uint8_t {
        unknown, // passed unchanged, but dropped if the call translates facilities
        known,   // passed unchanged, or translated if the call translates facilities
        dropped,
        unchanged, // passed as received, in any call
        replaced
    };
    facility_action(kind is) : is(is) {}
    // Replaces the facility. If there is no replacement, the action is `otherwise`.
    static facility_action instead(packet replacement, kind otherwise);

    kind is;
    packet replacement;
};

// A decoded facility from a leg. If it belongs to a transfer, its handler may exchange the legs'
// contents.
struct received_facility {
    relay_connector &from, &to;
    relay_entity& call;
    relay_context& relay;
    event& carrier;
    int32_t encoding; // sort key of the received packet, which identifies the encoding
};

// Returns the facilities to pass to the other leg.
packet_list receive_fty(relay_connector& from, event& carrier, packet_list facilities);
// Passes all facilities of the event to the other leg.
void pass_facilities(relay_connector& from, event& carrier);

// Moves the last FTY_DIVERTING_LEG2 from the setup to the call. The outgoing setup gets this
// facility with a mapped number.
void extract_diversion(relay_entity& call, sig_event_setup& setup);
void pass_notifications(const relay_connector& from, sig_event_alert& alert);
// Changes the party at a leg: ends a call record, and begins the next.
void change_party(relay_connector& leg, party_number number, const ucs2_text& name);
void prepend(packet_list& list, packet first); // ignores null

// The services in other files. Each returns none for facilities of other services.
std::optional<facility_action> on_diversion_facility(const received_facility& received,
                                                     event& facility);
std::optional<facility_action> on_transfer_facility(const received_facility& received,
                                                    event& facility);
std::optional<facility_action> on_isdn_transfer_facility(const received_facility& received,
                                                         event& facility);
std::optional<facility_action> on_completion_facility(const received_facility& received,
                                                      event& facility);

// The base class of services. Their handlers set `action`.
class facility_service : protected received_facility {
public:
    explicit facility_service(const received_facility& received) : received_facility(received) {}

protected:
    using enum facility_action::kind;

    template <auto... Handlers, class Service>
    std::optional<facility_action> handle(Service& service, event& facility) {
        if (!dispatch<Handlers...>(service, facility))
            return std::nullopt;
        return std::move(action);
    }
    void replace_by(const event& other, facility_action::kind otherwise) {
        action = facility_action::instead(to.encode(other), otherwise);
    }

    facility_action action = unknown;
};

} // namespace tarv_os
