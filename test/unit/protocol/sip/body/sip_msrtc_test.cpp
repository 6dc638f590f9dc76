#include "common/protocol/sip/body/sip_msrtc.h"
#include "test/unit/debug_recorder.h"

#include <gtest/gtest.h>

namespace tarv_os {
namespace {

const std::string xmlns = R"( xmlns="http://schemas.microsoft.com)";

TEST(sip_msrtc, a_batch_subscription_is_written_and_read) {
    msrtc_adrl_categorylist_xml batch;
    batch.add_resource("sip:a@h");
    batch.add_category("state");
    batch.add_resource("sip:b@h");
    const std::string body = batch.encode().str();
    EXPECT_EQ(body, "<batchSub" + xmlns +
                        R"(/2006/01/sip/batch-subscribe"><action name="subscribe" id="374005536">)"
                        R"(<adhocList><resource uri="sip:a@h"/><resource uri="sip:b@h"/>)"
                        R"(</adhocList><categoryList)" +
                        xmlns +
                        R"(/2006/09/sip/categorylist"><category name="state"/></categoryList>)"
                        R"(</action></batchSub>)");

    const msrtc_adrl_categorylist_xml read(body);
    EXPECT_FALSE(read.decode_failed());
    EXPECT_TRUE(read.get_resource(1) == "sip:b@h" && !read.get_resource(2));
    EXPECT_TRUE(read.get_category(0) == "state" && !read.get_category(1));

    debug_recorder debug;
    const msrtc_adrl_categorylist_xml cut(body.substr(0, body.size() - 1));
    EXPECT_TRUE(cut.decode_failed() && !cut.get_resource(0));
    EXPECT_EQ(debug.blocks.at(0),
              "msrtc_adrl_categorylist_xml::msrtc_adrl_categorylist_xml() Decoding failed!");
}

TEST(sip_msrtc, requests_to_the_server) {
    EXPECT_EQ(msrtc_routing_publish("sip:a@h", "sip:b@h", 0).str(),
              "<publish" + xmlns +
                  R"(/2006/09/sip/rich-presence"><publications uri="sip:a@h"><publication )"
                  R"(categoryName="routing" instance="0" container="0" version="102" )"
                  R"(expireType="static"><routing)" +
                  xmlns +
                  R"(/02/2006/sip/routing" name="rtcdefault" version="1"><preamble>)"
                  R"(<flags name="clientflags" value="enablecf forward_immediate"/>)"
                  R"(<list name="forwardto"><target uri="sip:b@h"/></list>)"
                  R"(<wait name="total" seconds="0"/></preamble></routing></publication>)"
                  R"(</publications></publish>)");
    EXPECT_NE(msrtc_routing_publish("a", "b", 20).str().find(R"(value="enablecf"/>)"),
              std::string::npos);
    EXPECT_EQ(msrtc_roaming_self_list().str(),
              "<roamingList" + xmlns +
                  R"(/2006/09/sip/roaming-self"><roaming type="categories"/>)"
                  R"(<roaming type="containers"/><roaming type="subscribers"/><roamingEx)" +
                  xmlns + R"(/2007/09/sip/roaming-self-ex" type="delegates"/></roamingList>)");
    EXPECT_TRUE(msrtc_provisioning_group_list("10.0.0.0")
                    .str()
                    .starts_with("<provisioningGroupList" + xmlns +
                                 R"(/2006/09/sip/provisioninggrouplist" subnet="10.0.0.0">)"
                                 R"(<provisioningGroup name="endpointConfiguration"/>)"));
}

TEST(sip_msrtc, answers_are_printed) {
    std::string flood = "<roamingData>";
    for (int i = 0; i < 1600; ++i)
        flood += "<a/>";
    flood += "</roamingData>";
    const auto self = vnd_microsoft_roaming_self::decode_response;
    const auto provisioning = vnd_microsoft_roaming_provisioning_v2::decode_response;
    const struct {
        void (*decode)(const packet&);
        std::string body;
        std::vector<std::string> said;
    } cases[] = {
        {self,
         "<roamingData><categories><category name='a'/><category name='b'/></categories>"
         "<delegates><delegate name='d'/></delegates></roamingData>",
         {"DEBUG  category(a)", "DEBUG  category(b)", "DEBUG  delegate(d)"}},
        {self, flood, {"vnd_microsoft_roaming_self::decode_response() Decode error!"}},
        {provisioning,
         "<provisionGroupList><provisionGroup name='g'><propertyEntryList><property name='p'>v"
         "</property><property name='q'/></propertyEntryList></provisionGroup>"
         "</provisionGroupList>",
         {"DEBUG  <g>", "DEBUG \t p: v", "DEBUG \t q", "DEBUG  </g>"}},
        {provisioning,
         "<provisionGroupList>",
         {"vnd_microsoft_roaming_provisioning_v2::decode_response() Decode error!"}},
    };
    for (const auto& c : cases) {
        debug_recorder debug;
        c.decode(packet(c.body));
        EXPECT_EQ(debug.blocks, c.said);
    }
}

} // namespace
} // namespace tarv_os
