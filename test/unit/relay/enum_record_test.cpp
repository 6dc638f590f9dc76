#include "common/lib/format.h"
#include "common/protocol/inet/dns_record.h"
#include "common/relay/service/enum_record.h"

#include <gtest/gtest.h>

namespace tarv_os {

TEST(enum_record, a_rule_gives_the_target_unless_it_is_dangerous) {
    const struct {
        const char* rule;
        const char* target;
    } cases[] = {
        {R"(!^.*$!sip:anna@pbx.example!)", "anna@pbx.example"},
        {R"(!^\+4930(.*)$!sip:\1@192.0.2.7:5070;x=y!)", "123@192.0.2.7:5070"},
        {R"(!^\+33(.*)$!sip:\1@pbx.example!)", "none"},
        {R"(!^.*$!sip:\2@pbx.example!)", "none"},
        {R"(!^.*$!h323:anna@pbx.example!)", "none"},
        {"!^.*$!sip:anna@pbx.example\r\nX: y!", "none"},
        {R"(!(|)(\1\1)*!sip:anna@pbx.example!)", "none"},
        {R"(!((.{255}){255}){255}!sip:anna@pbx.example!)", "none"},
        {R"(!(^.*$)!SIP:\1@pbx.example:5070!i)", "+4930123@pbx.example:5070"},
        {R"(!^\+(49)?[)+]*([0-9]{1,9})$!sip:\2@pbx.example!)", "30123@pbx.example"},
        {"!^.*$!sip:anna@pbx.example", "none"},
        {"!.{0,32000}!sip:anna@pbx.example!", "none"},
        {"!((4?|.{0,31})?()?)*4!sip:anna@pbx.example!", "none"}, // would take forever to match
        {R"(!\b!sip:anna@pbx.example!)", "none"},
        {"!(^|$)(^|$)(^|$)!sip:anna@pbx.example!", "none"},
    };
    for (const auto& each : cases) {
        packet_list records;
        records.add(dns_rr_make("enum.example", 60,
                                dns_naptr{1, 1, "u", "E2U+email", "!.*!mailto:a@b!", ""}));
        records.add(
            dns_rr_make("enum.example", 60, dns_naptr{2, 1, "u", "E2U+sip", each.rule, ""}));
        const auto found = enum_naptr_select(records, "SIP", "+4930123");
        const std::string host = !found || !found->host.empty()
                                     ? found.value_or(enum_target()).host
                                     : lib_string("%a:%u", found->addr, found->port);
        EXPECT_EQ(found ? found->number + found->user + "@" + host : "none", each.target)
            << each.rule;
    }
}

} // namespace tarv_os
