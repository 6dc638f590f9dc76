// Supplementary services on their way from one leg to the other. A call passes them on as they are,
// where the other leg reads that encoding; one whose map has the flag "i" translates those that it
// knows, and drops the rest. In some the relay takes part itself.
#pragma once

#include "common/relay/call/relay_context.h"

namespace tarv_os {

// What becomes of one facility.
struct facility_fate {
    enum class kind : uint8_t {
        unknown, // goes on only in a call that doesn't translate
        known,   // is translated, in a call that does
        dropped,
        unchanged, // goes on as it came
        replaced
    };
    facility_fate(kind is) : is(is) {}
    // Without a packet the other fate holds.
    static facility_fate instead(packet replacement, kind otherwise);

    kind is;
    packet replacement;
};

// A facility that has come from a leg, decoded. A transfer may change what the legs hold.
struct received_facility {
    relay_connector &from, &to;
    relay_entity& call;
    relay_context& relay;
    event& carrier;
    int32_t encoding; // the sort key of its packet
};

// Returns those that go on to the other leg.
packet_list receive_fty(relay_connector& from, event& carrier, packet_list facilities);
void pass_facilities(relay_connector& from, event& carrier); // the same with its own

// The last FTY_DIVERTING_LEG2 leaves the setup: it goes on with its number mapped.
void take_diversion(relay_entity& call, sig_event_setup& setup);
void pass_notifications(const relay_connector& from, sig_event_alert& alert);
// The party at a leg has changed: one record ends, and the next begins.
void change_party(relay_connector& leg, party_number number, const ucs2_text& name);
void put_in_front(packet_list& list, packet first); // nothing for none

// The services that have files of their own; none for a facility that isn't theirs.
std::optional<facility_fate> take_diversion_facility(const received_facility& received,
                                                     event& facility);
std::optional<facility_fate> take_transfer_facility(const received_facility& received,
                                                    event& facility);
std::optional<facility_fate> take_isdn_transfer_facility(const received_facility& received,
                                                         event& facility);
std::optional<facility_fate> take_completion_facility(const received_facility& received,
                                                      event& facility);

// The base of the classes that handle these: each handler may set the fate.
class facility_service : protected received_facility {
public:
    explicit facility_service(const received_facility& received) : received_facility(received) {}

protected:
    using enum facility_fate::kind;

    template <auto... Handlers, class Service>
    std::optional<facility_fate> handle(Service& service, event& facility) {
        if (!dispatch<Handlers...>(service, facility))
            return std::nullopt;
        return std::move(fate);
    }
    void replace_by(const event& other, facility_fate::kind otherwise) {
        fate = facility_fate::instead(to.encode(other), otherwise);
    }

    facility_fate fate = unknown;
};

} // namespace tarv_os
