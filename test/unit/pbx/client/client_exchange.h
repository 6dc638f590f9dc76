// Tables of requests from a client, and of the updates that follow them.
#pragma once

#include "test/unit/rig/client_rig.h"

#include <gtest/gtest.h>

namespace tarv_os {

struct client_exchange {
    const char* message;
    pbx_client_app::argument_list arguments; // all arguments that the client signs
    std::string updates;
};

inline void play(pbx_client_app& client, const std::vector<client_exchange>& exchanges) {
    for (const client_exchange& each : exchanges) {
        EXPECT_EQ(client.ask(each.message, each.arguments), "ok") << each.message;
        EXPECT_EQ(client.updates(), each.updates) << each.message;
    }
}

} // namespace tarv_os
