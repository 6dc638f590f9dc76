// Presence bodies: PIDF (RFC 3863) with RPID, the data model and CIPID (RFC 4480, 4479, 4482), and
// resource lists made of such documents (RFC 4662).
#pragma once

#include "common/lib/str.h"
#include "common/voip/fty_event.h"

#include <span>
#include <vector>

namespace tarv_os {

// A received presence document.
class sip_presence {
public:
    struct tuple {
        text contact;
        presence::status status = presence::open;
        presence::activity activity = presence::none;
    };
    struct person {
        presence::activity activity = presence::none;
        text user_input;
        text note;
        bool dnd = false;
    };
    // Limit for tuples and for persons; further elements are ignored.
    static constexpr size_t max_entries = 5;

    explicit sip_presence(bool trace) : trace_(trace) {}

    // Reads a PIDF document. Also returns true for the index of a resource list, but ignores its
    // contents.
    bool decode(str::view body);
    // Returns one event for each part of a multipart body that contains a tuple.
    std::vector<fty_event_presence_notify> decode_list(const packet& body,
                                                       str::view boundary) const;

    tuple first_tuple() const { return tuples.empty() ? tuple() : tuples.front(); }
    person first_person() const { return persons.empty() ? person() : persons.front(); }

    text entity; // the URI without "sip:" or "sips:"
    text display_name;
    std::vector<tuple> tuples;
    std::vector<person> persons;

private:
    trace_switch trace_;
};

// These functions create presence bodies. Entity and contacts may have angle brackets. Facilities
// other than FTY_PRESENCE_NOTIFY are ignored.

struct presence_document {
    text entity;
    text contact;
    uint32_t status = presence::open;
    uint32_t activity = presence::none;
    text note;
    bool dnd = false;
};
std::string sip_presence_encode_simple(const presence_document& document);

// Creates a tuple and a person for each event.
std::string sip_presence_encode_full(const text& entity, std::span<const event> facilities,
                                     const text& display_name);
// Creates the short form for unified-communications clients: only the first event with the status
// "open".
std::string sip_presence_encode_status(const text& entity, std::span<const event> facilities,
                                       const text& display_name);
// Adds a part to the body for each event. Offline contacts are omitted, unless all are offline.
// Returns true if the body is complete, that is, if the last event says that no more will follow.
// An event without a party describes `resource`.
bool sip_presence_encode_list(packet& body, std::span<const event> facilities, str::view boundary,
                              const text& resource = {});

} // namespace tarv_os
