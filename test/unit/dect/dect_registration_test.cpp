#include "common/dect/broadcast_children.h"
#include "common/dect/call_report.h"
#include "common/dect/dect_registration.h"
#include "common/voip/alias_list.h"

#include <gtest/gtest.h>

using namespace tarv_os;

TEST(dect_registration, aliases) {
    packet aliases = dect_alias(dect_role::radio, "ZB-01:7");
    alias_list_put_e164(aliases, "23");
    EXPECT_EQ(dect_alias_text(aliases), "RADIO:ZB-01:7");
    packet digits;
    alias_list_put_e164(digits, "23");
    EXPECT_EQ(dect_alias_text(digits), "23");
    EXPECT_EQ(dect_alias_text({}), "");

    const struct {
        const char *alias, *role;
        role_case letters;
        const char* name;
    } rows[] = {
        {"RADIO:a", dect_role::radio, role_case::exact, "a"},
        {"radio:a", dect_role::radio, role_case::exact, nullptr},
        {"radio:a", dect_role::radio, role_case::ignored, "a"},
        {"RADIO:", dect_role::radio, role_case::ignored, ""},
        {"RADIO-BC:a", dect_role::radio, role_case::ignored, nullptr},
        {"", dect_role::radio, role_case::ignored, nullptr},
    };
    for (const auto& [alias, role, letters, name] : rows)
        EXPECT_EQ(dect_name_in_role(alias, role, letters), name) << alias;
}

TEST(dect_registration, reasons) {
    EXPECT_STREQ(dect_reason_text(0), "No reason.");
    EXPECT_STREQ(dect_reason_text(40), "Duplicate registration.");
    EXPECT_STREQ(dect_reason_text(99), "Reason unknown.");
}

TEST(broadcast_children, new_radios_go_to_the_child_that_serves_the_fewest) {
    using loopback = broadcast_children::loopback;
    broadcast_children children;
    EXPECT_FALSE(children.first_least_loaded(loopback::counts));
    EXPECT_FALSE(children.last_least_loaded());
    for (uint8_t i = 1; i <= broadcast_children::capacity; ++i) {
        EXPECT_FALSE(children.full());
        children.add(std::make_unique<broadcast_child>(i, "r" + std::to_string(i),
                                                       i == 1 ? ip_addr::v4(127, 0, 0, 1)
                                                              : ip_addr::v4(192, 0, 2, i)));
    }
    EXPECT_TRUE(children.full());
    EXPECT_EQ(children.first_least_loaded(loopback::counts)->reference, 1U);
    EXPECT_EQ(children.first_least_loaded(loopback::left_out)->reference, 2U);
    EXPECT_EQ(children.last_least_loaded()->reference, 10U);
    for (const auto& child : children)
        child->count = child->reference == 1 ? 0 : child->reference == 5 ? 1 : 2;
    EXPECT_EQ(children.first_least_loaded(loopback::left_out)->reference, 5U);
    EXPECT_EQ(children.last_least_loaded()->reference, 1U);
    EXPECT_EQ(children.total(), 10U + 1 + 8 * 2);
}

TEST(broadcast_children, document) {
    broadcast_children children;
    EXPECT_EQ(children.xml({.source = "DECTMASTER-BC.1"}),
              "<bc-regs src=\"DECTMASTER-BC.1\" count=\"0\"/>\r\n");
    children.add(std::make_unique<broadcast_child>(7, "a<b", ip_addr::v4(192, 0, 2, 1))).count = 5;
    children.find(7)->out_calls = 2;
    EXPECT_EQ(children.xml({.source = "S.1", .count = 6, .name = "t", .in_calls = 3}),
              "<bc-regs src=\"S.1\" count=\"6\" name=\"t\" in-calls=\"3\">\r\n"
              "<reg name=\"a&lt;b\" ip=\"192.0.2.1\" count=\"5\" out-calls=\"2\"/>\r\n"
              "</bc-regs>\r\n");
    children.remove(7);
    EXPECT_TRUE(children.empty());
}

TEST(call_report, faults_name_the_call_that_they_belong_to) {
    struct log_module : serial {
        log_event_error got;
        log_module() : serial("LOG0") {}
        void serial_event(serial*, event& e) override { got = std::move(*e.as<log_event_error>()); }
    } log;
    serial call("CALL");
    const call_report report{.from = call, .log = &log};
    report.fault({.code = 1, .details = packet("<rtp/>")}, "radio",
                 [](xml_body_node radio) { radio.attribute("ipei", "1").add("user"); });
    serial_queue_run();
    EXPECT_EQ(log.got.details.str(), "<dect><radio ipei=\"1\"><user/><rtp/></radio></dect>");
    EXPECT_EQ(log.got.style_sheet, "fault_dect.xsl");

    EXPECT_EQ(call_duration(0), "0s");
    EXPECT_EQ(call_duration(90061), "1d 1h 1min 1s");
    EXPECT_EQ(call_duration(7200), "2h ");
}
