// Check the bytes of new rows with tools/show_h323.sh.
#include "common/protocol/h323/h450/h450_entity.h"
#include "common/voip/fty_event.h"
#include "test/unit/debug_recorder.h"
#include "test/unit/hex.h"

#include <gtest/gtest.h>

using namespace tarv_os;

namespace {

const party_number n123{party_number::unknown, "123"}, national{0xa0, "30"};
const sig_party ann{n123, {u"A"}}, bob{{party_number::unknown, "4"}};
const fty_party cleo{national, {u"C"}, "c@h"}, dan{n123};
constexpr call_identifier call_id{1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16};
constexpr uint32_t identity_12 = '1' | '2' << 8;
const ip_addr in_first_octets{{192, 0, 2, 1}};
const fty_event_mwi_activate waiting{ann, bob, bob, "202601020304", 1, 3, 9};

struct end {
    serial user{"USER"};
    std::unique_ptr<h450_entity> entity = std::make_unique<h450_entity>(user, 0, 0, "H450", false);

    std::string send(const event& e) { return entity->encode(e).str(); }
    event receive(const std::string& apdu) {
        packet received(apdu);
        received.set_sort_key(h450_standard_key);
        return entity->decode(received);
    }
    template <class E>
    E receive(const std::string& apdu) {
        const event e = receive(apdu);
        EXPECT_TRUE(e.is<E>()) << E::type.name;
        return e.is<E>() ? *e.as<E>() : E{};
    }
};

template <class E>
E passed(E e) {
    return end().receive<E>(end().send(e));
}

// The common start of all APDUs that we send.
std::string apdu(const std::string& ros) {
    return bytes("600001" + ros);
}

struct exchange {
    event invoke;
    const char* invoke_bytes;
    event answer = {};
    const char* answer_bytes = "";
    bool answer_is_event = true;
};

std::vector<exchange> exchanges() {
    std::vector<exchange> rows;
    const auto row = [&](auto... values) { rows.push_back({std::move(values)...}); };
    row(fty_event_ct_identify{}, "000001000107",
        fty_event_ct_identify_result{identity_12, n123, {u"A"}, in_first_octets, 1720},
        "6001010001071410 2300030100456400 0041810700c00002 0106b8");
    row(fty_event_ct_initiate{identity_12, n123}, "10 0001 0001 09 08 10 23 00 01 01 00 45 60",
        fty_event_ct_initiate_result{.error = 3}, "80 01 01 00 01 02");
    row(fty_event_ct_setup{identity_12, n123, {u"A"}}, "10000100010a0b48 2300020100456400 0041",
        fty_event_ct_setup_result{}, "400101");
    row(fty_event_ct_complete{1, {{0x89, "20"}, {u"C"}, "c@h"}, {u"I"}},
        "10000000010c1a32 0004008053830330 0253400000438005 0002634068000049 00");

    row(fty_event_diversion_activate{1, cleo, dan, dan},
        "10000100010f1d08 0383030202634000 0043800500026340 6800010100456001 01004560",
        fty_event_diversion_activate_result{1}, "400101");
    row(fty_event_diversion_deactivate{2, cleo, dan},
        "1000010001101810 0383030202634000 0043800500026340 68000101004560",
        fty_event_diversion_deactivate_result{2, 7}, "800101000106");
    row(fty_event_diversion_interrogate{2, cleo, dan},
        "1000010001111808 0383030202634000 0043800500026340 68000101004560",
        fty_event_diversion_interrogate_result{2, 0, {{1, true, dan, cleo}, {2, false, dan, dan}}},
        "6001010001112512 0001010045610003 8303020263400000 4380050002634068 a001010045620001 "
        "01004560");
    row(fty_event_diversion_checkrestriction{cleo, dan},
        "1000010001121800 0383030202634000 0043800500026340 68000101004560",
        fty_event_diversion_checkrestriction_result{}, "6001010001120100");
    row(fty_event_diversion_callreroute{dan, cleo, dan, dan, {}, {}, 3, 2, {}, 1},
        "1000010001132608 6003830302026340 0000438005000263 4068200000010100 4562000101004560 "
        "0101004560",
        fty_event_diversion_callreroute_result{1}, "800101000100");
    row(fty_event_diverting_leg1{1, 2, cleo, dan},
        "1000000001141921 4003830302026340 0000438005000263 4068000101004560");
    row(fty_event_diverting_leg2{2, 1, 3, cleo, dan, "Zoë", "O"},
        "100000000115247c 4580038303020263 4000004380050002 6340680001010045 6040005a006f00eb "
        "00004f");
    row(fty_event_diverting_leg3{true, cleo},
        "1000000001161248 0383030202634000 0043800500026340 68");
    row(fty_event_diverting_leg4{1, 2, cleo, dan},
        "1000000001641902 8003830302026340 0000438005000263 4068000101004560");

    row(fty_event_hold_notify{}, "00 0000 0001 65");
    row(fty_event_retrieve_notify{}, "000000000166");
    row(fty_event_remote_hold{}, "000001000167", fty_event_remote_hold_result{}, "400101");
    row(fty_event_remote_retrieve{}, "000001000168", fty_event_remote_retrieve_result{8},
        "800101000107");
    row(fty_event_cp_park{ann, bob, bob, 5},
        "10000100016a1440 0201004564000041 0001000070010000 700005",
        fty_event_cp_park_result{0, ann, 1, 5}, "60010100016a0c40 0201004564000041 000508");
    row(fty_event_cp_setup{ann, bob, bob, 0xffffffff},
        "10000100016b1200 0201004564000041 0001000070010000 70", fty_event_cp_setup_result{0, ann},
        "60010100016b0c40 0201004564000041 000000", false);
    row(fty_event_cp_group_indication_on{call_id, 1, ann, bob, bob, bob, 2, true, 7, 300, "T", "R"},
        "10000100016c4160 0102030405060708 090a0b0c0d0e0f10 0002010045640000 4140010000740100 "
        "0070007000020180 082b06010401ce0f 030e60010702012c 04c0020154020152");
    row(fty_event_cp_group_indication_off{call_id, ann},
        "10000100016d1a00 0102030405060708 090a0b0c0d0e0f10 0002010045640000 41");
    row(fty_event_cp_pick_req{call_id, ann, bob, bob, 2},
        "10000100016e2570 0201004564000041 0001020304050607 08090a0b0c0d0e0f 1000010000700100 "
        "00700002",
        fty_event_cp_pick_req_result{}, "60010000016e00", false);
    row(fty_event_cp_pick_exe{call_id, ann, bob},
        "1000010001701f00 0102030405060708 090a0b0c0d0e0f10 0002010045640000 410001000070",
        fty_event_cp_pick_exe_result{4}, "800100000103", false);
    row(fty_event_cp_park_notify{ann}, "1000010001710940 0201004564000041");
    row(fty_event_cp_pick_notify{ann}, "1000010001720940 0201004564000041");

    row(fty_event_call_waiting{2}, "1000000001690240 02");
    row(waiting,
        "100001000150247c 0002010045640000 4105000100007000 0300010000703230 3236303130323033 "
        "303490",
        fty_event_mwi_activate_result{}, "6001010001500100");
    row(fty_event_mwi_deactivate{ann, bob, 1, 2}, "1000010001510f60 0201004564000041 050001000070",
        fty_event_mwi_deactivate_result{}, "6001010001510100");
    row(fty_event_mwi_interrogate{ann, bob, 1, 1}, "1000010001520f60 0201004564000041 050001000078",
        fty_event_mwi_interrogate_result{{waiting, {.priority = 0xffff}}},
        "6001010001521f05 f028010000700003 0001000070323032 3630313032303330 349200000000");
    row(fty_event_name_identification{.kind = 0, .name = "Zoë"}, "1000000001000802 02005a006f00eb");
    row(fty_event_name_identification{.kind = 2, .name = "A", .restricted = true},
        "1000000001020409 000041");

    row(fty_event_cc_request{false, ann, bob, call_id, true},
        "1000010001281f60 0201004564000041 0001000070010203 0405060708090a0b 0c0d0e0f1002",
        fty_event_cc_request_result{}, "6001010001280100");
    row(fty_event_cc_request{true, ann, bob}, "10000100011b0f20 0201004564000041 000100007000",
        fty_event_cc_request_result{true, 6}, "800101000105");
    row(fty_event_cc_cancel{ann, bob}, "10000000011c0e58 0201004564000041 0001000070");
    row(fty_event_cc_exec_possible{.call_id = call_id, .short_form = true},
        "10000000011d1110 0102030405060708 090a0b0c0d0e0f10");
    row(fty_event_cc_resume{.short_form = true}, "1000000001210100");
    row(fty_event_cc_ringout{call_id}, "10000000011f1140 0102030405060708 090a0b0c0d0e0f10");
    row(fty_event_cc_suspend{}, "000000000120");
    row(fty_event_co_request{}, "000000000122");
    row(fty_event_co_alerting{}, "000000000173");
    row(fty_event_co_cfb_override{}, "000000000131");
    row(fty_event_ci_request{0, 2}, "10000100012b0120", fty_event_ci_result{0}, "60010100012b0100");
    row(fty_event_ci_request{1, 1}, "10000100012e0110", fty_event_ci_result{1}, "60010100012e00");
    row(fty_event_ci_request{2, 1}, "1000010001740108", fty_event_ci_result{2, 9}, "800101000108");
    row(fty_event_ci_request{3}, "10000100012f00", fty_event_ci_result{3}, "60010100012f00");
    row(fty_event_ci_request{4}, "10000100012d00", fty_event_ci_result{4}, "60010100012d00");
    row(fty_event_ci_get_pl_request{}, "10000100012c00", fty_event_ci_get_pl_result{},
        "60010100012c00");
    row(fty_event_ci_notify{3}, "100001000175010c");

    row(sig_event_media_info{.recv = {1, 20, true, false, true, 1, 2, 3, 4, 70000, 32},
                             .xmit = {.coder = 2}},
        "10000080092b0601 0401ce0f020126e8 0001001480010002 0003000480011170 a000020000000000 "
        "0000000000000001 8003000020");
    row(fty_event_tarvelonics_remote_control{remote_control::dtmf_digit, '5'},
        "10000080092b0601 0401ce0f020206c5 0000010135");
    row(fty_event_tarvelonics_handover{octets("ab")}, "10000180092b0601 0401ce0f02030302 6162",
        fty_event_tarvelonics_handover_result{0, octets("c")},
        "60010180092b0601 0401ce0f02030201 63");
    row(fty_event_tarvelonics_handover_complete{octets("ab")},
        "10000180092b0601 0401ce0f02040302 6162");
    row(fty_event_tarvelonics_data{packet("ab")}, "10000180092b0601 0401ce0f02050500 00026162");
    row(fty_event_tarvelonics_location{"hall"},
        "10000180092b0601 0401ce0f02061100 68616c6c00000000 0000000000000000");
    row(fty_event_tarvelonics_message{ann, bob, 1, 2, packet("hi")},
        "10000180092b0601 0401ce0f020717f0 0201004564000041 0001000070000202 686901020001");
    row(fty_event_tarvelonics_pbx_control{2}, "10000080092b0601 0401ce0f02080300 0002");
    row(fty_event_mcid_request{}, "00000180092b0601 0401ce0f0209", fty_event_mcid_result{},
        "60010180092b0601 0401ce0f020900");
    row(fty_event_presence_publish{1, presence::dnd, "n", "c"},
        "10000080092b0601 0401ce0f020a0fe0 0001001c00026e00 050003026300");
    row(fty_event_presence_subscribe{true, true}, "10000080092b0601 0401ce0f020b04e0 200180");
    row(fty_event_presence_notify{1, 2, "n", "c", ann, false, true},
        "10000080092b0601 0401ce0f020c1be0 0001000200026e00 05c0030263000900 0201004564000041 "
        "0180");
    row(fty_event_forked{}, "00000180092b0601 0401ce0f020d");
    row(fty_event_dialog_info_subscribe{true}, "10000080092b0601 0401ce0f020e0160");
    row(fty_event_im_setup{}, "00000080092b0601 0401ce0f020f");
    row(fty_event_im_message{"s", "j", "p", "hi", true, 1},
        "10000180092b0601 0401ce0f021016e0 8073000001000268 6905c003046a0003 0470000180");
    row(fty_event_monitor_allow{0x1ff}, "10000080092b0601 0401ce0f02110400 0201ff");
    row(fty_event_monitor_group{"g"}, "10000080092b0601 0401ce0f02120401 006700");
    row(fty_event_diversion_override{}, "00000080092b0601 0401ce0f0213");
    row(fty_event_cli_override{}, "00000080092b0601 0401ce0f0214");
    row(fty_event_cisco_remotecc_request{2, "a", "b", 1, 2},
        "10000080092b0601 0401ce0f021511c0 000003000b702061 0002620000010002");
    row(fty_event_cisco_remotecc_request{6, "a", {}, 0, 2},
        "10000080092b0601 0401ce0f02150cc2 0000028006102061 000002");
    row(fty_event_tarvelonics_waiting_call{1, 2, ann, {u"N"}, true, 0},
        "10000080092b0601 0401ce0f02171270 0101010200020100 456400004100004e 00");
    return rows;
}

// Decoded events must encode to the same bytes, so nothing is lost or misplaced.
TEST(h450, each_event_has_these_bytes_and_no_shorter_ones) {
    debug_recorder quiet;
    for (const exchange& row : exchanges()) {
        SCOPED_TRACE(row.invoke.type()->name);
        end caller, called, second_called;
        const std::string invoke = caller.send(row.invoke);
        EXPECT_EQ(hex(invoke), hex(apdu(row.invoke_bytes)));
        const event received = called.receive(invoke);
        EXPECT_EQ(received.type(), row.invoke.type());
        EXPECT_EQ(hex(end().send(received)), hex(invoke));
        for (size_t length = 1; length < invoke.size(); ++length)
            EXPECT_FALSE(end().receive(invoke.substr(0, length))) << length;
        if (!row.answer)
            continue;

        const std::string answer = called.send(row.answer);
        EXPECT_EQ(hex(answer), hex(apdu(row.answer_bytes)));
        for (size_t length = 1; length < answer.size(); ++length)
            EXPECT_FALSE(caller.receive(answer.substr(0, length))) << length;
        const event decoded = caller.receive(answer);
        ASSERT_EQ(decoded.type(), row.answer_is_event ? row.answer.type() : nullptr);
        second_called.receive(invoke);
        EXPECT_EQ(hex(second_called.send(decoded)), row.answer_is_event ? hex(answer) : "");
    }
}

template <class... E>
void expect_readable_when_empty() {
    const auto check = [](const event& e) {
        const std::string sent = end().send(e);
        EXPECT_EQ(hex(end().send(end().receive(sent))), hex(sent)) << e.type()->name;
        EXPECT_FALSE(sent.empty()) << e.type()->name;
    };
    (check(E{}), ...);
}

TEST(h450, empty_parties_and_texts_give_a_readable_apdu) {
    expect_readable_when_empty<
        fty_event_ct_initiate, fty_event_ct_setup, fty_event_ct_complete,
        fty_event_diversion_activate, fty_event_diversion_deactivate,
        fty_event_diversion_interrogate, fty_event_diversion_checkrestriction,
        fty_event_diversion_callreroute, fty_event_diverting_leg1, fty_event_diverting_leg2,
        fty_event_diverting_leg3, fty_event_diverting_leg4, fty_event_cp_park,
        fty_event_cp_group_indication_on, fty_event_cp_group_indication_off, fty_event_cp_pick_req,
        fty_event_cp_pick_exe, fty_event_cp_park_notify, fty_event_mwi_activate,
        fty_event_mwi_deactivate, fty_event_name_identification, fty_event_cc_request,
        fty_event_cc_cancel, sig_event_media_info, fty_event_tarvelonics_handover,
        fty_event_tarvelonics_data, fty_event_tarvelonics_message, fty_event_presence_notify,
        fty_event_im_message, fty_event_monitor_group, fty_event_tarvelonics_waiting_call>();
    EXPECT_FALSE(passed(fty_event_cisco_remotecc_request{2}).text1);

    end caller;
    caller.send(fty_event_mwi_interrogate{});
    EXPECT_EQ(hex(end().send(fty_event_mwi_interrogate_result{})), "6000016001000001"
                                                                   "5200");
    EXPECT_TRUE(caller.receive<fty_event_mwi_interrogate_result>(apdu("60 0101 0001 52 00"))
                    .messages.empty());
}

TEST(h450, values_that_do_not_fit_are_truncated_or_omitted) {
    std::string long_text;
    while (long_text.size() < 600)
        long_text += "é";
    const auto message = passed(fty_event_im_message{long_text, {}, long_text, long_text});
    EXPECT_EQ(message.sender.view(), long_text.substr(0, 126));
    EXPECT_EQ(message.participants.view(), long_text.substr(0, 126));
    EXPECT_EQ(message.message.view(), long_text.substr(0, 512));
    EXPECT_EQ(passed(fty_event_presence_publish{.note = long_text}).note.view(),
              long_text.substr(0, 254));
    EXPECT_EQ(
        passed(fty_event_diverting_leg2{.redirecting_info = long_text}).redirecting_info.view(),
        long_text.substr(0, 256));
    EXPECT_EQ(passed(fty_event_diverting_leg2{.counter = 16}).counter, 15);
    EXPECT_EQ(passed(fty_event_cp_park{.park_position = 70000}).park_position, 0xffffffff);
    EXPECT_FALSE(passed(fty_event_mwi_activate{.time_stamp = "today"}).time_stamp);
    EXPECT_FALSE(passed(fty_event_ct_setup{.transferring = {0x80, "12A"}}).transferring);
    EXPECT_EQ(
        passed(fty_event_tarvelonics_message{.data = packet(std::string(9000, 'x'))}).data.length(),
        9000);

    end sender;
    EXPECT_EQ(sender.send(fty_event_tarvelonics_remote_control{remote_control::keep_alive}), "");
    EXPECT_EQ(sender.send(fty_event_tarvelonics_handover{octets(std::string(128, 'x'))}), "");
    EXPECT_EQ(sender.send(fty_event_q950_cc_request{}), "");
    EXPECT_TRUE(mem_client_count_is("h450_op", 0));
}

TEST(h450, reads_forms_that_only_other_peers_send) {
    debug_recorder debug;
    end e;
    EXPECT_EQ(
        e.receive<fty_event_name_identification>(apdu("10 0000 0001 00 06 0018 416ee900")).name,
        "Ané");
    EXPECT_EQ(passed(fty_event_presence_notify{.activity = 40}).activity, presence::busy);
    const std::string publish = "10 0000 80 09 2b06010401ce0f020a 07 20 0000 0002";
    EXPECT_FALSE(e.receive<fty_event_presence_publish>(apdu(publish + "6869")).note);
    EXPECT_EQ(passed(fty_event_ct_complete{.redirection = cleo}).redirection.number.octet3(), 0x80);
    fty_event_ct_complete hidden;
    hidden.redirection.number = {0x89, ""};
    EXPECT_EQ(passed(hidden).redirection.number, hidden.redirection.number);

    EXPECT_FALSE(e.receive(apdu("00 0005 0001 0f"))); // a diversion without its argument
    EXPECT_FALSE(e.receive(apdu("00 0005 0001 7f")));
    EXPECT_FALSE(e.receive(apdu("00 0005 80 03 2b0601")));
    EXPECT_TRUE(debug.blocks.empty());
    e.receive<fty_event_hold_notify>(bytes("600002 00 0000 0001 65 00 0000 0001 66"));
    EXPECT_FALSE(e.receive(apdu("10")));
    EXPECT_EQ(debug.blocks, (std::vector<std::string>{"Warning: Apdus= 2", "H.450 decode error"}));
    EXPECT_TRUE(mem_client_count_is("h450_op", 0));
}

TEST(h450, answers_are_matched_to_their_invokes) {
    end caller, called;
    std::string invoke;
    for (int id = 1; id <= 128; ++id)
        invoke = caller.send(fty_event_cp_park_notify{});
    EXPECT_TRUE(mem_client_count_is("h450_op", 0));
    called.receive(apdu("00 0080 0001 67"));
    called.receive(apdu("00 0007 0001 67"));
    EXPECT_EQ(hex(called.send(fty_event_remote_hold_result{})), "60000140020080");
    EXPECT_EQ(hex(called.send(fty_event_remote_hold_result{})), "600001400107");
    EXPECT_EQ(hex(called.send(fty_event_remote_hold_result{})), "600001400100");

    caller.send(fty_event_diversion_activate{.procedure = 1}); // gets the invoke id 129
    const auto refused =
        caller.receive<fty_event_diversion_activate_result>(apdu("80 0181 000105"));
    EXPECT_EQ(std::pair(+refused.procedure, +refused.error), std::pair(1, 6));
    EXPECT_EQ(caller.receive<fty_event_diversion_activate_result>(apdu("80 0181 0002ffff")).error,
              0xffff);
    EXPECT_EQ(caller.receive<fty_event_diversion_activate_result>(apdu("40 020081")).error, 0);
    EXPECT_FALSE(caller.receive(apdu("40 020081")));

    caller.send(fty_event_diversion_callreroute{}); // gets the invoke id 130
    EXPECT_FALSE(caller.receive(apdu("40 020082")));
    EXPECT_TRUE(mem_client_count_is("h450_op", 0));
}

TEST(h450, of_many_unanswered_invokes_the_newest_are_kept) {
    end called;
    for (int i = 0; i < 1000; ++i)
        called.receive(apdu("00 0007 0001 67"));
    EXPECT_TRUE(mem_client_count_is("h450_op", 100));
}

TEST(h450, vendor_operations_are_marked) {
    end e;
    for (const auto& [facility, key] :
         {std::pair{event(fty_event_forked{}), h450_vendor_key},
          std::pair{event(fty_event_mcid_result{}), h450_standard_key},
          std::pair{event(fty_event_co_request{}), h450_standard_key}}) {
        const packet sent = e.entity->encode(facility);
        EXPECT_EQ(sent.sort_key(), key);
        EXPECT_EQ(h450_kind_of(sent.bytes_only()), key);
    }
    EXPECT_FALSE(e.entity->accepts(facility_event_key));
    EXPECT_FALSE(e.entity->decode(packet(apdu("00 0000 0001 65"))));
}

TEST(h450, an_identify_result_without_an_identity_gets_the_next_one) {
    const auto identify = [] {
        end caller, called;
        called.receive(caller.send(fty_event_ct_identify{}));
        const uint32_t id =
            caller
                .receive<fty_event_ct_identify_result>(called.send(fty_event_ct_identify_result{}))
                .id;
        return std::stoi(std::string(reinterpret_cast<const char*>(&id), sizeof id));
    };
    const int first = identify();
    EXPECT_EQ(identify(), first + 1);
}

} // namespace
