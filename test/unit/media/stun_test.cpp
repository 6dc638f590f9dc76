#include "common/media/stun.h"

#include "test/unit/hex.h"
#include "test/unit/kernel_answers.h"

#include <gtest/gtest.h>

using namespace tarv_os;

namespace {

packet from_hex(const std::string& digits) {
    return packet(bytes(digits));
}

// The samples of RFC 5769.
const std::string sample_transaction = "2112a442b7e7a701bc34d686fa87dfae";
const std::string sample_request = "00010058" + sample_transaction +
                                   "802200105354554e207465737420636c69656e74"
                                   "002400046e0001ff"
                                   "80290008932ff9b151263b36"
                                   "000600096576746a3a68367659202020"
                                   "000800149aeaa70cbfd8cb56781ef2b5b2d3f249c1b571a2"
                                   "80280004e57a3bcf";
const stun_credentials sample_user{"evtj", "h6vY", "VOkJxbRl1RmTxUk/WvJxBt"};

stun_transaction transaction_of(const std::string& digits) {
    stun_transaction made;
    str::hex_to_bytes(digits, made);
    return made;
}

} // namespace

TEST(stun, request_is_read_and_checked) {
    const stun_request read = stun_parse_request(from_hex(sample_request), sample_user);
    EXPECT_EQ(read.error, 0);
    EXPECT_EQ(read.transaction, transaction_of(sample_transaction));
    EXPECT_EQ(read.check.priority, 0x6e0001ffu);
    EXPECT_FALSE(read.check.controlling);
    EXPECT_EQ(read.check.tie_breaker, 0x932ff9b151263b36u);
    EXPECT_FALSE(read.check.use_candidate);
}

TEST(stun, request_is_refused) {
    const auto error_of = [](const std::string& message, const stun_credentials& user) {
        const stun_request read = stun_parse_request(from_hex(message), user);
        EXPECT_EQ(read.check.priority, 0u);
        return read.error;
    };
    const auto replaced = [](std::string message, std::string_view what, std::string_view with) {
        return message.replace(message.find(what), what.size(), with);
    };
    struct {
        const char* why;
        std::string message;
        stun_credentials user;
        uint16_t error;
    } const cases[] = {
        {"other password", sample_request, {"evtj", "h6vY", "guess"}, stun_unauthorized},
        {"other user", sample_request, {"evtj", "xxxx", sample_user.password}, stun_unauthorized},
        {"wrong fingerprint", replaced(sample_request, "3bcf", "3bce"), sample_user,
         stun_bad_request},
        {"wrong length", sample_request + "00000000", sample_user, stun_bad_request},
        {"a response", replaced(sample_request, "0001", "0101"), sample_user, stun_bad_request},
        {"no signature", "00010010" + sample_transaction + "000600096576746a3a68367659202020",
         sample_user, stun_bad_request},
        {"no attributes", "00010000" + sample_transaction, sample_user, stun_bad_request},
    };
    for (const auto& c : cases)
        EXPECT_EQ(error_of(c.message, c.user), c.error) << c.why;
}

TEST(stun, truncated_request_is_refused) {
    const std::string whole = from_hex(sample_request).str();
    for (size_t length = 0; length < whole.size(); ++length) {
        std::string cut = whole.substr(0, length);
        EXPECT_FALSE(stun_is_message(packet(cut)));
        EXPECT_NE(stun_parse_request(packet(cut), sample_user).error, 0);
        if (length < 20)
            continue;
        cut[2] = 0; // the length matches the truncated message
        cut[3] = static_cast<char>(length - 20);
        const bool only_fingerprint_missing = length == whole.size() - 8;
        EXPECT_EQ(stun_parse_request(packet(cut), sample_user).error == 0, only_fingerprint_missing)
            << length;
    }
}

TEST(stun, attributes_after_the_signature_are_ignored) {
    const stun_credentials user{"abcd", "EFGH", "secret"};
    const stun_credentials peer{"EFGH", "abcd", "secret"};
    std::string message = stun_check_request({}, peer, {.priority = 7}).str();
    message.resize(message.size() - 8);
    message.append("\x00\x25\x00\x00", 4); // USE-CANDIDATE
    message[3] = static_cast<char>(message.size() - 20);
    const stun_request read = stun_parse_request(packet(message), user);
    EXPECT_EQ(read.error, 0);
    EXPECT_EQ(read.check.priority, 7u);
    EXPECT_FALSE(read.check.use_candidate);
}

TEST(stun, response_shows_the_mapped_address) {
    struct {
        const char* message;
        ip_addr address;
    } const cases[] = {
        {"0101003c 2112a442b7e7a701bc34d686fa87dfae 8022000b7465737420766563746f7220"
         "002000080001a147e112a643 000800142b91f599fd9e90c38c7489f92af9ba53f06be7d7"
         "80280004c07d4c96",
         ip_addr::v4(192, 0, 2, 1)},
        {"01010048 2112a442b7e7a701bc34d686fa87dfae 8022000b7465737420766563746f7220"
         "002000140002a1470113a9faa5d3f179bc25f4b5bed2b9d9"
         "00080014a382954e4be67bf11784c97c8292c275bfe3ed41 80280004c8fb0b4c",
         str::to_ip("2001:db8:1234:5678:11:2233:4455:6677").address},
    };
    const stun_transaction transaction = transaction_of(sample_transaction);
    for (const auto& c : cases) {
        const packet message = from_hex(c.message);
        EXPECT_TRUE(stun_is_message(message));
        const auto mapping = stun_parse_success(message, transaction, sample_user.password);
        ASSERT_TRUE(mapping);
        EXPECT_EQ(mapping->address, c.address);
        EXPECT_EQ(mapping->port, 32853);
        EXPECT_FALSE(stun_parse_success(message, transaction, "guess"));
        EXPECT_FALSE(stun_parse_success(message, {}, sample_user.password));

        const packet built = stun_success_response(transaction, *mapping, {.password = "x"});
        const auto again = stun_parse_success(built, transaction, "x");
        ASSERT_TRUE(again);
        EXPECT_EQ(again->address, c.address);
    }
}

TEST(stun, microsoft_signs_the_padded_message) {
    const stun_transaction transaction = transaction_of("2112a4420102030405060708090a0b0c");
    const stun_credentials local{"abcd", "EFGH", "secret"};
    const stun_credentials remote{"EFGH", "abcd", "secret"};
    const packet request =
        stun_check_request(transaction, local, {.priority = 0x6e0001ff, .use_candidate = true},
                           stun_flavour::microsoft);
    EXPECT_EQ(request.length(), 80);
    EXPECT_TRUE(hex(request.str())
                    .ends_with("00080014262de560a42ad2822a34319a296d6780ebdb0eaf8028000417a47c93"));
    EXPECT_EQ(stun_parse_request(request, remote).error, stun_unauthorized);
    const auto read = stun_parse_request(request, remote, stun_flavour::microsoft);
    EXPECT_EQ(read.error, 0);
    EXPECT_TRUE(read.check.use_candidate);
}

TEST(stun, microsoft_attributes_come_back) {
    const stun_credentials local{"abc", "EFGH", "secret"};
    const stun_credentials remote{"EFGH", "abc", "secret"};
    const packet request = stun_check_request({}, local,
                                              {.controlling = true,
                                               .tie_breaker = 5,
                                               .candidate_identifier = "1-2-3",
                                               .implementation_version = 2},
                                              stun_flavour::microsoft);
    const auto read = stun_parse_request(request, remote, stun_flavour::microsoft);
    EXPECT_EQ(read.error, 0);
    EXPECT_TRUE(read.check.controlling);
    EXPECT_EQ(read.check.tie_breaker, 5u);
    EXPECT_EQ(read.check.candidate_identifier, "1-2");
    EXPECT_EQ(read.check.implementation_version, 2u);
}

// Many scripts don't set the random numbers, and expect the transaction id that results from 0.
TEST(stun, transaction_id_uses_the_random_numbers_of_the_kernel) {
    const kernel_answers nothing_to_say;
    EXPECT_EQ(hex(stun_transaction_init()), "2112a442000000000000000000000000");
}

TEST(stun, messages_without_a_signature) {
    const stun_transaction transaction = transaction_of(sample_transaction);
    const packet request = stun_binding_request(transaction);
    EXPECT_EQ(request.length(), 28);
    EXPECT_TRUE(stun_is_message(request));
    EXPECT_STREQ(stun_message_kind_name(request), "Request");
    std::string other = request.str();
    other[23] = 5; // a wrong length of the fingerprint
    EXPECT_FALSE(stun_is_message(packet(other)));

    const packet error = stun_error_response(transaction, stun_role_conflict);
    EXPECT_EQ(hex(error.str()),
              "01110018" + sample_transaction + "0009001100000457526f6c6520436f6e666c696374000000");
    EXPECT_TRUE(stun_is_message(error));
    EXPECT_EQ(stun_parse_error(error, transaction), stun_role_conflict);
    EXPECT_EQ(stun_parse_error(error, {}), std::nullopt);
}
