#include "test/doubles/test_serial.h"
#include "test/unit/expect_has.h"

#include "common/voip/ras_event.h"
#include "test/script_form.h"
#include "test/unit/script_run.h"

using namespace tarv_os;

namespace {

struct test_told {
    static constexpr event_type type{0x21fd, "TOLD"};
    uint32_t what = 0;
};
const script_form told_form("test_told", [](test_told& e, script_fields& f) { f("what", e.what); });

// Plays the code under test. Forwards data from other senders to its user. Answers the user's data
// with the next higher number, and closes when it receives 0.
class parrot final : public tested_module {
public:
    using tested_module::tested_module;
    void serial_event(serial* sender, event& e) override {
        const uint32_t what = e.as<test_told>()->what;
        if (what == 0)
            send(close_receiver(), serial_event_close{.closing = this});
        else if (user())
            send_bound(test_told{what + (sender == user())});
        else
            send(*sender, test_told{what});
    }
};
module_of<parrot> parrot_kind("test_parrot");

// Sends a message with a zero byte, which no script can write.
class whisperer final : public tested_module {
public:
    using tested_module::tested_module;
    void serial_event(serial* sender, event&) override {
        send(*sender, ras_event_tarvelonics_data{.data = packet(std::string_view("ab", 3))});
    }
};
module_of<whisperer> whisperer_kind("test_whisperer");

} // namespace

TEST(test_serial, exchanges_events_with_modules_as_their_user_or_not) {
    EXPECT_EQ("", error_of(R"(
        <exe obj="modman"><start cmdline="test_parrot P"/></exe>
        <exe obj="modman"><start cmdline="test_serial OTHER /autobind"/></exe>
        <exe obj="OTHER"><ev dst="P"><test_told what="6"/></ev></exe>
        <chk obj="OTHER"><ev><test_told what="6"/></ev></chk>

        <exe obj="modman"><start cmdline="test_serial USER P"/></exe>
        <exe obj="OTHER"><ev dst="P"><test_told what="1"/></ev></exe>
        <chk obj="USER"><ev src="$>p"><test_told what="1"/></ev></chk>
        <exe obj="USER"><ev dst="$p"><test_told what="2"/></ev></exe>
        <chk obj="USER"><ev><test_told what="3"/></ev></chk>

        <exe obj="modman"><start cmdline="test_parrot Q"/></exe>
        <exe obj="OTHER"><ev dst="Q"><test_told what="4"/></ev></exe>
        <chk obj="OTHER"><ev><test_told what="4"/></ev></chk>
        <exe obj="OTHER"><ev><test_told what="5"/></ev></exe><!-- to Q, the latest sender -->
        <chk obj="OTHER"><ev><test_told/></ev></chk>)"));
}

TEST(test_serial, deletes_modules_that_close) {
    EXPECT_EQ("serial not found", error_of(R"(
        <exe obj="modman"><start cmdline="test_parrot R"/></exe>
        <exe obj="modman"><start cmdline="test_serial CLOSER /irql-serial"/></exe>
        <exe obj="CLOSER"><ev dst="R"><test_told what="0"/></ev></exe>
        <chk obj="CLOSER"><ev src="$>r"><serial_close/></ev></chk>
        <exe obj="CLOSER"><ev dst="$r"><test_told what="1"/></ev></exe>)"));
}

// Traces leave these data out, but the author of the script must see the difference.
TEST(test_serial, shows_a_difference_in_secret_data) {
    const script_run run(R"(
        <exe obj="modman"><start cmdline="test_whisperer W"/></exe>
        <exe obj="modman"><start cmdline="test_serial A /autobind"/></exe>
        <exe obj="A"><ev dst="W"><test_told/></ev></exe>
        <chk obj="A"><ev><ras_tarvelonics_data data="ab"/></ev></chk>)");
    EXPECT_HAS(run.report, "first behind 2 bytes:");
    EXPECT_HAS(run.report, "but came: 00");
}
