#include "common/lib/crypto/digest_auth.h"

#include <gtest/gtest.h>

using namespace tarv_os;

TEST(digest_auth, response) { // the example of RFC 2617, section 3.5
    digest_credentials c{.user = "Mufasa",
                         .realm = "testrealm@host.com",
                         .password = "Circle Of Life",
                         .method = "GET",
                         .uri = "/dir/index.html",
                         .nonce = "dcd98b7102dd2f0e8b11d0f600bfb0c093",
                         .nc = "00000001",
                         .cnonce = "0a4f113b",
                         .qop = "auth"};
    EXPECT_EQ(digest_response(c), "6629fae49393a05397450978507c4ef1");
    c.qop = {};
    EXPECT_EQ(digest_response(c), "670fd8c2df070c60b045671b8b24ff02");
}
