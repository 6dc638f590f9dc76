// Common base of the codecs: stores the values that were read, and writes the trace.
#pragma once

#include "common/lib/asn1/descriptors.h"
#include "common/lib/asn1/streams.h"
#include "common/os/trace_switch.h"

namespace tarv_os {

class asn1_codec : public asn1_context {
protected:
    asn1_codec(int slots, int data_size, bool trace)
        : asn1_context(slots, data_size), trace_(trace) {}
    ~asn1_codec() = default;

    template <class Type>
    static const Type& as(const asn1& type) {
        return static_cast<const Type&>(type);
    }

    // Traces a value after it was read into its slot. If there was no space for a slot, `made` is
    // null, and the message counts as malformed.
    slot* accept(const asn1& type, slot* made, packet_asn1_in& in);
    void accept_number(const asn1& type, int32_t value, packet_asn1_in& in);
    void accept_octets(const asn1& type, int size, packet_asn1_in& in);
    template <class Read>
    void read_elements(const asn1_sequence_of& type, uint32_t count, packet_asn1_in& in,
                       Read read_element);

    // A trace starts with its direction. The contents of an element are indented below it.
    void begin_trace(const char* direction) { direction_ = direction; }
    void trace(const asn1& type, const slot& s);
    template <class... Values>
    void trace_line(format_for<int, Values...> format, const Values&... values) {
        trace_(format, indent_, values...);
    }
    template <class... Values>
    void trace_outer(format_for<int, Values...> format, const Values&... values) {
        if (trace_ && !indent_)
            debug::print(direction_);
        trace_line(format, values...);
    }
    struct indentation {
        explicit indentation(int& indent) : indent(indent) { indent += 4; }
        ~indentation() { indent -= 4; }
        int& indent;
    };
    int indent_ = 0;
    const trace_switch trace_;

private:
    const char* direction_ = "";
};

template <class Read>
void asn1_codec::read_elements(const asn1_sequence_of& type, uint32_t count, packet_asn1_in& in,
                               Read read_element) {
    const int bits = std::bit_width(count);
    if (!accept(type, add_sequence_of(type.index(), count, bits), in))
        return;
    const indentation inside(indent_);
    type.for_each(*this, [&](int) {
        if (!in.failed())
            read_element();
    });
}

} // namespace tarv_os
