#include "common/lib/asn1/per.h"

#include "test/unit/debug_recorder.h"
#include "test/unit/lib/asn1_codec.h"

using namespace tarv_os;

namespace {

struct optionals : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    asn1_null first{optional(), "first"};
    asn1_int8 second{optional(), "second"};
};
const optionals the_optionals{asn1_root, "optionals"};

struct original : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    asn1_int number{this, "number", 8};
    asn1_octet_string text{optional(), "text"};
    asn1_extension_marker more{this};
    asn1_boolean flag{this, "flag"};
};
const original the_original{asn1_root, "original"};

struct protected_part : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    asn1_octet_string text{this, "text"};
    asn1_bitstring hash{this, "hash"};
};

struct newer : asn1_sequence { // the original with later additions
    using asn1_sequence::asn1_sequence;
    asn1_int number{this, "number", 8};
    asn1_octet_string text{optional(), "text"};
    asn1_extension_marker more{this};
    asn1_boolean flag{this, "flag"};
    asn1_null nothing{this, "nothing"};
    protected_part part{this, "part"};
};
const newer the_newer{asn1_root, "newer"};

struct address : asn1_choice {
    using asn1_choice::asn1_choice;
    asn1_ia5_string digits{this, "digits", 1, 128, 7, 4, "#*,0123456789"};
    asn1_word_string name{this, "name", 1, 256, 9};
    asn1_extension_marker more{this};
    asn1_octet_array ip{this, "ip", 4};
    asn1_unknown unused{this};
    asn1_null nowhere{this, "nowhere"};
    asn1_shared also_nowhere{this, nowhere};
    asn1_octet_string id{this, "id", 2, 2};
};
const address the_address{asn1_root, "address"};

struct titled : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    asn1_word_string title{this, "title", 0, 127, 7};
    asn1_boolean flag{this, "flag"};
};
const titled the_titled{asn1_root, "titled"};

struct numbers : asn1_sequence_of {
    using asn1_sequence_of::asn1_sequence_of;
    asn1_int16 number{this, "number"};
};
const numbers the_numbers{asn1_root, "numbers", 9, 1};

struct groups : asn1_sequence_of {
    using asn1_sequence_of::asn1_sequence_of;
    numbers group{this, "group"};
};
const groups the_groups{asn1_root, "groups"};

// A list whose elements have another form for newer peers.
struct two_forms : asn1_sequence_of {
    struct old_form : asn1_sequence {
        using asn1_sequence::asn1_sequence;
        numbers list{this, "list", 9, 1};
    };
    struct new_form : asn1_sequence {
        using asn1_sequence::asn1_sequence;
        numbers list{optional(), "list", 16, 1};
    };
    using asn1_sequence_of::asn1_sequence_of;
    old_form seq{this, "seq"};
    new_form seqx{this, "seqx"};
};
const two_forms the_forms{asn1_root, "forms"};

struct operation : asn1_sequence {
    struct argument_type final : asn1_any {
        using asn1_any::asn1_any;
        const asn1* get_type(const asn1_context& context) const override;
    };
    using asn1_sequence::asn1_sequence;
    asn1_int8 code{this, "code"};
    argument_type argument{this, "argument"};
    argument_type result{optional(), "result"};
};
const operation the_operation{asn1_root, "operation"};

const asn1* operation::argument_type::get_type(const asn1_context& context) const {
    return the_operation.code.get_int(context) == 1 ? &the_address : nullptr;
}

using per = asn1_context_per;

} // namespace

TEST(asn1_per, numbers) {
    static const asn1_int octets{asn1_root, ""}, five_bits{asn1_root, "", 5};
    static const asn1_int twelve_bits{asn1_root, "", 12}, counted{asn1_root, "", 32};
    static const asn1_ints with_sign{asn1_root, ""};
    static const asn1_inte extensible{asn1_root, "", 12, 16383};
    static const asn1_int8 int8{asn1_root, ""};
    static const asn1_int16 int16{asn1_root, ""};
    static const asn1_enumerated one_of_three{asn1_root, "", 3, asn1::extensible};
    expect_numbers<per>({
        {octets, 0, "0100"},
        {octets, 0x12345, "03012345"},
        {five_bits, 30, "f0"},
        {twelve_bits, 5, "0005"},
        {counted, 0, "0000"},
        {counted, 0x1234, "401234"},
        {counted, -1, "c0ffffffff"},
        {with_sign, -1, "01ff"},
        {with_sign, 128, "020080"},
        {with_sign, -129, "02ff7f"},
        {extensible, 16383, "003fff"},
        {extensible, 16384, "80024000"},
        {int8, 200, "c8"},
        {int16, 258, "0102"},
        {one_of_three, 2, "40"},
        {one_of_three, 4, "81"},
    });
}

TEST(asn1_per, messages) {
    static constexpr uint8_t ip[] = {10, 0, 0, 1};
    expect_messages<per>({
        {the_optionals,
         [](per& c) {
             the_optionals.put(c);
             the_optionals.second.put_int(c, 7);
         },
         "4007"},
        {the_original,
         [](per& c) {
             the_original.put(c);
             the_original.number.put_int(c, 5);
             the_original.text.put(c, "ab");
             the_original.flag.put(c, true);
         },
         "c140026162010180"},
        {the_newer, // even an empty addition takes an octet
         [](per& c) {
             the_newer.put(c);
             the_newer.number.put_int(c, 5);
             the_newer.nothing.put(c);
         },
         "8141200100"},
        {the_address,
         [](per& c) {
             the_address.put_int(c, 0);
             the_address.digits.put(c, "12");
         },
         "008045"},
        {the_address,
         [](per& c) {
             the_address.put_int(c, 1);
             the_address.name.put(c, u"\u20ac");
         },
         "400020ac"},
        {the_address,
         [](per& c) {
             the_address.put_int(c, 2);
             the_address.ip.put(c, ip);
         },
         "80040a000001"},
        {the_address, [](per& c) { the_address.put_int(c, 3); }, "8100"},
        {the_address,
         [](per& c) {
             the_address.put_int(c, 4);
             the_address.nowhere.put(c);
         },
         "8200"},
        {the_address,
         [](per& c) {
             the_address.put_int(c, 5);
             the_address.nowhere.put(c);
         },
         "8300"},
        {the_address, // a fixed size needs no length
         [](per& c) {
             the_address.put_int(c, 6);
             the_address.id.put(c, "ab");
         },
         "84026162"},
        {the_titled, // even an empty text is followed by a whole octet
         [](per& c) {
             the_titled.put(c);
             the_titled.title.put(c, u"");
             the_titled.flag.put(c, true);
         },
         "0080"},
        {the_numbers,
         [](per& c) {
             the_numbers.put(c, 2);
             the_numbers.for_each(c, [&](int i) { the_numbers.number.put_int(c, i ? 258 : 1); });
         },
         "0100010102"},
    });
}

TEST(asn1_per, contents_of_an_open_type_depend_on_earlier_values) {
    expect_messages<per>({
        {the_operation,
         [](per& c) {
             the_operation.put(c);
             the_operation.code.put_int(c, 1);
             the_address.put_int(c, 3);
         },
         "0001028100"},
        {the_operation, // unknown contents are not kept
         [](per& c) {
             the_operation.put(c);
             the_operation.code.put_int(c, 2);
         },
         "000200"},
    });
    per context(10, 100);
    EXPECT_TRUE(decode(context, the_operation, packet(bytes("000203ffffff"))));
    EXPECT_FALSE(the_address.is_present(context));
}

TEST(asn1_per, the_caller_chooses_the_form_of_elements) {
    for (const uint32_t user : {0, 1}) {
        per writing(20, 100), reading(20, 100);
        writing.user = reading.user = user;
        const numbers& list = user ? the_forms.seqx.list : the_forms.seq.list;
        the_forms.put(writing, 1);
        the_forms.for_each(writing, [&](int) {
            the_forms.element(writing).put_int(writing, 0);
            list.put(writing, 1);
            list.for_each(writing, [&](int) { list.number.put_int(writing, 7); });
        });
        const packet message = encode(writing, the_forms);
        EXPECT_EQ(hex(message.str()), user ? "018000000007" : "01000007");
        EXPECT_TRUE(decode(reading, the_forms, message));
        the_forms.for_each(reading, [&](int) { EXPECT_EQ(list.get_count(reading), 1); });
    }
}

TEST(asn1_per, additions_of_newer_peers_are_skipped) {
    const std::string text(200, 'x'), hash = "0123456789ab";
    per writing(20, 1000), older(20, 1000), reading(20, 1000);
    the_newer.put(writing);
    the_newer.number.put_int(writing, 5);
    the_newer.flag.put(writing, true);
    the_newer.nothing.put(writing);
    the_newer.part.put(writing);
    the_newer.part.text.put(writing, text);
    the_newer.part.hash.put(writing, hash.data(), 96);
    const packet message = encode(writing, the_newer);

    EXPECT_TRUE(decode(older, the_original, message));
    EXPECT_TRUE(the_original.flag.get(older));
    EXPECT_FALSE(the_original.text.is_present(older));

    EXPECT_TRUE(decode(reading, the_newer, message));
    EXPECT_EQ(the_newer.part.hash.get_count(reading), 96);
    // A signature is later inserted at this position.
    for (const per* context : {&writing, &reading})
        EXPECT_EQ(message.str().substr(the_newer.part.hash.get_position(*context), 12), hash);
    expect_robust<per>(the_newer, message);
}

TEST(asn1_per, values_in_nested_lists_stay_separate) {
    constexpr int count = 300; // an index needs 9 bits at each of two levels
    per writing(2000, 0), reading(2000, 0);
    the_groups.put(writing, count);
    the_groups.for_each(writing, [&](int i) {
        the_groups.group.put(writing, i < 298 ? 1 : count);
        the_groups.group.for_each(
            writing, [&](int j) { the_groups.group.number.put_int(writing, 1000 * (i % 50) + j); });
    });
    EXPECT_TRUE(decode(reading, the_groups, encode(writing, the_groups)));
    the_groups.for_each(reading, [&](int i) {
        EXPECT_EQ(the_groups.group.get_count(reading), i < 298 ? 1 : count);
        the_groups.group.for_each(reading, [&](int j) {
            EXPECT_EQ(the_groups.group.number.get_int(reading), 1000 * (i % 50) + j);
        });
    });
}

TEST(asn1_per, values_that_do_not_fit_are_not_written_at_all) {
    const auto text_of = [](int length, int data_size) {
        per context(4, data_size);
        the_original.put(context);
        the_original.number.put_int(context, 5);
        the_original.text.put(context, std::string(length, 'x'));
        return encode(context, the_original).length();
    };
    EXPECT_EQ(text_of(82, 100), 85);
    EXPECT_EQ(text_of(83, 100), 0);
    EXPECT_EQ(text_of(16383, 17000), 16387);
    EXPECT_EQ(text_of(16384, 17000), 0); // no protocol has texts of this length

    per too_long(2, 200);
    the_address.put_int(too_long, 0);
    the_address.digits.put(too_long, std::string(129, '1'));
    EXPECT_TRUE(encode(too_long, the_address).empty());

    per context(4, 0);
    for (int i = 1; i <= 4; ++i)
        the_optionals.second.put_int(context, i);
    EXPECT_FALSE(context.overflowed());
    EXPECT_EQ(the_optionals.second.get_int(context), 4); // the last value counts
    the_optionals.put(context);
    EXPECT_TRUE(context.overflowed());
    EXPECT_TRUE(encode(context, the_optionals).empty());

    per deep(9, 0);
    for (int level = 1; level <= 4; ++level) { // an index needs 16 bits at each level
        EXPECT_FALSE(deep.overflowed());
        the_groups.put(deep, 0xffff);
        the_groups.enter(deep);
    }
    EXPECT_TRUE(deep.overflowed());

    per small(1, 0);
    EXPECT_FALSE(decode(small, the_optionals, packet(bytes("4007"))));
}

TEST(asn1_per, trace) {
    debug_recorder debug;
    per writing(10, 100, true), reading(10, 100, true);
    the_newer.put(writing);
    the_newer.number.put_int(writing, 5);
    the_newer.text.put(writing, "ab");
    the_newer.flag.put(writing, true);
    the_newer.nothing.put(writing);
    const packet message = encode(writing, the_newer);
    EXPECT_EQ(debug.blocks, (std::vector<std::string>{
                                "asn1-write",
                                "sequence: newer",
                                "    int: number = 5",
                                "    octet_string: text(2)",
                                "    ext",
                                "    bool: flag = 1",
                                "    null: nothing",
                            }));
    debug.blocks.clear();
    EXPECT_TRUE(decode(reading, the_original, message));
    EXPECT_EQ(debug.blocks, (std::vector<std::string>{
                                "asn1-read",
                                "sequence: original",
                                "    int: number = 5",
                                "    octet_string: text(2)",
                                "ext",
                                "    bool: flag = 1",
                                "    unknown ext=1, len=1",
                            }));
    debug.blocks.clear();
    static const asn1_choice three{asn1_root, "three", 3};
    per quiet(10, 100);
    EXPECT_FALSE(decode(quiet, three, packet(bytes("c0"))));
    EXPECT_EQ(debug.blocks, std::vector<std::string>{"three:choice-error 3>=3"});
}
