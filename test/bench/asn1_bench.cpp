// The cost of ASN.1: H.245 capability lists in PER, and an RSA key in BER.
#include "common/lib/asn1/ber.h"
#include "common/lib/asn1/per.h"
#include "test/bench/ratio.h"
#include "test/unit/lib/asn1_codec.h"

using namespace tarv_os;

namespace {

struct audio : asn1_choice {
    using asn1_choice::asn1_choice;
    asn1_int8 g711{this, "g711"};
    asn1_int8 g729{this, "g729"};
    asn1_extension_marker more{this};
    asn1_octet_string generic{this, "generic"};
};

struct entry : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    asn1_int16 number{this, "number"};
    audio capability{optional(), "capability"};
};

struct table : asn1_sequence_of {
    using asn1_sequence_of::asn1_sequence_of;
    entry element{this, "entry"};
};

struct capabilities : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    asn1_int8 sequence_number{this, "sequence_number"};
    asn1_object_identifier protocol{this, "protocol"};
    table entries{optional(), "entries"};
    asn1_extension_marker more{this};
};
const capabilities the_capabilities{asn1_root, "capabilities"};

struct rsa_key : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    asn1_octet_string modulus{tagged(2), "modulus"};
    asn1_octet_string exponent{tagged(2), "exponent"};
};
const rsa_key the_key{asn1_root, "key"};

packet capability_message(int count) {
    static const oid protocol = oid_make(0, 0, 8, 245, 0, 10);
    const auto& entries = the_capabilities.entries;
    asn1_context_per context(5 + 5 * count, 30 * count);
    the_capabilities.put(context);
    the_capabilities.sequence_number.put_int(context, 1);
    the_capabilities.protocol.put(context, protocol);
    entries.put(context, count);
    entries.for_each(context, [&](int i) {
        const auto& capability = entries.element.capability;
        entries.element.put(context);
        entries.element.number.put_int(context, i);
        capability.put_int(context, i % 3);
        if (i % 3 < 2)
            (i % 3 ? capability.g729 : capability.g711).put_int(context, 20);
        else
            capability.generic.put(context, "opus");
    });
    return encode(context, the_capabilities);
}

void per_write(benchmark::State& state) {
    compare_lengths(state, [](int count) {
        return [count] { benchmark::DoNotOptimize(capability_message(count)); };
    });
}
RATIO_BENCHMARK(per_write);

void per_read(benchmark::State& state) {
    compare_lengths(state, [](int count) {
        return [count, message = capability_message(count)] {
            asn1_context_per context(5 + 5 * count, 30 * count);
            packet_asn1_in in(message);
            context.read(the_capabilities, in);
            if (in.failed() || the_capabilities.entries.get_count(context) != count)
                std::abort();
        };
    });
}
RATIO_BENCHMARK(per_read);

void ber_both_ways(benchmark::State& state) {
    const std::string modulus(257, 'n');
    for (auto _ : state) {
        asn1_context_ber writing(3, 400), reading(3, 400);
        the_key.put(writing);
        the_key.modulus.put(writing, modulus);
        the_key.exponent.put(writing, "\x01\x00\x01");
        const packet message = encode(writing, the_key);
        packet_asn1_in in(message);
        reading.read(the_key, in);
        if (in.failed() || the_key.modulus.get(reading).size() != modulus.size())
            limit_is_broken(state, "malformed");
    }
}
BENCHMARK(ber_both_ways);

} // namespace
