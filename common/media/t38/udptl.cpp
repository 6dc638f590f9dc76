#include "common/media/t38/udptl.h"

#include "common/lib/asn1/per.h"

namespace tarv_os {

namespace {

struct ifp_packet : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    enum { is_indicator, is_data };
    struct : asn1_choice {
        using asn1_choice::asn1_choice;
        asn1_enumerated indicator{this, "t30-indicator", 16, extensible};
        asn1_enumerated data{this, "data", 9, extensible};
    } message{this, "type-of-msg"};
    struct : asn1_sequence_of {
        using asn1_sequence_of::asn1_sequence_of;
        struct : asn1_sequence {
            using asn1_sequence::asn1_sequence;
            asn1_enumerated kind{this, "field-type", 8};
            asn1_octet_string data{optional(), "field-data", 1, 65535, 16};
        } field{this, "field"};
    } fields{optional(), "data-field"};

    void write(asn1_context& context, const fax_message& from) const;
    fax_messages read(asn1_context& context) const;
};

void ifp_packet::write(asn1_context& context, const fax_message& from) const {
    const int value = from.control.word & 0x0f;
    put(context);
    if (from.control.is_indicator()) {
        message.put_int(context, is_indicator);
        return message.indicator.put_int(context, value);
    }
    message.put_int(context, is_data);
    message.data.put_int(context, value);
    fields.put(context, 1);
    fields.for_each(context, [&](int) {
        fields.field.put(context);
        fields.field.kind.put_int(context, static_cast<int>(from.control.field()));
        if (!from.data.empty())
            fields.field.data.put_packet(context, from.data);
    });
}

fax_messages ifp_packet::read(asn1_context& context) const {
    if (!is_present(context))
        return {};
    if (message.get_int(context) == is_indicator)
        return {{static_cast<fax_indicator>(message.indicator.get_int(context))}};
    const auto carrier = static_cast<fax_carrier>(message.data.get_int(context));
    fax_messages all;
    fields.for_each(context, [&](int) {
        all.push_back({{static_cast<fax_field>(fields.field.kind.get_int(context)), carrier}});
        if (const byte_view data = fields.field.data.get(context); !data.empty())
            all.back().data.put_tail(data);
    });
    return all;
}

// An ASN.1 open type that contains an IFP packet.
struct ifp_any final : asn1_any {
    using asn1_any::asn1_any;
    const asn1* get_type(const asn1_context&) const override { return &content; }
    ifp_packet content{asn1_root, "IFPPacket"};
};

const struct udptl_packet : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    asn1_int16 number{this, "seq-number"};
    ifp_any primary{this, "primary-ifp-packet"};
    struct : asn1_choice {
        using asn1_choice::asn1_choice;
        struct : asn1_sequence_of {
            using asn1_sequence_of::asn1_sequence_of;
            ifp_any one{this, "seq"};
        } secondaries{this, "secondary-ifp-packets"};
        struct : asn1_sequence {
            using asn1_sequence::asn1_sequence;
            asn1_ints packets{this, "fec-packets"};
            struct : asn1_sequence_of {
                using asn1_sequence_of::asn1_sequence_of;
                asn1_octet_string one{this, "seq"};
            } data{this, "fec_data"};
        } fec{this, "fec-info"};
    } recovery{this, "error-recovery"};
} udptl{asn1_root, "UDPTLPacket"};

struct udptl_context : asn1_context_per {
    explicit udptl_context(bool trace) : asn1_context_per(200, 2400, trace) {}
};

} // namespace

packet udptl_encode(uint16_t number, const fax_message& primary, const fax_message* secondary,
                    bool trace) {
    const auto& secondaries = udptl.recovery.secondaries;
    udptl_context context(trace);
    udptl.put(context);
    udptl.number.put_int(context, number);
    udptl.primary.content.write(context, primary);
    udptl.recovery.put_int(context, secondaries.position());
    secondaries.put(context, secondary ? 1 : 0);
    secondaries.for_each(context, [&](int) { secondaries.one.content.write(context, *secondary); });

    packet datagram = packet::empty_packet();
    packet_asn1_out out(datagram);
    context.write(udptl, out);
    return datagram;
}

std::optional<udptl_datagram> udptl_decode(const packet& datagram, bool trace) {
    udptl_context context(trace);
    packet_asn1_in in(datagram);
    context.read(udptl, in);
    if (in.failed()) {
        debug::printf("T.38UDP decode error %i", in.remaining());
        return {};
    }
    if (in.remaining())
        debug::printf("T.38UDP decode warning %i", in.remaining());

    const auto& secondaries = udptl.recovery.secondaries;
    udptl_datagram read{.number = static_cast<uint16_t>(udptl.number.get_int(context)),
                        .primary = udptl.primary.content.read(context)};
    secondaries.for_each(context, [&](int i) {
        if (i == 0)
            read.secondary = secondaries.one.content.read(context);
    });
    return read;
}

} // namespace tarv_os
