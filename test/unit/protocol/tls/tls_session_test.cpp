#include "common/os/module.h"
#include "common/protocol/tls/tls_context.h"
#include "test/unit/hex.h"
#include "test/unit/kernel_answers.h"

#include <gtest/gtest.h>
#include <numeric>

using namespace tarv_os;

namespace {

packet plain_record(tls_content type, const char* text) {
    std::string all{static_cast<char>(type), 3, 1, 0, static_cast<char>(strlen(text))};
    return packet(all + text);
}

class tls_sessions : public testing::Test {
protected:
    tls_sessions() { modman::start_cmdline("tls_provider SOFT"); }
    ~tls_sessions() override { delete modman::find("SOFT"); }

    // Creates a session whose keys result from a fixed pre-master secret and fixed random values.
    std::unique_ptr<tls_session> session(tls_role role, tls_direction direction, uint16_t suite,
                                         uint16_t version) const {
        tls_context context(version == tls_version::dtls_1_0 ? tls_transport::datagram
                                                             : tls_transport::stream,
                            role);
        context.server_hello.suite = suite;
        context.server_hello.version = version;
        tls_secret pre_master;
        std::iota(pre_master.begin(), pre_master.end(), 0);
        context.secrets.set_pre_master(packet(pre_master), std::nullopt);
        context.client_hello.random.fill(0x11);
        context.server_hello.random.fill(0x22);
        EXPECT_TRUE(context.derive_keys());
        return context.create_session(direction);
    }
    std::unique_ptr<tls_session> client_writing(uint16_t suite, uint16_t version) const {
        return session(tls_role::client, tls_direction::write, suite, version);
    }
    std::unique_ptr<tls_session> server_reading(uint16_t suite, uint16_t version) const {
        return session(tls_role::server, tls_direction::read, suite, version);
    }
    std::string error_of(uint16_t version, const std::string& received) {
        kernel.debug.clear();
        packet p(received);
        EXPECT_FALSE(server_reading(tls_suite::rsa_aes128, version)->unprotect_record(p));
        return kernel.debug;
    }

    kernel_answers kernel;
};

} // namespace

TEST_F(tls_sessions, records_of_tls_1_0_are_chained) {
    const std::map<uint16_t, std::vector<const char*>> cases{
        {tls_suite::rsa_aes128,
         {"170301002046d18482d8fa36fb7c4763722f19eef383bdec690d93481cd7a45b2bd4a91a7f",
          "1703010020bc277a9c931e1e3db35b09ba366ce6b624679e2c86e5cef173068a5e443f4592"}},
        {tls_suite::rsa_3des,
         {"17030100203fd0753ed0df8d10c7a0f8c55a1ef8eba2f56dafae115b166bd48501f410cf41"}},
    };
    for (const auto& [suite, records] : cases) {
        const auto writing = client_writing(suite, tls_version::tls_1_0);
        const auto reading = server_reading(suite, tls_version::tls_1_0);
        for (const char* expected : records) {
            packet p = plain_record(tls_content::application_data, "hello");
            writing->protect_record(p);
            EXPECT_EQ(hex(p.str()), expected);
            EXPECT_TRUE(reading->unprotect_record(p));
            EXPECT_TRUE(p.equal(plain_record(tls_content::application_data, "hello")));
        }
    }
}

TEST_F(tls_sessions, an_engine_for_triple_des_makes_the_same_records) {
    const auto written = [&] {
        const auto writing = client_writing(tls_suite::rsa_3des, tls_version::tls_1_0);
        const auto reading = server_reading(tls_suite::rsa_3des, tls_version::tls_1_0);
        std::string records;
        for (const char* text : {"first", "second"}) {
            packet p = plain_record(tls_content::application_data, text);
            writing->protect_record(p);
            records += p.str();
            EXPECT_TRUE(reading->unprotect_record(p));
            EXPECT_TRUE(p.equal(plain_record(tls_content::application_data, text)));
        }
        return hex(records);
    };
    const std::string by_software = written();
    static int calls = 0;
    tls_3des_hardware = [](std::span<uint8_t> blocks, byte_view keys, uint8_t* iv, direction way) {
        ++calls;
        std::array<DES_key_schedule, 3> schedules;
        std::array<DES_cblock, 3> parts;
        memcpy(parts.data(), keys.data(), keys.size());
        for (size_t i = 0; i < 3; ++i)
            DES_set_key_unchecked(&parts[i], &schedules[i]);
        DES_ede3_cbc_encrypt(blocks.data(), blocks.data(), static_cast<long>(blocks.size()),
                             &schedules[0], &schedules[1], &schedules[2],
                             reinterpret_cast<DES_cblock*>(iv), way == direction::encrypt);
    };
    EXPECT_EQ(written(), by_software);
    EXPECT_EQ(calls, 4);
    tls_3des_hardware = nullptr;
}

TEST_F(tls_sessions, records_of_tls_1_1_contain_their_iv) {
    kernel.random = 0x33333333;
    kernel.step = 0;
    packet p(bytes("1703020005") + "hello");
    client_writing(tls_suite::rsa_aes128, tls_version::tls_1_1)->protect_record(p);
    EXPECT_EQ(hex(p.str()), "1703020030"
                            "33333333333333333333333333333333"
                            "52fb158b447fb930a0566ae830a8c5c00f9ada0deca9cfaf0382ee26c2b86300");
}

TEST_F(tls_sessions, changed_and_truncated_records_are_rejected) {
    const std::map<uint16_t, std::string> headers{
        {tls_version::tls_1_0, "1703010005"},
        {tls_version::tls_1_1, "1703020005"},
        {tls_version::dtls_1_0, "17feff 0001000000000007 0005"}};
    for (const auto& [version, header] : headers) {
        packet p(bytes(header) + "hello");
        const packet plain = p;
        client_writing(tls_suite::rsa_aes128, version)->protect_record(p);
        const std::string good = p.str();
        EXPECT_TRUE(server_reading(tls_suite::rsa_aes128, version)->unprotect_record(p));
        EXPECT_TRUE(p.equal(plain));

        for (size_t i = 0; i < good.size(); ++i) {
            std::string changed = good;
            changed[i] ^= 1;
            EXPECT_NE(error_of(version, changed), "") << i;
        }
        const size_t length_at = bytes(header).size() - 2;
        // Truncated records with a matching length field.
        for (size_t size = 0; size < good.size(); ++size) {
            std::string cut = good.substr(0, size);
            if (size > length_at + 1)
                cut[length_at + 1] = static_cast<char>(size - length_at - 2);
            EXPECT_NE(error_of(version, cut), "") << size;
        }
    }
}

TEST_F(tls_sessions, errors_state_the_cause) {
    // Two blocks: "hello", the MAC and 7 bytes of padding. Changing a bit of the first block flips
    // the same bit in the decrypted second one.
    packet p = plain_record(tls_content::application_data, "hello");
    client_writing(tls_suite::rsa_aes128, tls_version::tls_1_0)->protect_record(p);
    const std::string good = p.str();
    const auto error_with_changed = [&](size_t at, char bits) {
        std::string changed = good;
        changed[at] ^= bits;
        return error_of(tls_version::tls_1_0, changed);
    };
    EXPECT_EQ(error_with_changed(5 + 15, 0x40), "TLS DECODE ERROR! (invalid padding length field)");
    EXPECT_EQ(error_with_changed(5 + 12, 0x01), "TLS DECODE ERROR! (invalid padding)");
    EXPECT_EQ(error_with_changed(5 + 2, 0x01), "TLS MESSAGE AUTHENTICATION FAILED! (invalid HMAC)");
    EXPECT_EQ(error_with_changed(4, 0x01), "TLS DECODE ERROR! (invalid length field)");
}

TEST_F(tls_sessions, padding_fills_the_last_block_and_is_never_empty) {
    const std::map<std::pair<uint16_t, int>, int> lengths{{{tls_suite::rsa_3des, 20}, 48},
                                                          {{tls_suite::rsa_aes256, 12}, 48},
                                                          {{tls_suite::rsa_aes256, 11}, 32},
                                                          {{tls_suite::rsa_aes256, 0}, 32}};
    for (const auto& [what, length] : lengths) {
        packet p = plain_record(tls_content::handshake, std::string(what.second, 'x').c_str());
        const packet plain = p;
        client_writing(what.first, tls_version::tls_1_0)->protect_record(p);
        EXPECT_EQ(p.length(), 5 + length);
        EXPECT_TRUE(server_reading(what.first, tls_version::tls_1_0)->unprotect_record(p));
        EXPECT_TRUE(p.equal(plain));
    }
}

TEST_F(tls_sessions, the_last_provider_serves_during_its_lifetime) {
    struct double_of_tls final : tls {
        std::unique_ptr<tls_session> create_session(uint16_t, uint16_t,
                                                    const tls_session_keys&) override {
            return nullptr;
        }
    };
    tls& software = tls::provider();
    auto first = std::make_unique<double_of_tls>();
    auto second = std::make_unique<double_of_tls>();
    EXPECT_EQ(&tls::provider(), second.get());
    first.reset();
    EXPECT_EQ(&tls::provider(), second.get());
    second.reset();
    EXPECT_EQ(&tls::provider(), &software);

    packet p = packet("anything");
    const auto null = software.create_session(5, tls_version::tls_1_0);
    null->protect_record(p);
    EXPECT_TRUE(null->unprotect_record(p));
    EXPECT_EQ(p.str(), "anything");
}
