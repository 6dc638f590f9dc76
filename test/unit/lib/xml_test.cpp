#include "common/lib/document/xml.h"
#include "common/lib/enum_words.h"

#include <gtest/gtest.h>

using namespace tarv_os;

using node_type = xml_io::node_type;

// Lists the nodes of a document, each after a sign for its kind: "<a =x 1 -hi" is an element a with
// the attribute x="1" and the text "hi".
static std::string nodes(const xml_io& doc) {
    std::string all;
    for (xml_io::index i = 0; i < doc.node_count(); ++i) {
        all += all.empty() ? "" : " ";
        all += enum_words<xml_io::node_type>{"<", "=", "", "-", "packet", "->"}[doc.type(i)];
        all += std::string_view(doc.text(i) ? doc.text(i) : "", doc.text_length(i));
        EXPECT_TRUE(!doc.text(i) || strlen(doc.text(i)) == doc.text_length(i)) << all;
    }
    return all;
}

// Copies a text into a buffer of its exact size, so that the sanitizer notices any access beyond
// it.
struct watched_text : std::vector<char> {
    explicit watched_text(std::string_view text, size_t size = 0)
        : std::vector<char>(text.begin(), text.end()) {
        resize(std::max(size, text.size() + 1));
    }
};

TEST(xml, writes_what_was_built) {
    xml_io doc;
    const auto a = doc.add_tag(xml_io::none, "a");
    doc.add_attrib(a, "x", "1<\"2");
    const auto b = doc.add_tag(a, "b");
    doc.add_attrib_hex(b, "h", 255);
    doc.add_content(a, "t");
    EXPECT_EQ(doc.encode().str(), "<a x=\"1&lt;&quot;2\"><b h=\"0xff\"/>t</a>");

    EXPECT_EQ(doc.add_tag(b, "late"), 0);              // b is already closed
    EXPECT_EQ(doc.add_tag(xml_io::none, "second"), 0); // only one top element is allowed
    doc.add_packet(a, packet("<raw/>"));
    doc.add_attrib(a, "behind", "its children");
    doc.remove_attrib(a, "x");
    EXPECT_EQ(doc.get_attrib(a, "x"), nullptr);
    EXPECT_EQ(doc.encode().str(), "<a behind=\"its children\"><b h=\"0xff\"/>t<raw/></a>");
}

// A single character that XML forbids would make readers reject the whole document.
TEST(xml, built_documents_contain_only_characters_that_xml_allows) {
    const std::pair<const char*, const char*> cases[] = {
        {"a\t\r\n \xc3\xbc\xe2\x82\xac\xf0\x9f\x98\x80", nullptr},
        {"a\x01\v\x1f", "a"},
        {"Ren\xe9 J\xfcrgens", "Ren\xc3\xa9 J\xc3\xbcrgens"}, // Latin-1
        {"a\xed\xa0\x80\xef\xbf\xbf\xc0\xaf", "a"},           // half a pair, no character, too long
    };
    for (const auto& [given, written] : cases) {
        xml_io doc;
        const auto a = doc.add_tag(xml_io::none, "a");
        doc.add_attrib(a, "b", given);
        doc.add_content(a, given);
        const std::string content = written ? written : given;
        EXPECT_EQ(doc.get_attrib(a, "b"), content);
        EXPECT_TRUE(doc.encode().str().ends_with(">" + content + "</a>"));
    }
}

TEST(xml, attributes_of_every_type) {
    const uint8_t bytes[] = {10, 0, 0, 254};
    const ip_addr v6{{0x20, 0x01, 0x0d, 0xb8, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1}};
    xml_io doc;
    const auto e = doc.add_tag(xml_io::none, "e");
    doc.add_attrib(e, "null", nullptr);
    doc.add_attrib(e, "none", text());
    doc.add_attrib(e, "empty", std::string_view());
    doc.add_attrib(e, "text", text("t"));
    {
        const std::string gone_before_writing = std::string(300, 'm') + "\n";
        doc.add_attrib(e, "made", gone_before_writing);
    }
    doc.add_attrib_bool(e, "bool", true);
    doc.add_attrib_int(e, "int", INT64_MIN);
    doc.add_attrib_unsigned(e, "unsigned", UINT64_MAX);
    doc.add_attrib_hexstring(e, "hex", bytes);
    doc.add_attrib_id8(e, "id", {'E', 'T', 'H', '0'});
    doc.add_attrib_ipv4(e, "v4", bytes);
    doc.add_attrib_ip(e, "ip", v6);
    doc.add_attrib_ip_prefix(e, "net", v6, 64);
    doc.add_attrib_ip_prefix(e, "host", v6, 0);
    doc.add_attrib_utf16(e, "utf16", u"\1\u20ac");
    doc.add_attrib_url_decoded(e, "url", "a+b%26");
    doc.add_attrib_printf(e, "printf", "%s-%04i", "x", 7);
    EXPECT_EQ(
        doc.encode().str(),
        "<e empty=\"\" text=\"t\" made=\"" + std::string(300, 'm') +
            "&#xA;\" bool=\"true\" int=\"-9223372036854775808\""
            " unsigned=\"18446744073709551615\" hex=\"0a0000fe\" id=\"ETH0\" v4=\"10.0.0.254\""
            " ip=\"2001:db8::1\" net=\"2001:db8::1/64\" host=\"2001:db8::1\""
            " utf16=\"\xe2\x82\xac\" url=\"a b&amp;\" printf=\"x-0007\"/>");
}

TEST(xml, reads_attributes_by_type) {
    watched_text text(
        "<e t='true' f='false' d='010' h='0x1F' n='-5' big='99999999999' ip='10.0.0.1'"
        " ip6='2001:db8::1' bad='1:2'/>");
    xml_io doc(text.data());
    ASSERT_TRUE(doc.decode());
    bool present = false;
    EXPECT_TRUE(doc.get_attrib_bool(0, "t"));
    EXPECT_FALSE(doc.get_attrib_bool(0, "f", &present));
    EXPECT_TRUE(present);
    EXPECT_FALSE(doc.get_attrib_bool(0, "absent", &present));
    EXPECT_FALSE(present);
    EXPECT_EQ(doc.get_attrib_dec(0, "d"), 10);
    EXPECT_EQ(doc.get_attrib_int(0, "d"), 8);
    EXPECT_EQ(doc.get_attrib_int(0, "h"), 31);
    EXPECT_EQ(doc.get_attrib_int(0, "big"), INT32_MAX);
    EXPECT_EQ(doc.get_attrib_unsigned(0, "n"), 0xfffffffb);
    EXPECT_EQ(doc.get_attrib_unsigned(0, "big"), UINT32_MAX);
    EXPECT_EQ(doc.get_attrib_hex(0, "d"), 0x10u);
    EXPECT_EQ(doc.get_attrib_ip(0, "ip"), ip_addr::v4(10, 0, 0, 1));
    EXPECT_EQ(doc.get_attrib_ip6(0, "ip6", &present).bytes[15], 1);
    EXPECT_TRUE(present);
    EXPECT_EQ(doc.get_attrib_ip6(0, "bad", &present), ip_addr{});
    EXPECT_FALSE(present);
}

TEST(xml, navigates_through_a_document) {
    watched_text text("<s:a xmlns:s='u'><b n='1'><c k='v'/></b><s:b n='2'/><b n='3'/>end</s:a>");
    xml_io doc(text.data());
    ASSERT_TRUE(doc.decode());
    const auto b = doc.get_tag(0, "b");
    EXPECT_STREQ(doc.get_attrib(b, "n"), "1");
    EXPECT_STREQ(doc.get_attrib(doc.get_next_tag(0, "b", b), "n"), "3");
    EXPECT_STREQ(doc.get_attrib(doc.get_next_tag(0, nullptr, b), "n"), "2");
    EXPECT_STREQ(doc.get_attrib(doc.get_tag(0, "b", doc.text(0)), "n"), "2");
    EXPECT_EQ(doc.text(doc.get_tag(0, "c")), nullptr); // no such element
    EXPECT_STREQ(doc.text(doc.get_first(node_type::content, 0)), "end");
    EXPECT_EQ(doc.get_next(0, doc.get_first(node_type::content, 0)), xml_io::none);

    const char* attribute;
    const auto c = doc.find_path(xml_io::none, "s:a/b/c@k", attribute);
    EXPECT_EQ(doc.parent(c), b);
    EXPECT_STREQ(attribute, "k");
    EXPECT_EQ(doc.find_path(0, "b/@n", attribute), b);
    EXPECT_EQ(doc.find_path(0, "b/x", attribute), xml_io::none);
    EXPECT_EQ(attribute, nullptr);
}

static const struct {
    const char* text;
    xml_io::result result;
    const char* nodes;
} incremental[] = {
    {"<t><e x='a&amp;b'/>hi</t>", xml_io::result::complete, "<t - <e =x a&b -hi"},
    {"\xef\xbb\xbf \n<a/>rest", xml_io::result::complete, "<a"},
    {"<?xml version=\"1.0\"?>\r\n<?x?><!-- > --><a\tx = '1' \n/>", xml_io::result::syntax_error,
     "<a"},
    {"<?xml version=\"1.0\"?>\r\n<?x?><!-- > --><a\tx= \"'\" \n/>", xml_io::result::complete,
     "<a =x '"},
    {"<a> &lt; <!----> <![CDATA[<b> &amp;]]]> <b></c ></a>", xml_io::result::complete,
     "<a -&lt;  - -<b> &amp;] - <b - -"},
    {"<a><?x?> <b/></a>", xml_io::result::complete, "<a - <b -"},
    {"<a b='1' c", xml_io::result::text_ended, "<a =b 1"},
    {"<a b='1' c='2", xml_io::result::text_ended, "<a =b 1 =c"},
    {"<a><![CDATA", xml_io::result::text_ended, "<a -"},
    {" \n", xml_io::result::syntax_error, ""},
    {"a", xml_io::result::syntax_error, ""},
    {"</a>", xml_io::result::syntax_error, ""},
    {"<>", xml_io::result::syntax_error, ""},
    {"<a/ >", xml_io::result::syntax_error, "<a"},
    {"<a x>y='1'</a>", xml_io::result::syntax_error, "<a"},
    {"<a><!DOCTYPE b></a>", xml_io::result::syntax_error, "<a -"},
    {"<![CDATA[x]]>", xml_io::result::syntax_error, ""},
    {"<!-- --> a <a/>", xml_io::result::syntax_error, ""},
};

TEST(xml, continues_reading_after_any_cut) {
    for (const auto& c : incremental) {
        const std::string_view text = c.text;
        for (size_t step = text.size(); step > 0; --step) {
            // The first piece must reach the first '<', before which there is nothing to read.
            const size_t start = std::min(text.find('<') + 1, text.size());
            watched_text area(text.substr(0, std::max(step, start)), text.size() + 1);
            xml_io doc(area.data());
            auto result = doc.read();
            for (size_t end = std::max(step, start); end < text.size(); end += step) {
                if (result != xml_io::result::text_ended)
                    break;
                EXPECT_EQ(doc.end_position(), area.data() + end);
                text.substr(end, step).copy(area.data() + end, step);
                result = doc.read();
            }
            EXPECT_EQ(result, c.result) << text << " by " << step;
            EXPECT_EQ(nodes(doc), c.nodes) << text << " by " << step;
        }
    }
}

TEST(xml, keeps_whitespace_on_demand) {
    watched_text text("<a> x <b/> </a>"), again = text;
    xml_io read(text.data(), true), decoded(again.data(), true);
    EXPECT_EQ(read.read(), xml_io::result::complete);
    EXPECT_EQ(nodes(read), "<a - x  <b - ");
    EXPECT_TRUE(decoded.decode());
    EXPECT_EQ(nodes(decoded), "<a - x  <b");
}

TEST(xml, decodes_complete_texts) {
    const struct {
        const char* text;
        bool valid;
        const char* nodes;
    } cases[] = {
        {"<t><e x='a&amp;b'/>hi &amp; </t>", true, "<t <e =x a&b -hi &amp; "},
        {"<?xml version='1.0'?> <!----> <a x =\"'\"\ny='' >\n <b></b > </a> rest", true,
         "<a =x ' =y  <b"},
        {"<a x='1'y='2' / z='3'><b/c></></a>", true, "<a =x 1 =z 3 <b/c"},
        {"<a>b<!-- c -->d</a>", true, "<a -b -d"},
        {"\xef\xbb\xbf<?xml version='1.0'?><a/>", true, "<a"},
        {"<a></b>", false, "<a"},
        {"<a><b></a></b>", false, "<a <b"},
        {"<a>text", false, "<a -text"},
        {"<a x='1", false, "<a"},
        {"<a x= '1'/>", false, "<a"},
        {"<a x><b y='1'/></a>", false, "<a"},
        {"<a", false, "<a"},
        {"<a><![CDATA[x]]></a>", false, "<a"},
        {"<!-- <a/>", false, ""},
        {"text<a/>", false, ""},
        {"</a>", false, ""},
        {"< />", false, ""},
        {" ", false, ""},
    };
    for (const auto& c : cases) {
        watched_text text(c.text);
        xml_io doc(text.data());
        EXPECT_EQ(doc.decode(), c.valid) << c.text;
        EXPECT_EQ(nodes(doc), c.nodes) << c.text;
    }
}

// SOAP may send a value only once and refer to it from several elements, before or after it.
TEST(xml, elements_may_refer_to_others) {
    watched_text text(
        "<m><early href='#n'/><n id='n' t='int'>42</n><late x='1' y='2' z='3' href='#n'></late>"
        "<s href='#s'/><same href='#s'/><r id='s' k='v'><f>1</f></r><lost href='#x'/></m>");
    xml_io doc(text.data());
    ASSERT_TRUE(doc.decode(true));
    for (const char* name : {"early", "late"})
        EXPECT_STREQ(doc.text(doc.get_first(node_type::content, doc.get_tag(0, name))), "42");
    for (const char* name : {"s", "same"}) {
        const auto s = doc.get_tag(0, name);
        EXPECT_STREQ(doc.get_attrib(s, "k"), "v");
        EXPECT_STREQ(doc.text(doc.get_first(node_type::content, doc.get_tag(s, "f"))), "1");
    }
    EXPECT_EQ(doc.get_tag(doc.get_tag(0, "lost")), xml_io::none);
}

// A stream of elements passes through a buffer that holds little more than one element. After each
// element, the parser's state is saved to packets and restored in another buffer.
TEST(xml, endless_streams) {
    std::string stream = "<?xml version=\"1.0\" encoding=\"utf-8\"?><s a='b'><in>";
    for (int i = 0; i < 50; ++i)
        stream += lib_string("<e n='%i&amp;'><v>x</v>\n</e> ", i);
    stream += "</in></s>";

    constexpr size_t size = 70;
    auto area = std::make_unique<watched_text>("", size);
    auto doc = std::make_unique<xml_io>(area->data());
    std::string seen;
    for (size_t taken = 0; taken < stream.size();) {
        char* end = area->data() + (doc->end_position() - area->data());
        const size_t n =
            stream.copy(end, std::min<size_t>(size - 1 - (end - area->data()), 7), taken);
        ASSERT_GT(n, 0u);
        end[n] = 0;
        taken += n;
        const bool done = doc->read() == xml_io::result::complete;
        const auto in = doc->get_tag(0, "in");
        auto e = in == xml_io::none ? in : doc->get_tag(in);
        for (; e != xml_io::none && doc->closed(e); e = doc->get_next_tag(in, nullptr, e))
            seen += doc->get_attrib(e, "n");
        if (in == xml_io::none || done)
            continue;

        auto next_area = std::make_unique<watched_text>("", size);
        xml_io next(next_area->data());
        doc->copy_subtree(in, e, next);
        packet table, text;
        next.save_packets(table, text);
        area = std::make_unique<watched_text>("", size);
        doc = std::make_unique<xml_io>(area->data());
        doc->load_packets(table, text);
    }
    std::string expected;
    for (int i = 0; i < 50; ++i)
        expected += std::to_string(i) + "&";
    EXPECT_EQ(seen, expected);
    EXPECT_STREQ(doc->encoding(), "utf-8");
    EXPECT_TRUE(doc->closed(0));
}

TEST(xml, copies_part_of_a_document) {
    xml_io from, to;
    const auto a = from.add_tag(xml_io::none, "a");
    const auto b = from.add_tag(a, "b");
    from.add_attrib_int(b, "n", 1);
    from.add_packet(b, packet("p"));
    from.add_tag(a, "c");
    to.add_attrib(to.add_tag(xml_io::none, "t"), "x", "y");
    from.copy_children(b, to, 0);
    from.copy_path(b, to, 0);
    from.reset();
    EXPECT_EQ(to.encode().str(), "<t x=\"y\"><b n=\"1\">p</b><a><b/></a></t>");
}

TEST(xml, documents_as_large_as_the_table) {
    const auto nested = [](int depth) {
        std::string text;
        for (int i = 0; i < depth; ++i)
            text += "<a>";
        for (int i = 0; i < depth; ++i)
            text += "</a>";
        return text;
    };
    watched_text deep(nested(3072)), deeper(nested(3073)), streamed(nested(1024)),
        crowded(nested(1025));
    xml_io doc(deep.data());
    ASSERT_TRUE(doc.decode());
    EXPECT_EQ(doc.add_tag(0, "b"), 0);
    EXPECT_EQ(doc.encode().length(), 3071 * 7 + 4);
    EXPECT_FALSE(xml_io(deeper.data()).decode());
    EXPECT_EQ(xml_io(streamed.data()).read(), xml_io::result::complete);
    EXPECT_EQ(xml_io(nested(1025)).read(), xml_io::result::syntax_error);
    EXPECT_EXIT(xml_io(crowded.data()).read(xml_io::when_full::end_run), testing::ExitedWithCode(1),
                "");
}

TEST(xml, built_documents_have_no_limit) {
    xml_io doc;
    const auto a = doc.add_tag(xml_io::none, "a");
    for (int i = 0; i < 70000; ++i)
        doc.add_tag(a, "b");
    EXPECT_EQ(doc.encode().length(), 7 + 70000 * 4);
}

TEST(xml, escapes) {
    EXPECT_EQ(xml_escape(std::string_view("a\"&'<>\r\n\xc3\xbc\0b", 11)),
              "a&quot;&amp;&apos;&lt;&gt;&#xD;&#xA;\xc3\xbc");
    EXPECT_EQ(xml_escape_latin1("\xfc<", false), "\xc3\xbc&lt;");
    EXPECT_EQ(xml_escape_latin1("\xc3\xbc<", true), "\xc3\xbc&lt;");
    EXPECT_EQ(xml_escape_utf16(u"<\u00fc\u20ac"), "&lt;\xc3\xbc\xe2\x82\xac");
    char area[6];
    EXPECT_EQ(std::string(area, xml_escape("\"b", 1, area)), "&quot;");
    packet p("<");
    xml_escape_to_packet(p, "<\n");
    EXPECT_EQ(p.str(), "<&lt;\n");
    EXPECT_EQ(xml_escape_packet(p).str(), "&lt;&amp;lt;\n");
}

TEST(xml, entities) {
    const struct {
        const char *text, *decoded, *single, *latin1;
    } cases[] = {
        {"a&lt;&gt;&amp;&quot;&apos;b", "a<>&\"'b", "a<>&\"'b", "a<>&\"'b"},
        {"&#65;&#x42;&#xfc;", "AB\xc3\xbc", "AB\xfc", "AB\xfc"},
        {"&#x20AC;&#x1F600;&#99999999999;", "\xe2\x82\xac..", "\xac\x00", "\xac\x00"},
        {"\xc3\xbc&#xc3;\xbc", "\xc3\xbc\xc3\x83\xbc", "\xc3\xbc\xc3\xbc", "\xfc\xc3\xbc"},
        {"&nbsp;&#;&#x;&#1a;&#X41;|&amp", "&&&&&|&amp", "&&&&&|&amp", "&&&&&|&amp"},
    };
    for (const auto& c : cases) {
        watched_text in_place(c.text);
        EXPECT_EQ(xml_decode_entities(in_place.data(), in_place.data()), strlen(c.decoded));
        EXPECT_STREQ(in_place.data(), c.decoded);
        watched_text single(c.text), latin1(c.text);
        xml_decode_entities_ex(single.data(), single.data(), entity_bytes::single);
        EXPECT_STREQ(single.data(), c.single);
        xml_decode_entities_ex(latin1.data(), latin1.data(), entity_bytes::latin1);
        EXPECT_STREQ(latin1.data(), c.latin1);
    }
}
