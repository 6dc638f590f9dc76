#include "common/os/log_events.h"
#include "common/pbx/users/pbx_user.h"
#include "test/unit/rig/client_rig.h"

#include <gtest/gtest.h>

namespace tarv_os {

class pbx_client_sessions : public testing::Test, public client_rig {
protected:
    pbx_client_sessions() : client_rig("/logo <b>", "/log") {
        add_account("anna", "10");
        logged();
    }

    std::string logged() { // since the last call, without the ids of sessions
        std::string lines;
        for (const event& e : log().events)
            if (const auto* line = e.as<log_event_packet>())
                lines += line->data.str() + "\n";
        log().forget();
        for (size_t at = 0; (at = lines.find(":", at)) != lines.npos; at += 2)
            if (at >= 10 && lines[at - 1] >= '0' && lines[at - 1] <= '9')
                lines.erase(at -= 10, 10);
        return lines;
    }
};

TEST_F(pbx_client_sessions, log_in_sign_and_end) {
    pbx_client_app client(*this, "anna");
    EXPECT_EQ(client.welcome(),
              lib_string("<connect session=\"%u\" cn=\"anna\" number=\"10\" location=\".\" "
                         "guid=\"%.16H\"/>",
                         client.keys.session, user("anna").record().guid));
    EXPECT_EQ(client.ask("call-clear", {{"id", "7"}}), "ok");
    EXPECT_TRUE(client.ask("close-request").starts_with("<close "));
    EXPECT_EQ(client.ask("call-clear", {{"id", "7"}}), "<error/>");
    EXPECT_EQ(logged(), "(:CLSD:-) created\n(:CONN:anna) login\n(:CLSD:anna) logout\n"
                        "(:----:-) unknown session ID\n");
}

} // namespace tarv_os
