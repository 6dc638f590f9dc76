// Pairs the members of an event with the components of an argument or result. One function of such
// pairs serves both directions:
//
//     static void map_waiting(fields& f, fty_event_call_waiting& e) {
//         f(callWaitingArg.nbOfAddWaitingCalls, e.count);
//     }
#pragma once

#include "common/protocol/h323/h450/h450_types.h"
#include "common/voip/fty/fty_party.h"
#include "common/voip/sig_event.h"

namespace tarv_os::h450 {

// The first alias of each kind in an address.
struct aliases {
    party_number number;       // read from "e164" only
    party_number typed_number; // read from "e164" or a party number; written as its type requires
    std::string private_digits;
    ucs2_text name;
    text url;
    std::array<uint8_t, 4> ip{};
    uint16_t port = 0;
};

// Mandatory components are always written, if necessary empty; optional ones only if the event has
// a value. Names and texts are cut to fit. Absent components read as empty.
class fields {
public:
    enum class way : uint8_t { read, write };
    fields(asn1_context& context, way direction) : context_(context), way_(direction) {}

    bool reading() const { return way_ == way::read; }
    asn1_context& context() { return context_; }

    // ---- Numbers, flags, enumerations, and choices without contents

    template <std::integral T>
    void operator()(const asn1& type, T& value) {
        if (reading())
            value = static_cast<T>(type.get_int(context_));
        else
            type.put_int(
                context_,
                static_cast<int32_t>(
                    static_cast<std::conditional_t<std::is_same_v<T, char>, uint8_t, T>>(value)));
    }
    // An optional component: written if `present` holds. If it is absent, reads as `absent`.
    template <std::integral T>
    void when(bool present, const asn1& type, T& value, std::type_identity_t<T> absent = {}) {
        if (reading() ? type.is_present(context_) : present)
            (*this)(type, value);
        else if (reading())
            value = absent;
    }
    template <std::integral T>
    void unless_zero(const asn1& type, T& value) {
        when(value && static_cast<uint32_t>(value) <= 0xffff, type, value);
    }
    void write_only(const asn1& type, int32_t value);

    // ---- Parties

    void operator()(const EndpointAddress& type, aliases& value);
    void operator()(const EndpointAddress& type, sig_party& party);
    void operator()(const EndpointAddress& type, fty_party& party);
    void operator()(const h225::CallIdentifier& type, call_identifier& id);
    void operator()(const h225::CallIdentifier& type, std::optional<call_identifier>& id);

    // ---- Strings

    void operator()(const asn1_word_string& type, ucs2_text& value);
    void operator()(const asn1_word_string& type, text& value);
    void operator()(const asn1_octet_string& type, octets& value); // never cut
    void operator()(const asn1_octet_string& type, packet& value); // never cut
    enum class zero : uint8_t { none, sent, required };            // terminating zero of the text
    void operator()(const asn1_octet_string& type, text& value, zero end);

    // ---- Structure

    // Reads or writes whether the optional SEQUENCE is present, and returns it. When writing,
    // `present` decides.
    bool presence(const asn1_sequence& type, bool present);

    template <class Item, class Value, class Map>
    void list(const asn1_list<Item>& type, std::vector<Value>& values, size_t most, Map map) {
        values.resize(std::min<size_t>(reading() ? type.get_count(context_) : values.size(), most));
        if (!reading())
            type.put(context_, static_cast<int>(values.size()));
        type.for_each(context_, [&](size_t i) {
            if (i < values.size() && presence(type.item, true))
                map(type.item, values[i]);
        });
    }

    // Outcome for the argument or result as a whole. When reading, `refused` gives no event.
    enum class outcome : uint8_t { value, no_value, no_argument, refused };
    outcome result = outcome::value;

private:
    asn1_context& context_;
    const way way_;
};

} // namespace tarv_os::h450
