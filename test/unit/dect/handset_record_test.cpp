#include "common/dect/dectendpoint.h"
#include "common/dect/dectuser_if.h"
#include "common/dect/handset_checks.h"

#include <gtest/gtest.h>

using namespace tarv_os;

TEST(handset_checks, ipei) {
    const struct {
        const char* text;
        dect_check result;
    } rows[] = {
        {"00004012345", dect_check::too_short},
        {"000040123456", dect_check::ok},
        {"0000401234566", dect_check::ok},
        {"0000401234566 \t\r\n", dect_check::ok},
        {"0000401234563", dect_check::wrong_check_character},
        {"00004012345664", dect_check::too_long},
        {"00004012345634", dect_check::wrong_check_character},
        {"0000401234566x", dect_check::illegal_character},
        {"000040123456 ", dect_check::illegal_character},
        {"00x", dect_check::illegal_character},
        {"100000000009*", dect_check::ok},
        {"*00000000000", dect_check::ok},
    };
    for (const auto& [text, result] : rows) {
        SCOPED_TRACE(text);
        const bool ok = result == dect_check::ok;
        std::string ipei = text;
        EXPECT_EQ(dect_ipei_check(ipei), result);
        EXPECT_EQ(ipei, ok ? std::string(text).substr(0, 12) : text);
        std::string kept = "kept";
        EXPECT_EQ(dect_read_ipei_field(std::string(text) + ";next", kept), result);
        EXPECT_EQ(kept, ok ? ipei : "kept");
    }
    std::string kept = "kept";
    EXPECT_EQ(dect_ipei_check(kept = ""), dect_check::too_short);
    EXPECT_EQ(dect_read_ipei_field(";next", kept = "kept"), dect_check::ok);
    EXPECT_EQ(kept, "kept");
}

TEST(handset_checks, cki_and_authentication_code) {
    EXPECT_EQ(dect_cki_check("01af"), dect_check::ok);
    EXPECT_EQ(dect_cki_check("01aF"), dect_check::illegal_character);
    EXPECT_EQ(dect_cki_check("01a"), dect_check::too_short);
    EXPECT_EQ(dect_cki_check("01af2"), dect_check::too_long);
    EXPECT_EQ(dect_ac_check(""), dect_check::ok);
    EXPECT_EQ(dect_ac_check("12345678"), dect_check::ok);
    EXPECT_EQ(dect_ac_check("123456789"), dect_check::too_long);
    EXPECT_EQ(dect_ac_check("12x"), dect_check::illegal_character);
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
