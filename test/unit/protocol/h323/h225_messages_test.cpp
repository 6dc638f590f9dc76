// Compares H.225.0 messages with their bytes. Check new rows with tools/show_h323.sh.
#include "common/protocol/h323/h225/q931.h"
#include "common/protocol/h323/h225/ras_message.h"
#include "common/voip/alias_list.h"
#include "test/unit/hex.h"
#include "test/unit/kernel_answers.h"

using namespace tarv_os;

namespace {

const transport_address phone_at{ip_addr::v4(192, 0, 2, 1), 2050};
const transport_address phone_calls_at{ip_addr::v4(192, 0, 2, 1), 1720};
const transport_address keeper_at{ip_addr::v4(192, 0, 2, 2), 1719};
const transport_address keeper_calls_at{ip_addr::v4(192, 0, 2, 2), 1720};
const vendor_description a_vendor{own_h221_identity, "P", "V"};
const endpoint_description a_terminal{false, a_vendor};
const endpoint_description a_gateway{true, a_vendor, {"0", "49"}};
const guid a_conference{0xc0, 1}, a_call{0xca, 2};

packet anna_12() {
    packet list;
    alias_list_put_h323(list, "anna");
    alias_list_put_e164(list, "12");
    return list;
}

packet_list packets_of(const char* digits) {
    return {{packet(bytes(digits))}};
}

// Each row is encoded, decoded and encoded again, and must be refused if truncated anywhere.
template <class Value, class Encode, class Decode>
void check_row(const Value& value, const std::string& digits, Encode encode, Decode decode) {
    const std::string octets = bytes(digits);
    EXPECT_EQ(hex(encode(value)), hex(octets));
    const auto read = decode(packet(octets));
    ASSERT_TRUE(read) << digits;
    EXPECT_EQ(hex(encode(*read)), hex(octets));
    for (size_t length = 0; length < octets.size(); ++length)
        EXPECT_FALSE(decode(packet(octets.substr(0, length)))) << digits << " cut at " << length;
}

TEST(h225_messages, of_ras) {
    using namespace ras;
    const kernel_answers kernel;
    const call_names names{{u"ep"}, 7, a_conference, a_call, true};
    const alternate_gatekeeper other{keeper_at, {u"alt"}};
    const std::pair<ras_body, const char*> rows[] = {
        {gatekeeper_request{5, phone_at, a_gateway, {u"gk"}, anna_12(), true},
         "02a00003060008914a000500c0000201080228c0fe00270f0050005640013c050602000030027c008000"
         "67006b0240030061006e006e00610080450e300201200901070008816b000206"},
        {gatekeeper_confirm{5, {u"gk"}, keeper_at, true},
         "06800003060008914a0005020067006b00c000020206b70c800120"},
        {gatekeeper_reject{5, other},
         "0a000003060008914a000500e012000140c000020206b7040061006c00748000"},
        {registration_request{5,
                              packet("own"),
                              phone_calls_at,
                              phone_at,
                              a_terminal,
                              anna_12(),
                              {u"gk"},
                              a_vendor,
                              1000,
                              true,
                              {u"ep"}},
         "0fc00003060008914a000540fe00270f036f776e000100c000020106b80100c0000201080222c0fe0027"
         "0f00500056000240030061006e006e0061008045020067006b60fe00270f005000560e8e034003e80180"
         "0502006500700100"},
        {registration_confirm{
             5, packet("own"), {}, keeper_calls_at, anna_12(), {u"gk"}, {u"ep"}, 120, true, true},
         "13c00003060008914a000540fe00270f036f776e0100c000020206b80240030061006e006e0061008045"
         "020067006b02006500700e8e020078010001780180"},
        {registration_reject{5, registration_reject::undefined, other},
         "16000003060008914a0005607012000140c000020206b7040061006c00748000"},
        {registration_reject{5, registration_reject::security_denial},
         "14000003060008914a00058300"},
        {unregistration_request{phone_calls_at, {u"ep"}, true},
         "1a4000030100c000020106b802006500700a080100"},
        {unregistration_confirm{}, "1c0003"},
        {admission_request{names, anna_12(), {}, 320},
         "268000030040006500700240030061006e006e0061008045004001400007c00100000000000000000000"
         "0000000044e02001001100ca0200000000000000000000000000000100"},
        {admission_confirm{320, keeper_calls_at},
         "2a00000340014040c000020206b82600c00001000b8001f80100010001000100"},
        {admission_reject{admission_reject::caller_not_registered}, "2c000340"},
        {bandwidth_request{names, 640},
         "320000030200650070c001000000000000000000000000000000074002800b081100ca02000000000000"
         "00000000000000000180"},
        {bandwidth_confirm{640}, "340003400280"},
        {disengage_request{names},
         "3e00030200650070c0010000000000000000000000000000000721611100ca0200000000000000000000"
         "000000000180"},
        {disengage_confirm{}, "400003"},
        {disengage_reject{}, "44000300"},
        {info_request{packet("cmd"), keeper_at}, "55800003000040fe00270f03636d6400c000020206b7"},
        {info_response{packet("out"), a_terminal, {u"ep"}, phone_at, phone_calls_at},
         "5910fe00270f036f7574000322c0fe00270f0050005600200065007000c000020108020100c000020106"
         "b8"},
        {vendor_message{packet(bytes("8000"))}, "5c000340fe00270f028000"},
    };
    for (const auto& [body, digits] : rows)
        check_row(
            body, digits, [](const ras_body& each) { return ras_encode(3, each); },
            [](const packet& octets) -> std::optional<ras_body> {
                const auto read = ras_message::decode(octets, ras_message::room::limited, false);
                return read && read->number == 3 ? std::optional(read->body) : std::nullopt;
            });
}

TEST(h225_messages, ras_sequence_numbers_restart_at_1) {
    uint16_t number = 65533;
    for (const uint16_t next : {65534, 1, 2}) {
        number = next_ras_number(number);
        EXPECT_EQ(number, next);
        const packet octets = ras_encode(number, ras::disengage_confirm{});
        EXPECT_EQ(ras_message::decode(octets, ras_message::room::limited, false)->number, next);
    }
}

TEST(h225_messages, a_token_proves_the_key_and_the_whole_message) {
    kernel_answers kernel;
    kernel.random = 7;
    kernel.step = 0;
    const std::string ucf = bytes(
        "1e00030480420174070008816b000201c500070008816b000205c03b9aca000107020067006b028009060061"
        "006e006e0061070008816b0002060060a1024b86b80ce3624d04cc00");
    EXPECT_EQ(hex(ras_encode(3, ras::unregistration_confirm{},
                             {octets(std::string_view("secret")), {u"anna"}, {u"gk"}})),
              hex(ucf));

    const auto read = [](const std::string& octets) {
        return ras_message::decode(packet(octets), ras_message::room::as_needed, false);
    };
    const ras_message message = read(ucf).value();
    EXPECT_TRUE(message.proves("secret") && message.proves("secret"));
    EXPECT_FALSE(message.proves("secre") || message.proves(""));
    EXPECT_EQ(message.tokens.sender.utf8(), "anna");
    for (size_t i = 0; i < ucf.size(); ++i) {
        std::string changed = ucf;
        changed[i] ^= 1;
        const auto forged = read(changed);
        EXPECT_FALSE(forged && forged->proves("secret")) << i;
    }
    EXPECT_FALSE(read(ucf + '\0'));
    EXPECT_TRUE(kernel.debug.ends_with("in.left()=1"));
}

TEST(h225_messages, of_calls) {
    using enum h225_body;
    const kernel_answers kernel;
    const packet_list olc = packets_of("0000000c2013800a04000100c00002020fa1");
    const h323_media_message answer{.fast_start = olc,
                                    .efc_features = efc::feature,
                                    .replaces_features = true,
                                    .h245_addr = keeper_at.ip,
                                    .h245_port = 3000};
    const h225_party bob{.url = "h323:bob"};
    const std::pair<user_user, const char*> rows[] = {
        {{.body = setup,
          .conference_id = a_conference,
          .endpoint = a_terminal,
          .source = {"12", {u"anna"}, "h323:anna"},
          .destination = {"345"},
          .presentation = 1,
          .screening = 3,
          .source_address = phone_calls_at,
          .destination_address = keeper_calls_at,
          .can_overlap_send = true,
          .hop_count = 31,
          .has_media = true,
          .media = {.fast_start = olc,
                    .efc_command = efc::proposal,
                    .efc_features = efc::feature,
                    .symmetric_operation = true,
                    .tunneling = true},
          .own_data = packet("own"),
          .user_data = octets(std::string_view("\x04uu"))},
         "70b8060008914a00050300804540030061006e006e0061800b0008683332333a616e6e6122c0fe00270f"
         "00500056000101006780c000020206b800c001000000000000000000000000000000d51d9a190700c000"
         "020106b81100ca0200000000000000000000000000001401120000000c2013800a04000100c00002020f"
         "a101000180010001000120016001000f0140000600020000020000030000040f01400006000200000200"
         "000300000401f040fe00270f036f776e10810180090140000600000000010004017575"},
        {{.body = setup, .endpoint = a_terminal, .call_independent = true},
         "0080060008914a000522c0fe00270f005000560000000000000000000000000000000000810006886c00"
         "001100ca0200000000000000000000000000000100010001000100"},
        {{.body = call_proceeding,
          .endpoint = a_terminal,
          .has_media = true,
          .media = {.fast_connect_refused = true}},
         "2180060008914a000522c0fe00270f005000560110e01100ca0200000000000000000000000000000100"
         "0100010010800100"},
        {{.body = alerting,
          .endpoint = a_terminal,
          .destination = bob,
          .presentation = 1,
          .media = answer},
         "03c0060008914a000522c0fe00270f0050005600c00002020bb81b1f081100ca02000000000000000000"
         "00000000001401120000000c2013800a04000100c00002020fa1010001000d01800a0007683332333a62"
         "6f6201201018014000060002000002000003000004"},
        {{.body = connect,
          .conference_id = a_conference,
          .endpoint = a_terminal,
          .destination = bob,
          .media = answer},
         "02c0060008914a000500c00002020bb822c0fe00270f0050005600c00100000000000000000000000000"
         "001d1d041100ca0200000000000000000000000000001401120000000c2013800a04000100c00002020f"
         "a1010001000d01800a0007683332333a626f621018014000060002000002000003000004"},
        {{.body = progress, .endpoint = a_terminal, .media = {.fast_start = olc}},
         "08003d84060008914a000522c0fe00270f0050005600ca02000000000000000000000000000001120000"
         "000c2013800a04000100c00002020fa1058001000100"},
        {{.body = information, .has_media = true},
         "2480060008914a00050b001100ca02000000000000000000000000000010800100"},
        {{.body = release_complete,
          .reason = h225_reason::in_conference,
          .h450 = packets_of("600001000000000165")},
         "25c0060008914a00055088001100ca02000000000000000000000000000011000b010960000100000000"
         "0165"},
        {{.body = release_complete, .reason = h225_reason::not_registered},
         "05c0060008914a0005820011001100ca020000000000000000000000000000"},
        {{.body = facility,
          .conference_id = a_conference,
          .reason = h225_reason::undefined,
          .qsig = packets_of("0802000162")},
         "2690060008914a0005c001000000000000000000000000000063e030001100ca02000000000000000000"
         "00000000000100010010080c00032b0c0901050802000162"},
        {{.body = facility,
          .reason = h225_reason::transported_information,
          .has_media = true,
          .media = {.efc_command = efc::request,
                    .tunneling = true,
                    .h245 = packets_of("01003c80345678")}},
         "2680060008914a000586001f01801100ca0200000000000000000000000000000100010010c101800901"
         "0701003c8034567809014000060000000003"},
        {{.body = status_inquiry}, "08301900060008914a000500ca020000000000000000000000000000"},
        {{.body = setup_acknowledge}, "08401900060008914a000500ca020000000000000000000000000000"},
        {{.body = empty, .ras = packet(bytes("1c0003"))},
         "28100010010e01400011000040000000031c0003"},
    };
    for (auto [element, digits] : rows) {
        element.version = 5;
        element.call_id = a_call;
        check_row(
            element, digits,
            [](auto& each) { return user_user_encode(each, generic_layout::published).octets; },
            [](auto&& octets) { return user_user_decode(octets, generic_layout::published); });
    }
}

TEST(h225_messages, older_firmware_has_its_own_layouts) {
    const kernel_answers kernel;
    const transport_address v6{str::to_ip("2001:db8::1").address, 1720};
    const user_user element{.body = h225_body::setup,
                            .destination = {"1"},
                            .destination_address = v6,
                            .media = {.efc_command = efc::close}};
    check_row(
        element,
        "2098060008914a0000220000000000000100004320010db800000000000000000000000106b800000000"
        "0000000000000000000000000000d10d8000110000000000000000000000000000000000010001000100"
        "01001001080100000600000002",
        [](auto& each) { return user_user_encode(each, generic_layout::older).octets; },
        [](auto&& octets) { return user_user_decode(octets, generic_layout::older); });
}

TEST(h225_messages, different_encodings_of_other_vendors_are_read_too) {
    kernel_answers kernel;
    const auto read = [](const char* digits) {
        return user_user_decode(packet(bytes(digits)), generic_layout::published).value();
    };
    // In this message, the empty body and the reason take one octet each, the RAS message is
    // parameter 1, and there is a surplus octet.
    EXPECT_EQ(hex(read("28 10 01 00 10 01 0e 01 40 0011 0000 40 0001 00 03 1c0003").ras), "1c0003");
    EXPECT_EQ(read("2680060008914a00058601001f01801100ca0200000000000000000000000000000100"
                   "010010c1018009010701003c803456780901400006000000000300")
                  .reason,
              h225_reason::transported_information);
    // This peer has opened a port for H.245, and names it in its message.
    EXPECT_EQ(read("2680060008914a0005810100130580 1100ca020000000000000000000000000000"
                   "0700c0000201d089 0100 0100 02800100")
                  .media.h245_port,
              0xd089);
    EXPECT_EQ(kernel.debug, "H323 decode warning=1");
}

TEST(q931_message, has_the_complete_elements_in_order) {
    const std::pair<const char*, const char*> rows[] = {
        {"a1 04 01 aa 28 01 bb", "a1= 4=aa 28=bb"},
        {"28 01 aa 04 01 bb 08 01 cc", "8=cc 28=aa"}, // 04 is out of order, but 08 may follow it
        {"9d 32 01 aa 34 01 bb", "34=bb 532=aa"},     // non-locking shift to codeset 5
        {"95 32 01 aa 34 01 bb", "532=aa"},           // locking shift to codeset 5
        {"7e 0002 05 aa 9d 32 01 bb", "7e=05aa 532=bb"},
        {"04 01 aa 28 02 bb", "4=aa"},
        {"04 01 aa 7e 00", "4=aa"},
    };
    for (const auto& [elements, expected] : rows) {
        const q931_message message =
            q931_message::parse(packet(bytes("08 02 9234 05") + bytes(elements))).value();
        std::string found;
        for (const int id : {0xa1, 0x04, 0x08, 0x28, 0x34, 0x7e, 0x532})
            if (const auto name = static_cast<q931_ie>(id); message.has(name))
                found +=
                    lib_string("%s%x=%s", found.empty() ? "" : " ", id, hex(message.first(name)));
        EXPECT_EQ(found, expected);
        EXPECT_EQ(std::pair(message.reference.flag, message.reference.value),
                  std::pair(true, uint16_t{0x1234}));
    }
}

} // namespace
