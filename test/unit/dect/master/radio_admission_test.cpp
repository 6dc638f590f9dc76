#include "common/dect/master/radios/radio_admission.h"

#include "common/lib/str.h"
#include "common/voip/alias_list.h"

#include <gtest/gtest.h>

namespace tarv_os {

using who = radio_alias::role;

TEST(radio_admission, recognises_each_kind_of_device) {
    static constexpr struct {
        const char* alias;
        who is;
        const char* name;
        const char* id; // null if the radio gives no id
        uint32_t device_type;
    } rows[] = {
        {"RADIO:lobby-1234", who::radio, "lobby-1234", nullptr, 0},
        {"RADIO:lobby-1234:", who::radio, "lobby-1234", "", 0},
        {"RADIO:lobby-1234:7,left:8:ab", who::radio, "lobby-1234", "7", 8},
        {"RADIO:lobby::8", who::radio, "lobby", "", 8},
        {"RADIO:", who::unknown, "", nullptr, 0},
        {"RADIO::7", who::unknown, "", "7", 0},
        {"radio:lobby", who::unknown, "", nullptr, 0},
        {"MASTER-STANDBY:box-1:2", who::standby, "box-1:2", nullptr, 0},
        {"MASTER-STANDBY:", who::unknown, "", nullptr, 0},
        {"MASTER:box", who::unknown, "", nullptr, 0},
        {"", who::none, "", nullptr, 0},
    };
    for (const auto& row : rows) {
        packet aliases;
        if (*row.alias)
            alias_list_put_h323(aliases, row.alias);
        const radio_alias read = radio_alias::read(aliases);
        EXPECT_EQ(read.who, row.is) << row.alias;
        EXPECT_EQ(read.name, row.name) << row.alias;
        EXPECT_EQ(read.id.has_value(), row.id != nullptr) << row.alias;
        EXPECT_EQ(read.id.value_or(""), str::view(row.id)) << row.alias;
        EXPECT_EQ(read.device_type, row.device_type) << row.alias;
    }
}

// Each row is refused for its own reason, although the reasons in later rows also apply.
TEST(radio_admission, reports_the_first_reason_to_refuse) {
    using mode = master_mode;
    const struct {
        uint16_t reason;
        admission_case asked;
    } rows[] = {
        {33, {.who = who::none, .authenticated = false}},
        {39, {.who = who::none, .mode = mode::standby, .acting = false}},
        {36, {.mode = mode::standby, .acting = false, .loaded = false}},
        {51, {.mode = mode::mirror, .acting = false, .loaded = false}},
        {37, {.mode = mode::deployment, .acting = false, .loaded = false}},
        {0,
         {.authenticated = false, .own_device = true, .mode = mode::deployment, .acting = false}},
        {45, {.who = who::standby, .own_device = true, .mode = mode::standby, .loaded = false}},
        {38, {.loaded = false, .verify_pbx = true}},
        {42, {.who = who::unknown, .verify_pbx = true}},
        {41, {.who = who::unknown, .verify_pbx = true, .emergency = emergency_line::down}},
        {33, {.who = who::unknown, .verify_pbx = true, .emergency = emergency_line::up}},
        {52, {.list_is_full = true, .member = true}},
        {43, {.known = true, .registered = true, .list_is_full = true, .member = true}},
        {44, {.device_type = 8, .registered = true, .pbx = pbx_type::wex}},
        {44, {.registered = true, .own_device_type = 8, .pbx = pbx_type::wex}},
        {40, {.device_type = 8, .registered = true, .own_device_type = 8}},
        {40, {.who = who::standby, .registered = true, .list_is_full = true, .member = true}},
        {0, {.authenticated = false, .nopwd = true}},
        {0, {.brings_id = true, .list_is_full = true, .member = true}},
        {0, {.known = true, .list_is_full = true}},
        {0, {.member = true, .pari_active = true}},
        {0, {}},
    };
    for (const auto& [reason, asked] : rows)
        EXPECT_EQ(static_cast<uint16_t>(refusal_of(asked)), reason)
            << "row " << &asked - &rows[0].asked;
}

} // namespace tarv_os
