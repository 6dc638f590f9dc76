#include "common/dect/dectendpoint.h"
#include "common/dect/dectuser_if.h"
#include "common/dect/handset_checks.h"

#include <gtest/gtest.h>

using namespace tarv_os;

TEST(handset_checks, ipei) {
    const struct {
        const char* text;
        bool ok;
        unsigned count;
        ipei_field field;
    } rows[] = {
        {"", false, 0, ipei_field::ok},
        {"00004012345", false, 11, ipei_field::too_short},
        {"000040123456", true, 12, ipei_field::ok},
        {"0000401234566", true, 13, ipei_field::ok},
        {"0000401234566 \t\r\n", true, 13, ipei_field::ok},
        {"0000401234563", false, 13, ipei_field::wrong_check},
        {"00004012345664", false, 14, ipei_field::too_long},
        {"00004012345634", false, 13, ipei_field::wrong_check},
        {"0000401234566x", false, 12, ipei_field::illegal},
        {"000040123456 ", false, 12, ipei_field::illegal},
        {"00x", false, 12, ipei_field::illegal},
        {"100000000009*", true, 13, ipei_field::ok},
        {"*00000000000", true, 12, ipei_field::ok},
    };
    for (const auto& [text, ok, count, field] : rows) {
        SCOPED_TRACE(text);
        std::string ipei = text;
        const dect_check check = dect_ipei_check(ipei);
        EXPECT_EQ(check.ok, ok);
        EXPECT_EQ(check.count, count);
        EXPECT_EQ(ipei, ok ? std::string(text).substr(0, 12) : text);
        std::string kept = "kept";
        EXPECT_EQ(dect_read_ipei_field(std::string(text) + ";next", kept), field);
        EXPECT_EQ(kept, ok ? ipei : "kept");
    }
}

TEST(handset_checks, cki_and_authentication_code) {
    const struct {
        dect_check check;
        bool ok;
        unsigned count;
    } rows[] = {
        {dect_cki_check("01af"), true, 4},      {dect_cki_check("01aF"), false, 4},
        {dect_cki_check("01a"), false, 3},      {dect_cki_check("01af2"), false, 5},
        {dect_ac_check(""), true, 0},           {dect_ac_check("12345678"), true, 8},
        {dect_ac_check("123456789"), false, 9}, {dect_ac_check("12x"), false, 2},
    };
    for (const auto& [check, ok, count] : rows) {
        EXPECT_EQ(check.ok, ok) << &check - &rows[0].check;
        EXPECT_EQ(check.count, count);
    }
}

namespace {

octets bytes(std::string_view from) {
    return octets(from.data(), from.size());
}

dectendpoint::source known_handset() {
    return {.ipei = "000040123456",
            .display_name = "Ann",
            .authentication_code = "4711",
            .subscription = bytes("subscription"),
            .cki = "0002",
            .cipher_key = bytes("key"),
            .fc = "dnd",
            .directory_value = "<gw/>",
            .master_id = "7",
            .mcid = "m"};
}

} // namespace

TEST(dectendpoint, reports_the_changes_of_a_new_reading) {
    using source = dectendpoint::source;
    using namespace handset_change;
    const struct {
        void (*change)(source&);
        uint16_t there, back; // reported when the change is made, and when it is undone
    } rows[] = {
        {[](source&) {}, 0, 0},
        {[](source& s) { s.subscription = {}; }, subscription_removed, subscription_added},
        {[](source& s) { s.subscription = bytes("other"); }, subscription_changed,
         subscription_changed},
        {[](source& s) { s.cki = ""; }, cki, cki},
        {[](source& s) { s.cipher_key = {}; }, cipher_key, cipher_key},
        {[](source& s) { s.display_name = ""; }, display_changed, display_set},
        {[](source& s) { s.authentication_code = ""; }, ac_changed, ac_set},
        {[](source& s) { s.fc = {}; }, fc, fc},
        {[](source& s) { s.master_id = "8"; }, master_id, master_id},
        {[](source& s) { s.mcid = "n"; }, 0, 0},
        {[](source& s) { s.directory_value = "<gw fc=''/>"; }, 0, 0},
        {[](source& s) { s = {.ipei = s.ipei}; }, 0xf052, 0xf029},
    };
    for (const auto& [change, there, back] : rows) {
        SCOPED_TRACE(&change - &rows[0].change);
        source changed = known_handset();
        change(changed);
        dectendpoint record(known_handset());
        for (const auto& [next, changes] : {std::pair(changed, there), {known_handset(), back}}) {
            dectendpoint again(next);
            EXPECT_EQ(record.update_from(again), changes);
            EXPECT_EQ(record.directory_value(), next.directory_value);
            EXPECT_EQ(record.cki, next.cki);
        }
    }
    source taken = known_handset();
    taken.user_assigned = true;
    dectendpoint record(known_handset()), assigned(taken);
    EXPECT_EQ(record.update_from(assigned), assignment);
    EXPECT_TRUE(record.is_user_assigned());
}

TEST(dectendpoint, describes_itself_to_radios) {
    dectendpoint record(known_handset());
    handset_entry entry{.ipei = "000040123456",
                        .display = "Ann",
                        .pin = "4711",
                        .subscription = bytes("subscription"),
                        .cki = "0002",
                        .cipher_key = bytes("key"),
                        .fc = "dnd",
                        .master_id = "7",
                        .mcid = "m"};
    EXPECT_EQ(record.entry(), entry);

    dectuser_if user;
    record.assign_to(user);
    record.set_subscribing(true);
    entry.subscribing = true;
    EXPECT_EQ(record.entry(), entry);
    user.address.set_e164("23");
    user.hot_desk = entry.hot_desk = true;
    entry.e164 = "23";
    EXPECT_EQ(record.entry(), entry);

    dectendpoint longest({.ipei = "1",
                          .display_name = std::string(95, 'x') + "\u00e4",
                          .authentication_code = "12345678901234567",
                          .subscription = bytes(std::string(40, 's')),
                          .cipher_key = bytes(std::string(20, 'c'))});
    EXPECT_EQ(longest.display_name.size(), 95U);
    EXPECT_EQ(longest.authentication_code.size(), 15U);
    EXPECT_EQ(longest.subscription.size(), 32U);
    EXPECT_EQ(longest.cipher_key.size(), 16U);
}
