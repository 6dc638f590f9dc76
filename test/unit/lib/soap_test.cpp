#include "common/lib/document/soap.h"

#include <gtest/gtest.h>

using namespace tarv_os;

namespace {

// Returns a SOAP message that calls the method "m" with these parameters.
struct request : soap_message {
    explicit request(const std::string& parameters)
        : soap_message(
              packet("<s:Envelope><s:Body><m>" + parameters + "</m></s:Body></s:Envelope>"), 9999,
              soap_references::resolved) {}
};

} // namespace

TEST(soap_writer, envelopes) {
    const std::string schemas = " xmlns:xsi=\"http://www.w3.org/2001/XMLSchema-instance\""
                                " xmlns:xsd=\"http://www.w3.org/2001/XMLSchema\""
                                " xmlns:soap=\"http://schemas.xmlsoap.org/soap/envelope/\"";
    const std::string encoding =
        " xmlns:SOAP-ENC=\"http://schemas.xmlsoap.org/soap/encoding/\""
        " soap:encodingStyle=\"http://schemas.xmlsoap.org/soap/encoding/\"";
    const std::string addressing =
        " xmlns:wsa=\"http://schemas.xmlsoap.org/ws/2004/08/addressing\"";
    const struct {
        const char* name_space;
        soap_envelope envelope;
        std::string attributes;
        std::string header;
        std::string method;
    } cases[] = {
        {"urn:x", {}, schemas + encoding + " xmlns:i=\"urn:x\"", "", "EchoResponse"},
        {"urn:x",
         {.style = soap_style::literal},
         schemas + " xmlns:i=\"urn:x\"",
         "",
         "EchoResponse xmlns=\"urn:x\""},
        {"urn:x",
         {.message_id = "a&b"},
         schemas + encoding + addressing + " xmlns:i=\"urn:x\"",
         "<soap:Header><wsa:MessageID>a&amp;b</wsa:MessageID></soap:Header>",
         "EchoResponse"},
        {"*",
         {.message_id = "1", .relates_to = "2"},
         "",
         "<soap:Header><wsa:MessageID>1</wsa:MessageID><wsa:RelatesTo>2</wsa:RelatesTo>"
         "</soap:Header>",
         "EchoResponse"},
    };
    for (const auto& c : cases) {
        xml_io doc;
        soap_writer(doc, c.name_space, "EchoResponse", c.envelope).put_int("return", 1);
        EXPECT_EQ(doc.encode().str(), "<soap:Envelope" + c.attributes + ">" + c.header +
                                          "<soap:Body><" + c.method +
                                          "><return>1</return></EchoResponse></soap:Body>"
                                          "</soap:Envelope>");
    }
}

TEST(soap_writer, values) {
    const struct {
        std::function<void(soap_writer&)> write;
        const char* text;
    } cases[] = {
        {[](auto& w) { w.put_bool("a", true).put_bool("b", false); }, "<a>true</a><b>false</b>"},
        {[](auto& w) { w.put_int("a", 0x80000001).put_hex("b", 0x80000abc); },
         "<a>-2147483647</a><b>80000abc</b>"},
        {[](auto& w) { w.put_string("a", "<\"\n").put_string("b", nullptr); },
         "<a>&lt;&quot;&#xA;</a><b/>"},
        {[](auto& w) { w.put_string("a", "x\x01").put_wstring("b", u"\x02y"); },
         "<a>x</a><b>y</b>"}, // XML doesn't allow other characters
        {[](auto& w) { w.put_wstring("a", u"\u00fc&").put_wstring("b", {}); },
         "<a>\xc3\xbc&amp;</a><b></b>"},
        {[](auto& w) { w.put_packet(packet("<a/>")).put_packet_element("b", packet("<\n")); },
         "<a/><b>&lt;\n</b>"},
        {[](auto& w) {
             w.put_packet_element("a", packet::empty_packet()).put_packet_element("b", {});
         },
         "<a></a><b xsi:null=\"1\"/>"},
        {[](auto& w) {
             w.begin_struct("a");
             w.begin_struct("b", "i:B").put_int("c", 1);
             w.put_int("d", 2);
         },
         "<a/><b xsi:type=\"i:B\"><c>1</c></b><d>2</d>"},
        {[](auto& w) { w.begin_array("l"); }, "<l SOAP-ENC:arrayType=\"xsd:anyType[0]\"></l>"},
        {[](auto& w) {
             soap_writer l = w.begin_array("l", "i:Sig");
             l.begin_struct("s").begin_array("n").put_int("x", 1);
             for (int i = 0; i < 9; ++i)
                 l.put_packet(packet("."));
         },
         "<l SOAP-ENC:arrayType=\"i:Sig[10]\">"
         "<s><n SOAP-ENC:arrayType=\"xsd:anyType[1]\"><x>1</x></n></s>.........</l>"},
    };
    for (const auto& c : cases) {
        xml_io doc;
        soap_writer element = soap_writer(doc).begin_struct("e");
        c.write(element);
        EXPECT_EQ(doc.encode().str(), lib_string("<e>%s</e>", c.text));
    }
}

TEST(soap_writer, literal_arrays_have_no_type) {
    xml_io doc;
    soap_writer(doc, soap_style::literal).begin_array("l").put_int("x", 1);
    EXPECT_EQ(doc.encode().str(), "<l><x>1</x></l>");
}

TEST(soap_message, envelopes) {
    const struct {
        const char* text;
        const char* method;
        const char* name_space;
        soap_style style;
        const char* message_id;
        const char* relates_to;
    } cases[] = {
        {"<s:Envelope xmlns:m='u'>"
         "<s:Header><w:MessageID>a&amp;b</w:MessageID><x/><w:RelatesTo>2</w:RelatesTo></s:Header>"
         "<s:Body><m:Echo/></s:Body></s:Envelope>",
         "Echo", "u", soap_style::encoded, "a&b", "2"},
        {"<s:Envelope><s:Header><MessageID/></s:Header>"
         "<s:Body><Echo xmlns='u'/></s:Body></s:Envelope>",
         "Echo", "u", soap_style::literal, nullptr, nullptr},
        {"<s:Envelope><s:Body><m:Echo xmlns:m='u'/></s:Body></s:Envelope>", "Echo", "u",
         soap_style::encoded, nullptr, nullptr},
        {"<s:Envelope><t:Header><MessageID>1</MessageID></t:Header><x/><Body><Echo/></Body>"
         "</s:Envelope>",
         "Echo", nullptr, soap_style::encoded, "1", nullptr},
        {"<Envelope><s:Body><Echo/></s:Body></Envelope>", "Echo", nullptr, soap_style::encoded,
         nullptr, nullptr},
        {"<s:Envelope><s:Body/></s:Envelope>", nullptr, nullptr, soap_style::encoded, nullptr,
         nullptr},
        {"<s:Body><Echo/></s:Body>", nullptr, nullptr, soap_style::encoded, nullptr, nullptr},
    };
    for (const auto& c : cases) {
        const soap_message message(packet(c.text), 9999, soap_references::ignored);
        EXPECT_TRUE(message.is_xml()) << c.text;
        EXPECT_STREQ(message.method(), c.method) << c.text;
        EXPECT_STREQ(message.method_namespace(), c.name_space) << c.text;
        EXPECT_EQ(message.style(), c.style) << c.text;
        EXPECT_EQ(message.message_id(), c.message_id) << c.text;
        EXPECT_EQ(message.relates_to(), c.relates_to) << c.text;
    }
}

TEST(soap_message, other_texts) {
    const soap_message none(packet(), 9, soap_references::ignored);
    EXPECT_TRUE(none.empty() && !none.is_xml());
    const soap_message cut(packet("<a>12</a>"), 8, soap_references::ignored);
    EXPECT_TRUE(!cut.empty() && !cut.is_xml());
    soap_message plain(packet("<a>12</a> "), 9, soap_references::ignored);
    EXPECT_TRUE(plain.is_xml() && !plain);
    EXPECT_EQ(plain.get_int("a"), 0); // no method has this parameter
}

TEST(soap_reader, values) {
    request r("<b>true</b><one>1</one><n>-0x1f</n><h>ffffffff</h><e/><s>&amp;lt;&#xfc;</s>"
              "<vx800/><vx900/><twice>1</twice><twice>2</twice><r href='#1'/><x id='1'>3</x>");
    EXPECT_TRUE(r.get_bool("b"));
    EXPECT_FALSE(r.get_bool("one"));
    EXPECT_EQ(r.get_int("n"), -31);
    EXPECT_EQ(r.get_hex("h"), 0xffffffff);
    EXPECT_EQ(r.get_int("e"), 0);
    for (int i = 0; i < 2; ++i) {
        EXPECT_EQ(r.get_string("s"), "&lt;\xc3\xbc");
        EXPECT_EQ(r.get_string("twice"), "1");
    }
    EXPECT_EQ(r.get_string("e"), nullptr);
    EXPECT_EQ(r.get_string("missing"), nullptr);
    EXPECT_EQ(r.get_string("r"), "3");
    EXPECT_EQ(r.get_vx_version(), 800u);
    EXPECT_EQ(r.enter_struct("b").get_vx_version(), 0u);
}

TEST(soap_reader, arrays) {
    request r(
        "<l xsi:type='SOAP-ENC:Array'><i>1</i><other/><i>2</i><i xsi:type='i:I'><k>3</k></i></l>");
    soap_reader l = r.enter_array("l");
    EXPECT_STREQ(l.type(), "Array");
    for (int round = 0; round < 2; ++round) {
        EXPECT_EQ(l.get_string("i"), "1");
        EXPECT_EQ(l.get_string("i"), "2");
        EXPECT_EQ(l.get_int("i"), 1);
        const soap_reader third = l.enter_struct("i");
        EXPECT_STREQ(third.type(), "I");
        EXPECT_EQ(third.get_int("k"), 3);
        EXPECT_FALSE(l.enter_struct("i"));
    }
    EXPECT_FALSE(r.enter_array("missing"));
    EXPECT_STREQ(r.type(), "");
}
