#include "common/lib/asn1/ber.h"

#include "test/unit/debug_recorder.h"
#include "test/unit/lib/asn1_codec.h"

using namespace tarv_os;

namespace {

using ber = asn1_context_ber;

struct integers : asn1_sequence_of {
    using asn1_sequence_of::asn1_sequence_of;
    asn1_int number{this, "number"};
};

struct control : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    asn1_int number{this, "number"};
    asn1_octet_string text{tagged(0x8000), "text"};
    integers list{this, "list"};
};
const control the_control{asn1_root, "control"};

struct target : asn1_choice {
    using asn1_choice::asn1_choice;
    asn1_boolean all{this, "all"};
    asn1_ia5_string name{tagged(0x8001), "name"};
};

struct record : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    asn1_int16 a{optional(0x8000), "a"};
    asn1_enumerated b{tagged(0x8001), "b", 5};
    asn1_null nothing{this, "nothing"};
    target to{this, "to"};
    asn1_bitstring bits{this, "bits"};
    asn1_object_identifier id{optional(), "id"};
};
const record the_record{asn1_root, "record"};

struct names : asn1_set_of {
    using asn1_set_of::asn1_set_of;
    asn1_octet_string name{this, "name"};
};
const names the_names{asn1_root, "names"};

const asn1_octet_string the_text{asn1_root, "text"};

} // namespace

TEST(asn1_ber, numbers) {
    static const asn1_int integer{asn1_root, ""}, tag_31{{nullptr, false, 0x801f}, ""};
    static const asn1_int tag_200{{nullptr, false, 0x40c8}, ""};
    static const asn1_boolean boolean{asn1_root, ""};
    static const asn1_enumerated enumerated{asn1_root, "", 9};
    expect_numbers<ber>({
        {integer, 0, "020100"},
        {integer, -1, "0201ff"},
        {integer, 128, "02020080"},
        {integer, -129, "0202ff7f"},
        {integer, INT32_MIN, "020480000000"},
        {boolean, 1, "0101ff"},
        {enumerated, 5, "0a0105"},
        {tag_31, 5, "9f1f0105"},
        {tag_200, 5, "5f81480105"},
    });
}

TEST(asn1_ber, messages) {
    const std::string text(300, 'x');
    expect_messages<ber>({
        {the_control,
         [](ber& c) {
             the_control.put(c);
             the_control.number.put_int(c, -129);
             the_control.text.put(c, "ab");
             the_control.list.put(c, 2);
             the_control.list.for_each(
                 c, [&](int i) { the_control.list.number.put_int(c, i ? 200 : 1); });
         },
         "30110202ff7f800261623007020101020200c8"},
        {the_record,
         [](ber& c) {
             the_record.put(c);
             the_record.b.put_int(c, 3);
             the_record.to.put_int(c, 1);
             the_record.to.name.put(c, "x");
             the_record.bits.put(c, "\xa0", 3);
             the_record.id.put(c, oid_make(1, 3, 6));
         },
         "30108101030500810178030205a006022b06"},
        {the_names,
         [](ber& c) {
             the_names.put(c, 3);
             the_names.for_each(c, [&](int) { the_names.name.put(c, "x"); });
         },
         "3109040178040178040178"},
        {the_text, [&](ber& c) { the_text.put(c, text); }, "0482012c" + hex(text)},
    });
}

TEST(asn1_ber, reads_encodings_of_other_implementations) {
    const std::string text(256, 'x');
    const struct {
        const asn1& type;
        std::string octets;
        std::string ours; // what we encode; empty if the message is malformed
    } cases[] = {
        {the_text, "240b0403616263040464656667", "040761626364656667"},
        {the_text, "248004036162630000", "0403616263"},
        {the_text, "24800403616263", ""}, // has no end
        {the_text, "24050c03616263", ""},
        {the_text, "048400000100" + hex(text), "04820100" + hex(text)},
        {the_text, "04840000010000", ""},
        {the_text, "0480610000", ""},
        // An empty text must not be taken for the end of the contents.
        {the_control, "30800201058000308002010100000000", "300a02010580003003020101"},
        {the_control, "300d02010580003003020101020109", "300a02010580003003020101"},
        {the_control, "30050201058000", ""},           // the list is missing
        {the_control, "300802010580003003020101", ""}, // the list reaches beyond the end
        {the_control, "300a02000080003003020101", ""}, // a number without octets
        {the_record, "3010800207d08101030500810178030205a0",
         "3010800207d08101030500810178030205a0"},
        {the_record, "300f8101030500820178030205a006022b06", ""}, // unknown alternative
    };
    for (const auto& c : cases) {
        ber reading(20, 500);
        const bool read = decode(reading, c.type, packet(bytes(c.octets)));
        EXPECT_EQ(read ? hex(encode(reading, c.type).str()) : "", c.ours) << c.octets;
    }
}

TEST(asn1_ber, unknown_elements_may_nest_without_limit) {
    constexpr int depth = 100000;
    std::string octets = bytes("3080020105800030800201010000");
    for (int i = 0; i < depth; ++i)
        octets += "\x30\x80";
    octets.append(2 * depth + 2, 0);
    ber reading(20, 500);
    EXPECT_TRUE(decode(reading, the_control, packet(octets)));
    octets.pop_back();
    EXPECT_FALSE(decode(reading, the_control, packet(octets)));
}

TEST(asn1_ber, broken_messages) {
    expect_robust<ber>(the_control, packet(bytes("30110202ff7f800261623007020101020200c8")));
    expect_robust<ber>(the_record, packet(bytes("30108101030500810178030205a006022b06")));
    expect_robust<ber>(the_control, packet(bytes("30800201058000308002010100000000")));
}

TEST(asn1_ber, trace) {
    debug_recorder debug;
    ber good(10, 100, true), bad(10, 100, true);
    EXPECT_TRUE(decode(good, the_record, packet(bytes("300c 810103 0500 0101ff 030205a0"))));
    EXPECT_EQ(debug.blocks, (std::vector<std::string>{
                                "asn1-read",
                                "sequence: record",
                                "    enumerated: b = 3",
                                "    null: nothing",
                                "    choice: to = 0",
                                "        boolean: all = true",
                                "    bitstring: bits(3)",
                            }));
    debug.blocks.clear();
    EXPECT_FALSE(decode(bad, the_record, packet(bytes("3003 800105"))));
    EXPECT_EQ(debug.blocks, (std::vector<std::string>{
                                "asn1-read",
                                "sequence: record",
                                "    int16: a = 5",
                                "    sequence(record): b not found!",
                            }));
}
