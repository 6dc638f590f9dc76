#include "common/media/fax/g3_receiver.h"
#include "common/media/fax/g3_sender.h"
#include "common/media/fax/header_line.h"
#include "common/media/t38/fax_control.h"
#include "common/os/kernel.h"
#include "test/unit/media/fax/fax_pages.h"
#include "test/unit/rig/stack_rig.h"

#include <gtest/gtest.h>
#include <random>

using namespace tarv_os;

namespace {

// A document in memory. Returns its data octet by octet, with pauses in which the reader gets no
// data.
struct document_in_memory final : fax_document {
    piece read_document() override {
        if ((waits = !waits))
            return {};
        const std::string one = data.substr(0, 1);
        data.erase(0, 1);
        return {packet(one), data.empty()};
    }
    void write_document(byte_view more) override { data += more.characters(); }
    void flush_document() override {}
    std::string header_template() const override { return header; }

    std::string data, header;
    bool waits = false;
};

const fax_identities both_identities{"+49 1", "42"};

// Passes a document through a sender and a receiver. Returns the copy, or else the sender's error.
std::string copy_of(const std::string& file, std::vector<far::page>& pages,
                    const char* header = "") {
    document_in_memory from, to;
    from.data = file;
    from.header = header;
    g3_sender sender(from, both_identities);
    sender.min_line_octets = 36;
    g3_receiver receiver(to);
    for (bool last = false; !last; sender.next_page()) {
        receiver.expect_page(fax_resolution::fine);
        while (!sender.page_sent()) {
            receiver.receive_data(sender.next_line());
            if (sender.error())
                return sender.error();
        }
        receiver.page_complete();
        last = sender.is_last_page();
    }
    receiver.end_document();
    pages = pages_of_sff(to.data);
    return "";
}

std::string line_of(std::initializer_list<uint32_t> runs) {
    t4_code code;
    code.put_bits(1, 16);
    for (const uint32_t run : runs)
        code.put_run(run);
    return std::string(byte_view(code.octets()).characters());
}

} // namespace

TEST(fax_document, every_run_length_has_the_code_used_by_libtiff) {
    far::page rows;
    for (size_t white = 0; white < 2432; ++white)
        rows.push_back(std::string(white, ' ') + std::string(2432 - white, '#'));
    const std::vector<std::string> theirs = far::encode_lines(rows);
    t4_decoder decoder;
    for (const uint8_t eol : {0, 1})
        decoder.decode(eol);
    for (uint32_t white = 0; white < 2432; ++white) {
        std::string code = theirs[white];
        std::ranges::transform(code, code.begin(), reversed_bits);
        ASSERT_EQ(hex(line_of({white, 2432 - white}).substr(2)), hex(code)) << white;
        for (const char octet : code + '\0')
            ASSERT_FALSE(decoder.decode(octet));
        const auto line = decoder.decode(1);
        ASSERT_TRUE(line && line->is_valid && line->pixels == 2432) << white;
        ASSERT_EQ(hex(line->code.octets()), hex(code));
    }
}

TEST(fax_document, is_read_as_its_data_arrive) {
    const stack_kernel kernel;
    const far::page dense = test_page(2, 3), top = test_page(40);
    const far::row white(1728, ' ');
    std::vector<far::page> pages;
    EXPECT_EQ(copy_of(sff_start + sff_page_of(dense, 0) + bytes("ff02aaaa da") + sff_page_of(top) +
                          sff_end,
                      pages),
              "");
    EXPECT_TRUE(pages ==
                std::vector<far::page>(
                    {{dense[0], dense[0], dense[1], dense[1], white, white, white, white}, top}));

    copy_of(sff_start + sff_page_of(top) + sff_page_of(top) + sff_end, pages, "T$p");
    ASSERT_EQ(pages.at(0).size(), 40u);
    EXPECT_EQ(pages[0][4], "   ##########          ##       " + white.substr(32));
    EXPECT_EQ(pages[0][31], "       ##          ##########   " + white.substr(32));
    EXPECT_EQ(pages[0][32], top[32]);
    EXPECT_NE(pages.at(1)[4], pages[0][4]); // the number of the page
}

TEST(fax_document, reports_its_errors) {
    const stack_kernel kernel;
    const std::string whole = sff_start + sff_page_of(test_page(2)) + sff_end;
    const auto with = [&](size_t at, char octet) {
        return std::string(whole).replace(at, 1, 1, octet);
    };
    const std::pair<std::string, const char*> cases[] = {
        {with(0, 's'), "no SFF document"},
        {with(10, 19), "wrong SFF header length"},
        {with(20, 1), "wrong SFF page header id"},
        {with(21, 15), "wrong or unsupported SFF page header"},
        {with(22, '\xfe'), "wrong or unsupported SFF page header"},
        {with(26, 1), "unsupported SFF line length"}};
    std::vector<far::page> pages;
    for (const auto& [file, error] : cases)
        EXPECT_EQ(copy_of(file, pages), error);
    for (size_t length = 0; length < whole.size(); ++length)
        EXPECT_EQ(copy_of(whole.substr(0, length), pages), "unexpected file end") << length;

    std::mt19937 chance(3);
    for (int round = 0; round < 300; ++round)
        copy_of(with(chance() % whole.size(), static_cast<char>(chance())), pages);
}

TEST(fax_document, replaces_bad_lines_and_rates_the_page_by_them) {
    const stack_kernel kernel;
    const std::string good = line_of({1700, 28}), rtc = bytes("001001 001001 001001");
    t4_code wrapping; // this line has 65536 pixels too many
    for (int i = 0; i < 32; ++i)
        wrapping.put_run(2048);
    wrapping.put_run(1728);
    const std::string overlong =
        line_of({}) + std::string(byte_view(wrapping.octets()).characters());
    const struct {
        std::string odd;
        int times;
        bool is_good;
        size_t lines;
    } cases[] = {{line_of({1000}), 5, true, 105},
                 {line_of({1000}), 6, false, 106},
                 {overlong, 6, false, 106},
                 {good + "\xff", 6, false, 106},
                 {line_of({2048}), 6, true, 100}};
    for (const auto& one : cases) {
        document_in_memory file;
        {
            g3_receiver receiver(file);
            receiver.expect_page(fax_resolution::fine);
            for (int i = 0; i < 100 + one.times; ++i)
                EXPECT_FALSE(receiver.receive_data(packet(i < 100 ? good : one.odd)));
            EXPECT_TRUE(receiver.receive_data(packet(rtc)));
            EXPECT_EQ(receiver.page_complete(), one.is_good);
            // The sender has missed the answer, and asks again.
            EXPECT_EQ(receiver.page_complete(), one.is_good);
            receiver.expect_page(fax_resolution::fine);
            EXPECT_FALSE(receiver.page_complete()); // a page without any data
        }
        EXPECT_EQ(hex(file.data.substr(0, 56)),
                  hex(bytes("53666666 01 00 0000 0000 2600 00000000 00000000") +
                      "Tarvelonics Webfax" + bytes("fe10 01000000 c006 0000 01000000 00000000")));
        EXPECT_TRUE(pages_of_sff(file.data) ==
                    std::vector<far::page>(
                        1, far::page(one.lines, std::string(1700, ' ') + std::string(28, '#'))));
    }

    std::mt19937 chance(4);
    document_in_memory file;
    g3_receiver receiver(file);
    for (int i = 0; i < 50000; ++i)
        receiver.receive_data(packet(std::string(1, static_cast<char>(i % 5 < 2 ? 0 : chance()))));
    EXPECT_FALSE(receiver.page_complete());
}

TEST(fax_document, has_a_header_line_of_fields) {
    const stack_kernel kernel;
    const int64_t date = std::exchange(the_kernel().date, 0);
    const auto text_of = [](const std::string& pattern, uint32_t pages = 12) {
        return header_line_text(pattern, {both_identities, 3, pages, 1728});
    };
    EXPECT_EQ(text_of("$$ $I|$6R|$-6R|$2p$P$"), "$ +49 1|    42|42    | 3/12");
    EXPECT_EQ(text_of("$p$P a$tb$20tc ä", 0), "3 a            b    c \xe4");
    EXPECT_EQ(text_of("$cmiddle"), std::string(51, ' ') + "middle");
    EXPECT_EQ(text_of(std::string(251, 'x') + "$99999999999999999999I").size(), 254u);
    EXPECT_EQ(text_of("$d.$m.$Y"), "**.**.****");
    the_kernel().date = kernel::local_to_date({7, 6, 5, 4, 2, 126});
    EXPECT_EQ(text_of("$d.$m.$y $H:$i:$s $j.$2n.$Y $G"), "04.03.26 05:06:07 4. 3.2026 5");
    the_kernel().date = date;
}
