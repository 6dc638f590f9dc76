#include "common/lib/document/soap.h"
#include "common/voip/endpoint_addr.h"
#include "test/unit/hex.h"

#include <gtest/gtest.h>

using namespace tarv_os;

static party_number number_of_octets(const char* octets) {
    return party_number(byte_view(bytes(octets)));
}

static endpoint_addr read(std::string attributes) {
    xml_io xml("<a " + attributes + "/>");
    EXPECT_TRUE(xml.decode());
    endpoint_addr made{.number = number_of_octets("80 39"), .h323 = std::u16string_view(u"old")};
    made.read_xml(xml, 0);
    return made;
}

static std::string written(const endpoint_addr& addr) {
    xml_io xml;
    addr.write_xml(xml, xml.add_tag(xml_io::none, "a"));
    return xml.encode().str();
}

TEST(endpoint_addr, extracts_the_digits_from_a_text) {
    const struct {
        const char* text;
        const char* octets;
    } cases[] = {
        {"+49 (30) 123-45", "90 343933303132333435"},
        {"0,*#x", "80 302c2a23"},
        {"", "80"},
        {nullptr, ""},
        {"1234567890123456789012345678901234567890",
         "80 313233343536373839303132333435363738393031323334353637383930"},
    };
    for (const auto& [text, octets] : cases) {
        endpoint_addr addr{.number = number_of_octets("80 39")};
        addr.set_e164(text);
        EXPECT_EQ(addr.number, number_of_octets(octets)) << (text ? text : "null");
    }
}

TEST(endpoint_addr, keeps_a_number_without_digits_only_if_restricted) {
    endpoint_addr addr{.type = "user"};
    addr.set_number(number_of_octets("00a0"));
    EXPECT_EQ(addr.number, number_of_octets("00a0"));
    EXPECT_FALSE(addr.is_set());
    addr.set_number(number_of_octets("80"));
    EXPECT_FALSE(addr.number);

    addr.copy({.number = number_of_octets("80"), .cn = "Anna", .type = "gateway"});
    EXPECT_FALSE(addr.number);
    EXPECT_EQ(addr.cn, "Anna");
    EXPECT_STREQ(addr.type, "user");
}

TEST(endpoint_addr, is_found_by_number_and_alias) {
    const endpoint_addr addr{.number = number_of_octets("80 313233"),
                             .h323 = std::u16string_view(u"anna"),
                             .cn = "Anna"};
    const endpoint_addr nobody{.number = number_of_octets("80")};
    const struct {
        const char* digits;
        const char16_t* alias;
        prefix_match found;
    } cases[] = {
        {"12345", u"", prefix_match::match},
        {"123", u"", prefix_match::match},
        {"12", u"", prefix_match::more_digits_wanted},
        {"12", u"anna", prefix_match::match},
        {"13", u"ann", prefix_match::none},
        {"13", u"anna", prefix_match::match},
    };
    for (const auto& [digits, alias, found] : cases) {
        const party_number called = party_number::from_text(digits);
        EXPECT_EQ(addr.compare_number(called, alias), found) << digits;
        EXPECT_EQ(nobody.compare_number(called, alias), prefix_match::none) << digits;
        EXPECT_EQ(addr.matches("", digits, alias), found == prefix_match::match) << digits;
    }
    EXPECT_TRUE(addr.matches("Anna", "", u""));
    EXPECT_FALSE(nobody.matches("", "", u""));
    EXPECT_TRUE(
        addr.equal({.number = number_of_octets("00a0 313233"), .h323 = addr.h323, .cn = "Anna"}));
    EXPECT_FALSE(addr.equal({.number = addr.number, .h323 = addr.h323}));
}

TEST(endpoint_addr, in_xml) {
    EXPECT_EQ(written(read("e164='+12' h323='J&amp;J'")), "<a e164=\"12\" h323=\"J&amp;J\"/>");
    EXPECT_EQ(written(read("")), "<a/>");
    EXPECT_EQ(read("ext='false'").number, number_of_octets("89"));
    EXPECT_EQ(read("ext='true'").number, number_of_octets("80"));
    EXPECT_EQ(read("e164='12' ext='false'").number, number_of_octets("89 3132"));
    EXPECT_EQ(read("e164='+12' ext='true'").number, number_of_octets("90 3132"));
}

TEST(endpoint_addr, in_soap) {
    const struct {
        endpoint_addr addr;
        const char* text;
    } cases[] = {
        {{.h323 = std::u16string_view(u"J&J")},
         "<a><cn/><dn>J&amp;J</dn><e164/><h323>J&amp;J</h323></a>"},
        {{.number = number_of_octets("90 3132"), .cn = "Anna", .type = "user"},
         "<a><cn>Anna</cn><dn>Anna</dn><type>user</type><e164>12</e164><h323/></a>"},
        {{.cn = "Anna", .dn = "Ann"}, "<a><cn>Anna</cn><dn>Ann</dn><e164/><h323/></a>"},
        {{}, "<a><cn/><dn/><e164/><h323/></a>"},
    };
    for (const auto& [addr, text] : cases) {
        xml_io xml;
        soap_writer document(xml, soap_style::literal);
        soap_writer element = document.begin_struct("a");
        addr.write_soap(element);
        EXPECT_EQ(xml.encode().str(), text);
    }
}
