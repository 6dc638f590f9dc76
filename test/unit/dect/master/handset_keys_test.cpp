#include "test/unit/rig/dect/dect_master_rig.h"

#include <gtest/gtest.h>

namespace tarv_os {

static std::string index_answer(const char* ipei, const char* fields) {
    return lib_string("<ck_ack ipei=\"%s\" %s/>\n", ipei, fields);
}

TEST(cipher_key_indexes, are_reserved_for_half_a_minute) {
    dect_master_rig rig;
    rig.put_entry("DECT", {{"pbx", "<dect sys-id=\"1\" oem4=\"0x2\"/>"}});
    const dect_test_radio radio = rig.add_radio("ZB11-01");
    std::ignore = radio.received();
    const auto ask = [&](const char* ipei) {
        radio.send(cki_request{.ipei = ipei});
        return radio.received();
    };
    // The device's address ends in 66, which begins each index. Digits with a leading zero are read
    // as octal.
    static constexpr struct {
        const char *ipei, *index;
    } rows[] = {{"000010000042", "6642"}, {"000020000042", "6643"}, {"000030000043", "6644"},
                {"000010000010", "6610"}, {"000010000007", "6607"}, {"000010000008", "6600"}};
    for (const auto& [ipei, index] : rows)
        EXPECT_EQ(ask(ipei), index_answer(ipei, lib_string("index=\"%s\"", index).c_str()));

    radio.send(cki_cancel{.ipei = "000010000042", .cki = "6642"});
    EXPECT_EQ(ask("000040000042"), index_answer("000040000042", "index=\"6642\""));
    run_for(1501);
    std::ignore = radio.received();
    EXPECT_EQ(ask("000050000042"), index_answer("000050000042", "index=\"6642\""));
}

TEST(cipher_key_indexes, are_refused_with_the_reason) {
    static constexpr char anna[] = "000010000011", ben[] = "000010000022",
                          unknown_handset[] = "000010000033";
    static constexpr struct {
        const char *ipei, *fields;
        bool early_encryption, test_request;
    } rows[] = {{unknown_handset, "error=\"reject_index\"", false, false},
                {anna, "index=\"1234\" error=\"reused_index\"", false, false},
                {anna, "error=\"no_index\"", true, true}, // no subscription was requested
                {ben, "index=\"6622\"", true, false}};    // 0001 means no index
    for (const auto& row : rows) {
        dect_master_rig rig;
        if (row.early_encryption)
            rig.put_entry("DECT", {{"pbx", "<dect sys-id=\"1\" oem4=\"2\"/>"}});
        rig.put_entry("anna", {{"e164", "10"},
                               {"pbx", lib_string("<gw name='DECT' ipei='%s' subs='01' cki='1234' "
                                                  "ciph='05'/>",
                                                  anna)}});
        rig.put_entry("ben", {{"e164", "11"},
                              {"pbx", lib_string("<gw name='DECT' ipei='%s' subs='01' cki='0001' "
                                                 "ciph='06'/>",
                                                 ben)}});
        const dect_test_radio radio = rig.add_radio("ZB11-01");
        std::ignore = radio.received();
        radio.send(cki_request{.ipei = row.ipei, .test_request = row.test_request});
        EXPECT_EQ(radio.received(), index_answer(row.ipei, row.fields));
    }
}

TEST(handset_requests, let_unknown_handsets_subscribe_only_if_configured) {
    constexpr char unknown_handset[] = "000010000033";
    for (const bool open : {true, false}) {
        dect_master_rig rig;
        rig.put_entry("DECT", {{"pbx", lib_string("<dect sys-id=\"1\" ac=\"1234\" ac-mode=\"%s\"/>",
                                                  open ? "SYSTEM" : "NO")}});
        const dect_test_radio radio = rig.add_radio("ZB11-01");
        std::ignore = radio.received();
        radio.send(radio_request{.ipei = unknown_handset, .ar_request = true});
        const std::string rejected =
            "<master cmd=\"reject\"><ep ipei=\"000010000033\"/></master>\n";
        EXPECT_EQ(radio.received() == rejected, !open);
        const dectendpoint* handset = rig.users().handsets().find(unknown_handset);
        EXPECT_EQ(handset && handset->is_anonymous(), open);

        // The radio cancels before the handset has subscribed.
        radio.send(location_cancel{.ipei = unknown_handset});
        EXPECT_FALSE(rig.users().handsets().find(unknown_handset));
        radio.send(radio_request{.ipei = "1234", .ar_request = true, .ck_request = true});
        EXPECT_FALSE(rig.users().handsets().find("1234"));
    }
}

} // namespace tarv_os
