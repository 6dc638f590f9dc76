#include "common/protocol/sip/body/sip_xml_body.h"

#include <gtest/gtest.h>

namespace tarv_os {
namespace {

TEST(sip_xml_body, uris_lose_their_brackets) {
    const std::pair<std::string, std::string> cases[] = {
        {"sip:a@h", "sip:a@h"},
        {"<sip:a@h>;tag=1", "sip:a@h"},
        {"<sip:a", "sip:a"},
        {"<", ""},
        {"<" + std::string(300, 'a') + ">", std::string(255, 'a')},
        {std::string(254, 'a') + "ä", std::string(254, 'a')},
    };
    for (const auto& [given, written] : cases)
        EXPECT_EQ(sip_body_uri(given).view(), written);
}

} // namespace
} // namespace tarv_os
