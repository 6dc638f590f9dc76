#include "common/protocol/sip/body/sip_reginfo.h"

#include <gtest/gtest.h>

namespace tarv_os {
namespace {

TEST(sip_reginfo, reads_the_first_registration) {
    const struct {
        const char* body;
        bool found;
        reginfo_state state;
    } cases[] = {
        {"<reginfo><registration id='1' aor='sip:a@h' state='Terminated'/>"
         "<registration state='active'/></reginfo>",
         true, reginfo_state::terminated},
        {"<reginfo xmlns:r='urn:ietf:params:xml:ns:reginfo'>"
         "<r:registration id='1' aor='sip:a@h' state='init'/></reginfo>",
         true, reginfo_state::init},
        {"<reginfo><registration id='1' aor='sip:a@h'/></reginfo>", true, reginfo_state::none},
        {"<reginfo><registration state='terminated'/>", false, reginfo_state::none},
        {"<other><registration state='terminated'/></other>", false, reginfo_state::none},
        {"<reginfo/>", false, reginfo_state::none},
    };
    for (const auto& c : cases) {
        reginfo read;
        EXPECT_EQ(read.decode(c.body), c.found) << c.body;
        EXPECT_EQ(read.state, c.state) << c.body;
        EXPECT_EQ(read.id == "1" && read.aor == "sip:a@h", c.found) << c.body;
    }
}

TEST(sip_reginfo, only_an_active_registration_has_a_contact) {
    const std::pair<reginfo_state, std::string> cases[] = {
        {reginfo_state::init, R"("init"/>)"},
        {reginfo_state::terminated, R"("terminated"/>)"},
        {reginfo_state::active, R"("active"><contact id="1" state="active">)"
                                R"(<uri>sip:a@d?x&amp;y</uri></contact></registration>)"},
    };
    for (const auto& [state, rest] : cases)
        EXPECT_EQ(reginfo_encode({state, 2, 345, "<sip:a@h>", "sip:a@d?x&y"}),
                  "<?xml version=\"1.0\"?>\r\n"
                  R"(<reginfo xmlns="urn:ietf:params:xml:ns:reginfo" )"
                  R"(xmlns:gr="urn:ietf:params:xml:ns:gruuinfo" state="full" version="2">)"
                  R"(<registration id="345" aor="sip:a@h" state=)" +
                      rest + "</reginfo>");
}

} // namespace
} // namespace tarv_os
