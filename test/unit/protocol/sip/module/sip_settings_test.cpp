// After a change of the module's options, interfaces that exist must send the same messages as in a
// module that has started with these options.
#include "test/unit/protocol/sip/sip_registrant.h"

#include <gtest/gtest.h>

#include <regex>

namespace tarv_os {

namespace {

// Without /register-interval, which holds from the next registration on, and those that need new
// interfaces: /epid, /microsoft-stuff and /options-interval.
constexpr char visible_options[] =
    "/product-id Phone;"
    "/nat-keepalive-interval 20;/product-id-format 1;/uri-scheme tel;/phone-context a.example;/pai;"
    "/prefer-pai;/prefer-pai2;/prefer-tel-uri;/remote-domain-in-from;/no-user-param-in-from;"
    "/no-user-param-in-to;/anonymize-host;/fixed-contact-addr;/session-expires 90;/ice-disabled;"
    "/dtls-disabled;/red;/rem-cn-capability;/no-t38-in-initial-offer;/c-line-at-session-level;"
    "/separate-encryption;/t38-cap 1;/fixed-media-addr 10.0.0.7;/keep-active-endpoints;"
    "/accept-any-reg-interval;/reg-redirect-support;/share-local-port";

// The messages of a registered phone that refreshes its registration and calls, after the module
// has started with one option and got the other.
std::string messages_after(const std::string& first, const std::string& changed) {
    sip_registrant rig(first);
    rig.start_registered();
    rig.reconfigure(changed);
    rig.forget();
    rig.pass(90 * ticks_per_second);
    rig.grant(120);
    rig.dial();
    std::string all;
    for (std::ignore = rig.sent(); const sip_sent& each : rig.messages)
        all += each.data + "\n";
    static const std::regex counted("(tag=|Call-ID: |CSeq: |Content-Length: |o=- )[0-9a-f]+");
    return std::regex_replace(all, counted, "$1");
}

TEST(sip_settings, hold_for_interfaces_that_exist) {
    std::string options = visible_options;
    for (char* option = strtok(options.data(), ";"); option; option = strtok(nullptr, ";")) {
        SCOPED_TRACE(option);
        EXPECT_EQ(messages_after("", option), messages_after(option, option));
        EXPECT_EQ(messages_after(option, ""), messages_after("", ""));
    }
}

} // namespace

} // namespace tarv_os
