// Tests of NTLM messages. The script of "test_ntlm" compares the NTLMv2 response with known values.
#include "common/protocol/ntlm/ntlm.h"
#include "test/unit/hex.h"

#include <gtest/gtest.h>

using namespace tarv_os;

static const std::string challenge = bytes("4e544c4d53535000 02000000" // "NTLMSSP", CHALLENGE
                                           "0c000e00 38000000"         // target name
                                           "01008282" // flags: target info, version
                                           "0123456789abcdef 1112131415161718"
                                           "24002600 44000000" // target info
                                           "0601b11d 0000000f" // version
);

TEST(ntlm, a_truncated_challenge_is_read_as_far_as_possible) {
    const ntlm_challenge whole = ntlm_decode_challenge(challenge);
    EXPECT_EQ(whole.type, 2u);
    EXPECT_EQ(whole.target_name.length, 12);
    EXPECT_EQ(whole.target_name.space, 14);
    EXPECT_EQ(whole.target_name.offset, 0x38u);
    EXPECT_EQ(whole.flags, 0x82820001u);
    EXPECT_EQ(hex(whole.server_challenge), "0123456789abcdef");
    EXPECT_EQ(hex(whole.context), "1112131415161718");
    EXPECT_EQ(whole.target_info.length, 0x24);
    EXPECT_EQ(whole.target_info.offset, 0x44u);
    EXPECT_EQ(whole.build, 7601);

    const ntlm_challenge old = ntlm_decode_challenge(challenge.substr(0, 48));
    EXPECT_EQ(hex(old.server_challenge), "0123456789abcdef");
    EXPECT_EQ(old.target_info.length, 0);

    EXPECT_EQ(ntlm_decode_challenge(challenge.substr(0, 31)).type, 0u);

    std::string other = challenge;
    other[8] = 3;
    EXPECT_EQ(ntlm_decode_challenge(other).type, 3u);
    EXPECT_EQ(ntlm_decode_challenge(other).flags, 0u);
}

TEST(ntlm, authenticate_describes_its_parts) {
    EXPECT_EQ(hex(ntlm_build_authenticate({.flags = 0x60180051,
                                           .nt_response = "response",
                                           .domain = "D",
                                           .user = "User",
                                           .session_key = "key"})),
              hex(bytes("4e544c4d53535000 03000000"
                        "00000000 40000000 08000800 40000000 01000100 48000000"
                        "04000400 49000000 00000000 4d000000 03000300 4d000000"
                        "51001860") +
                  "responseDUserkey"));
    const std::string too_long(0x10000, 'x');
    EXPECT_TRUE(ntlm_build_authenticate({.user = too_long}).empty());
}

TEST(ntlm, response_has_room_for_1120_bytes_of_target_info) {
    EXPECT_EQ(ntlm_v2_response({}, 0, {}, "", std::string(1120, 'x')).size(), 1168u);
    EXPECT_TRUE(ntlm_v2_response({}, 0, {}, "", std::string(1121, 'x')).empty());
}
