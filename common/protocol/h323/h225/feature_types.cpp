#include "common/protocol/h323/h225/feature_types.h"

#include "common/lib/packet.h"

namespace tarv_os::h225 {

constexpr int feature_efc = 6, feature_ras = 17;

// The context's user is 1 for generic_layout::published, and 0 for the layout of older firmware.
static const GenericData& layout_in(const SeqOfGenericData& list, const asn1_context& context) {
    return context.user ? list.seqx : list.seq;
}

static void put_standard(asn1_context& context, const GenericIdentifier& id, int number) {
    id.choose(context, id.standard).put_int(context, number);
}

// Writes a list of one element, with one parameter for each number.
template <class Fill>
static void put_feature(asn1_context& context, const SeqOfGenericData& list, int feature,
                        const std::vector<int>& numbers, Fill fill) {
    const GenericData& data = layout_in(list, context);
    list.put(context, 1);
    list.for_each(context, [&](int) {
        data.put(context);
        put_standard(context, data.id, feature);
        data.parameters.put_all(context, numbers, [&](auto& parameter, int number) {
            parameter.put(context);
            put_standard(context, parameter.id, number);
            fill(parameter.content);
        });
    });
}

template <class Get>
static void get_parameters(asn1_context& context, const SeqOfGenericData& list, int feature,
                           Get get) {
    const GenericData& data = layout_in(list, context);
    list.for_each(context, [&](int) {
        if (data.id.standard.get_int(context) == feature)
            data.parameters.get_all(context, get);
    });
}

void SeqOfGenericData::put_efc(asn1_context& context, uint8_t bits) const {
    std::vector<int> numbers;
    for (int bit = 0; bit < 8; ++bit)
        if (bits >> bit & 1)
            numbers.push_back(bit + 1);
    if (bits)
        put_feature(context, *this, feature_efc, numbers, [](const Content&) {});
}

uint8_t SeqOfGenericData::get_efc(asn1_context& context) const {
    uint8_t bits = 0;
    get_parameters(context, *this, feature_efc, [&](const EnumeratedParameter& parameter) {
        if (const int number = parameter.id.standard.get_int(context); number >= 1 && number <= 8)
            bits |= static_cast<uint8_t>(1 << (number - 1));
    });
    return bits;
}

// The standard uses parameter 1, our devices in the field use 0. Both are accepted.
void SeqOfGenericData::put_ras(asn1_context& context, const packet& message) const {
    put_feature(context, *this, feature_ras, {0}, [&](const Content& content) {
        content.choose(context, content.raw).put_packet(context, message);
    });
}

packet SeqOfGenericData::get_ras(asn1_context& context) const {
    packet message;
    get_parameters(context, *this, feature_ras, [&](const EnumeratedParameter& parameter) {
        if (!message && parameter.content.raw.is_present(context))
            message = packet(parameter.content.raw.get(context));
    });
    return message;
}

} // namespace tarv_os::h225
