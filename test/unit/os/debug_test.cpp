#include "common/os/debug.h"

#include "test/unit/debug_recorder.h"

#include <gtest/gtest.h>

using namespace tarv_os;

namespace {

struct letter {
    static constexpr event_type type{0x2101, "LETTER"};
    packet data;
    std::string text;
    void trace(trace_text& out) const { out.print("LETTER %s", text); }
};

using lines = std::vector<std::string>;

} // namespace

TEST(debug, shows_events_with_their_bytes) {
    debug_recorder r;
    serial a("A"), b("B");
    const event e = letter{packet("0123456789abcde<>"), "100%s"};
    const std::string first =
        "    30 31 32 33  34 35 36 37  38 39 61 62  63 64 65 3c   0123456789abcde";
    const std::string second = "    3e" + std::string(51, ' ');
    debug::trace_event(a, b, e);
    debug::print_event(e);
    EXPECT_TRUE(debug::dump_packet(*e.data()));
    EXPECT_FALSE(debug::dump_packet({}));
    EXPECT_EQ(r.blocks, (lines{"A -> B LETTER 100%s", "  data(17)", first + "&lt;",
                               second + "&gt;" + std::string(15, ' '), "LETTER 100%s", "  data(17)",
                               first + "<", second + ">" + std::string(15, ' ')}));
}

TEST(debug, dumps_memory_in_lines_of_16) {
    debug_recorder r;
    const std::string bytes = "0123456789abcdefg";
    debug::hexdump(bytes.data(), 0);
    debug::hexdump(bytes.data(), bytes.size());
    const auto at = reinterpret_cast<uintptr_t>(bytes.data());
    EXPECT_EQ(r.blocks,
              (lines{lib_string("%8.8x: 30 31 32 33 34 35 36 37 38 39 61 62 63 64 65 66", at),
                     lib_string("%8.8x: 67", at + 16)}));
}

TEST(debug, limits_its_lines) {
    debug_recorder r;
    debug::printf("%s|%s", std::string(1997, 'x'), "yz");
    EXPECT_EQ(r.blocks, lines{std::string(1997, 'x') + "|y"});
    serial a("A"), b("B");
    // "A -> B LETTER " and the text may have 4095 characters in all.
    debug::trace_event(a, b, letter{.text = std::string(4081, 'x')});
    EXPECT_EXIT(debug::trace_event(a, b, letter{.text = std::string(4082, 'x')}),
                testing::ExitedWithCode(1),
                "ASSERT: Debug buffer overflow\nfailed: Debug buffer overflow");
}

TEST(trace_switch, writes_only_while_it_is_on) {
    debug_recorder r;
    const std::string longer(2000, 'x');
    trace_switch trace;
    trace("%i", 1);
    trace = true;
    trace("%i", 2);
    trace("%s", longer);
    labelled_trace(false, "ICE.%u: ", 7)("%i", 3);
    labelled_trace(true, "ICE.%u: ", 7)("%s", longer);
    EXPECT_EQ(r.blocks, (lines{"2", longer.substr(1), "ICE.7: " + longer}));
}
