#include "common/dect/master/feature_codes/crossed_offers.h"
#include "common/voip/media/channels.h"

#include <gtest/gtest.h>

namespace tarv_os {

// Shows media as text: "G711A@5004 8.22" is a codec with its port, and an SRTP key with its tag and
// suite.
static std::string shown(const call_media& media) {
    const channels all = channels::decode(media.channels);
    std::string text;
    for (const coder_entry& entry : all.coders)
        text += lib_string("%s@%u ", coder_name(entry.coder), entry.port);
    return text + lib_string("%u.%x", all.key.tag, all.key.suite);
}

TEST(crossed_offers, become_answers) {
    const auto offer = [](std::vector<uint16_t> coders, uint16_t port, srtp_key key = {}) {
        channels all{.type = channels_type::remote, .key = key};
        for (const uint16_t coder : coders)
            all.add_coder({.coder = coder, .port = port});
        return call_media{.channels = all.encode(), .command = channels_command::proposal};
    };
    const srtp_key key{.tag = 1, .suite = srtp_suite::aes128_80};
    const srtp_key same{.tag = 8, .suite = srtp_suite::aes128_80};
    const srtp_key longer{.tag = 1, .suite = srtp_suite::aes256_80};
    const struct {
        call_media first, second;
        const char *to_first, *to_second;
    } rows[] = {
        {offer({coder::g729a, coder::g711a}, 1), offer({coder::g711a, coder::g722}, 2),
         "G711A@2 0.0", "G711A@1 0.0"},
        {offer({coder::g711a}, 1, key), offer({coder::g711a}, 2, same), "G711A@2 1.22",
         "G711A@1 8.22"},
        {offer({coder::g711a}, 1, key), offer({coder::g711a}, 2, longer), "G711A@2 0.0",
         "G711A@1 0.0"},
        {offer({coder::g711a}, 1, key), offer({coder::g711a}, 2), "G711A@2 0.0", "G711A@1 0.0"},
        {offer({coder::g711a}, 1, key), {}, "0.0", "G711A@1 1.22"},
        {{}, offer({coder::g711a}, 2), "G711A@2 0.0", "0.0"},
        {offer({coder::g722}, 1), offer({coder::g711a}, 2), nullptr, nullptr},
        {{}, {}, nullptr, nullptr},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(shown(row.first) + " and " + shown(row.second));
        const auto crossed = cross_offers(row.first, row.second);
        ASSERT_EQ(crossed.has_value(), row.to_first != nullptr);
        if (!crossed)
            continue;
        EXPECT_EQ(shown(crossed->to_first), row.to_first);
        EXPECT_EQ(shown(crossed->to_second), row.to_second);
    }
}

} // namespace tarv_os
