#include "common/protocol/sip/message/sip_tables.h"

#include <gtest/gtest.h>

using namespace tarv_os;

TEST(sip_tables, header_names_find_their_rows) {
    for (size_t i = 0; i < sip_header_count; ++i) {
        const auto row = static_cast<sip_header>(i);
        EXPECT_EQ(sip_header_index(str::to_upper(sip_header_name(row))), row);
        EXPECT_EQ(sip_header_index(sip_header_name(row, true)), row);
    }
    EXPECT_EQ(sip_header_index("x"), sip_header::session_expires);
    EXPECT_EQ(sip_header_index("p-login"), sip_header::p_login);
    EXPECT_EQ(sip_header_hash("Route"), sip_header_hash("Soutd"));
    for (const char* other : {"Soutd", "V", "X-Foo", "Vi", ""})
        EXPECT_EQ(sip_header_index(other), sip_header::unknown) << other;
}

TEST(sip_tables, two_capitals_identify_a_method) {
    for (int i = 1; i <= 16; ++i)
        EXPECT_EQ(sip_method_id(sip_method_name(sip_method(i))), sip_method(i));
    EXPECT_EQ(sip_method_id("INVOICE"), sip_method::invite);
    for (const char* other : {"INXV", "invite", "CAN", "I", ""})
        EXPECT_EQ(sip_method_id(other), sip_method::none) << other;
    EXPECT_EQ(sip_method_name(sip_method::none), nullptr);
}

TEST(sip_tables, places_where_the_case_of_the_first_letter_matters) {
    EXPECT_EQ(sip_content_type_id("aPPlication/SDP"), sip_content_type::sdp);
    EXPECT_EQ(sip_content_type_id("Application/sdp"), sip_content_type::none);
    EXPECT_EQ(sip_content_type_id("text/xml+msrtc.wpending"), sip_content_type(45));
    EXPECT_EQ(sip_content_type_id("tarvelonics/data"), sip_content_type::own_data);
    EXPECT_EQ(sip_content_type_id("Tarvelonics/data"), sip_content_type::own_data);
    EXPECT_EQ(sip_content_type_id(""), sip_content_type::none);
    EXPECT_EQ(sip_option_tag_id("tIMER"), sip_option_tag::timer);
    EXPECT_EQ(sip_option_tag_id("Timer"), sip_option_tag::none);
    EXPECT_EQ(sip_event_package_id("Presence"), sip_event_package::presence);
    EXPECT_EQ(sip_event_package_id(nullptr), sip_event_package::unknown);
}

TEST(sip_tables, texts_of_causes) {
    using enum sip_reason_protocol;
    EXPECT_EQ(sip_cause_text(q850, 127), "Internetworking, unspecified");
    EXPECT_EQ(sip_cause_text(q850, 4), "4");
    EXPECT_EQ(sip_cause_text(q850, 128), std::nullopt);
    EXPECT_EQ(sip_cause_text(sip, 200), "Call completed elsewhere");
    EXPECT_EQ(sip_cause_text(sip, 486), "Busy Here");
    EXPECT_EQ(sip_cause_text(sip, 499), std::nullopt);
    EXPECT_EQ(sip_cause_text(redirection, 9), "Mobile not reachable");
    EXPECT_EQ(sip_cause_text(preemption, 6), std::nullopt);
}

TEST(sip_tables, diversion_reasons_of_facilities) {
    EXPECT_EQ(sip_diversion_to_redirect_reason(sip_diversion_reason_id("No-Answer")), 3u);
    EXPECT_EQ(sip_diversion_to_redirect_reason(sip_diversion_reason::away), 0u);
    EXPECT_STREQ(sip_diversion_reason_name(sip_redirect_reason_to_diversion(2)), "user-busy");
    EXPECT_STREQ(sip_diversion_reason_name(sip_redirect_reason_to_diversion(4)), "unknown");
}
