#include "common/lib/format.h"
#include "common/protocol/sip/body/sip_kpml.h"

#include <gtest/gtest.h>

namespace tarv_os {
namespace {

TEST(sip_kpml, requests) {
    const std::pair<std::string, const char*> cases[] = {
        {"", "4000 1000 500 (NULL)"},
        {"<pattern>" + std::string(4096, ' ') + "</pattern>", "4000 1000 500 (NULL)"},
        {"<pattern interdigittimer='7' extradigittimer='9' persist='persist'>"
         "<regex tag='t'>[x#*]</regex><flush/><regex>&lt;</regex></pattern>",
         "7 0 9 persist t=[x#*] (NULL)=<"},
        {"<pattern criticaldigittimer='8'><regex tag='1'/><regex tag='2'/><regex tag='3'/>"
         "<regex tag='4'/><regex tag='5'/><regex tag='6'/></pattern>",
         "0 8 0 (NULL) 1= 2= 3= 4= 5="},
    };
    kpml_request read;
    for (const auto& [inside, expected] : cases) {
        read.decode(packet("<kpml-request>" + inside + "</kpml-request>"));
        std::string values =
            lib_string("%u %u %u %s", read.inter_digit_timer, read.critical_digit_timer,
                       read.extra_digit_timer, read.persist.or_null());
        for (const kpml_request::regex& regex : read.regexes)
            values += lib_string(" %s=%s", regex.tag.or_null(), regex.pattern.c_str());
        EXPECT_EQ(values, expected);
    }
}

TEST(sip_kpml, responses) {
    const std::string start = "<?xml version=\"1.0\"?>\r\n<kpml-response "
                              R"(xmlns="urn:ietf:params:xml:ns:kpml-response" version="1.0" )";
    EXPECT_EQ(kpml_response_encode(200, "#", "a\"b"),
              start + R"(code="200" text="Success" digits="#" tag="a&quot;b"/>)");
    EXPECT_EQ(kpml_response_encode(487, {}, {}),
              start + R"(code="487" text="Subscription Expired"/>)");
    EXPECT_EQ(kpml_response_encode(299, {}, {}), start + R"(code="299" text="OK"/>)");
    EXPECT_EQ(kpml_response_encode(200, "1", std::string(1000, '"')), "");
}

} // namespace
} // namespace tarv_os
