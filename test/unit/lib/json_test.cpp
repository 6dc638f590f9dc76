#include "common/lib/document/json.h"

#include <gtest/gtest.h>

using namespace tarv_os;

static std::vector<char> buffer(std::string_view text) {
    std::vector<char> area(text.begin(), text.end());
    area.push_back(0);
    return area;
}

TEST(json, writes_what_was_built) {
    const uint8_t bytes[] = {0, 0xab};
    json_io doc;
    const auto top = doc.add_object(json_io::none, nullptr);
    doc.add_string(top, "s", "\"x/\n\x01\xc3\xbc\xe9"); // the last letter is in Latin-1
    doc.add_string(top, "none", nullptr);
    const auto list = doc.add_array(top, "list");
    doc.add_bool(list, nullptr, false);
    doc.add_int(list, nullptr, -5);
    doc.add_unsigned(list, nullptr, UINT64_MAX);
    doc.add_object(list, nullptr);
    doc.add_array(list, nullptr);
    doc.add_ip(top, "ip", ip_addr::v4(10, 0, 0, 1));
    doc.add_hexstring(top, "hex", bytes);
    doc.add_printf(top, "printf", "%s", std::string(300, '"'));
    std::string quotes;
    for (int i = 0; i < 300; ++i)
        quotes += "\\\"";
    EXPECT_EQ(doc.encode().str(),
              "{\"s\":\"\\\"x\\/"
              "\\n\\u0001\xc3\xbc\xc3\xa9\",\"list\":[false,-5,18446744073709551615,{},[]],"
              "\"ip\":\"10.0.0.1\",\"hex\":\"00ab\",\"printf\":\"" +
                  quotes + "\"}");
    EXPECT_EQ(doc.add_object(list, nullptr), 0); // the list is already closed
    EXPECT_EQ(json_io().encode().length(), 0);
    EXPECT_EXIT(doc.add_int(top, nullptr, 1), testing::ExitedWithCode(1), "");
}

TEST(json, reads_texts_of_other_writers) {
    auto text =
        buffer(" { \"a\" : 1 , \"b\":\"x\\\\\",\"c\" :[true,null , {\"d\":-0x1F}, 7,{\"d\":2}],"
               "\"ip\":\"10.0.0.1\", \"e\":{} }\r\n");
    json_io doc(text.data());
    ASSERT_TRUE(doc.decode());
    EXPECT_EQ(doc.item_count(), 13);
    bool present = false;
    EXPECT_EQ(doc.get_int(0, "a", &present), 1);
    EXPECT_TRUE(present);
    EXPECT_EQ(doc.get_unsigned(0, "b", &present), 0u);
    EXPECT_FALSE(present);
    EXPECT_STREQ(doc.get_string(0, "b"), "x\\");
    EXPECT_EQ(doc.get_string(0, "a"), nullptr);
    EXPECT_EQ(doc.get_ip(0, "ip"), ip_addr::v4(10, 0, 0, 1));
    EXPECT_EQ(doc.get_ip(0, "a", &present), ip_addr{});
    EXPECT_FALSE(present);

    const auto list = doc.get_array(0, "c");
    EXPECT_TRUE(doc.get_bool(list, nullptr, &present));
    EXPECT_TRUE(present);
    EXPECT_FALSE(doc.get_bool(0, "a", &present));
    EXPECT_FALSE(present);
    std::string numbers;
    json_io::index at = 0;
    for (auto o = doc.next_object(list, at); o != json_io::none; o = doc.next_object(list, at))
        numbers += std::to_string(doc.get_int(o, "d")) + " ";
    EXPECT_EQ(numbers, "-31 2 ");
    at = 0;
    EXPECT_EQ(doc.next_object(json_io::none, at), 0);
    EXPECT_EQ(doc.next_object(json_io::none, at), json_io::none);
    EXPECT_EQ(doc.first_child(doc.get_object(0, "e")), json_io::none);

    EXPECT_EQ(doc.encode().str(),
              "{\"a\":1,\"b\":\"x\\\\\",\"c\":[true,null,{\"d\":-0x1F},7,{\"d\":2}],"
              "\"ip\":\"10.0.0.1\",\"e\":{}}");
}

TEST(json, tells_valid_texts_from_invalid_ones) {
    for (const char* valid :
         {"", " \n", "[]", "{}", "-1", "word", "\"\\\"\"", "[[],{}]", "\t{\"\":\"\"}"}) {
        auto text = buffer(valid);
        EXPECT_TRUE(json_io(text.data()).decode()) << valid;
    }
    for (const char* broken :
         {"1.5", "+1", "[1,]", "[,1]", "[1 2]", "{\"a\":1,}", "{a:1}", "{\"a\" 1}", "{\"a\":}",
          "{1}", "[1}", "{\"a\":1]", "[] []", "]", "'a'", "\xc3\xbc"}) {
        auto text = buffer(broken);
        EXPECT_FALSE(json_io(text.data()).decode()) << broken;
    }
    constexpr std::string_view whole = "{\"a\":[1,\"b\\u0041\\\\\",{}]}";
    for (size_t n = 1; n < whole.size(); ++n) {
        auto text = buffer(whole.substr(0, n));
        EXPECT_FALSE(json_io(text.data()).decode()) << text.data();
    }
    EXPECT_FALSE(json_io().decode());
}

TEST(json, documents_as_large_as_the_table) {
    auto deep = buffer(std::string(3072, '[') + std::string(3072, ']'));
    json_io doc(deep.data());
    ASSERT_TRUE(doc.decode());
    EXPECT_EQ(doc.add_array(0, nullptr), 0);
    EXPECT_EQ(doc.encode().length(), 6144);
    auto deeper = buffer(std::string(3073, '[') + std::string(3073, ']'));
    EXPECT_FALSE(json_io(deeper.data()).decode());
}

TEST(json, unescapes) {
    const struct {
        const char *text, *plain;
    } cases[] = {
        {R"(\"\/\\\b\f\n\r\t|)", "\"/\\\b\f\n\r\t|"},
        {R"(\u0001\u0041\u00e9\u20AC\ud83d\uDE00)", "\x01"
                                                    "A\xc3\xa9\xe2\x82\xac\xf0\x9f\x98\x80"},
        {R"(a\u0000b\ud83dc\uDE00\ud83d\u0041)", "ab\xef\xbf\xbd"
                                                 "c\xef\xbf\xbd\xef\xbf\xbd"
                                                 "A"},
        {R"(a\x41)", "a"},
        {R"(a\u00g0b)", "a"},
        {R"(a\u004)", "a"},
        {R"(a\)", "a"},
    };
    for (const auto& c : cases) {
        auto text = buffer(c.text);
        EXPECT_EQ(json_unescape(text.data(), text.data()), strlen(c.plain)) << c.text;
        EXPECT_STREQ(text.data(), c.plain) << c.text;
    }
}
