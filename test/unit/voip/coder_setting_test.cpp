#include "common/voip/media/coder_setting.h"

#include <gtest/gtest.h>

using namespace tarv_os;

TEST(coder_setting, texts_are_read_and_written) {
    const struct {
        const char* text;
        const char* written;
    } cases[] = {
        {"g729a,20,sx2k3", "G729A,20,sx2k3"},
        {"G711A", "G711A,60,"},
        {"XPARENT,30,e", "XPARENT,30,e"},
        {"xparent", "-,60,"},
        {"foo,30", "-,30,"},
        {"", "-,60,"},
        {"G723-63,10", "G723-63,20,"},
        {"G726-40,300", "G726-40,200,"},
        {"G722,0x40,scen", "G722,64,escn"},
        {"G729,30,a,e", "G729,30,a"},
        {"G729,30,x0k0", "G729,30,"},
        {"G729,30,x5k4", "G729,30,k4"}, // a suite is ignored without encryption
        {"G729,30,x9k", "G729,30,"},
        {"G729,30,x1sk1", "G729,30,sx1k1"},
    };
    for (const auto& c : cases) {
        const coder_config setting = coder_spec_parse(c.text);
        EXPECT_EQ(coder_spec_text(setting), c.written) << c.text;
        EXPECT_EQ(coder_spec_text(coder_spec_parse(c.written)), c.written);
    }
    EXPECT_EQ(coder_spec_parse("G729,30,x5k4").srtp, srtp_suite::aes256_80);
}

namespace {

struct options final : config_context {
    config_channel_init coder{this,
                              "coder",
                              {.coder = coder::g729a, .frame = 30, .srtp = 0x21, .keying = 1},
                              coder_bit(coder::g711a) | coder_bit(coder::xparent)};
    void parse_line(std::vector<const char*> words) { parse(words); }

    std::string changes(std::vector<std::vector<const char*>> fields) {
        config_lines lines;
        coder.prepare();
        for (const auto& field : fields)
            coder.print(field, lines);
        coder.print_extra(lines);
        return lines.rem + lines.add;
    }
};

} // namespace

TEST(coder_setting, option_knows_if_it_was_given_and_changed) {
    options o;
    o.parse_line({"/coder", "G729A,30"});
    EXPECT_TRUE(o.coder.given() && !o.coder.changed());
    o.parse_line({"/coder", "G729A,30,a"});
    EXPECT_TRUE(o.coder.given() && o.coder.changed());
    EXPECT_TRUE(o.coder.value().audio_only);
    o.parse_line({"/coder"});
    EXPECT_TRUE(o.coder.value().audio_only);
    o.parse_line({});
    EXPECT_TRUE(!o.coder.given() && o.coder.changed());
    EXPECT_EQ(coder_spec_text(o.coder), "G729A,30,");
}

TEST(coder_setting, form_shows_the_setting_and_the_choices) {
    options o;
    o.parse_line({"/coder", "XPARENT,20,escnax1k2"});
    xml_io form;
    o.coder.xml(form, form.add_tag(xml_io::none, "info"));
    EXPECT_EQ(form.encode().str(),
              "<info><coder frame=\"20\" exclusive=\"true\" sc=\"true\" cng=\"true\""
              " no-dtmf=\"true\" audio-only=\"true\">"
              "<model><option value=\"G711A\" text=\"G711A\"/>"
              "<option value=\"XPARENT\" text=\"Clearmode\" selected=\"true\"/></model>"
              "<srtp><option value=\"0\" text=\"AES128/32\"/>"
              "<option value=\"1\" text=\"AES128/80\" selected=\"true\"/>"
              "<option value=\"2\" text=\"AES192/32\"/><option value=\"3\" text=\"AES192/80\"/>"
              "<option value=\"4\" text=\"AES256/32\"/><option value=\"5\" text=\"AES256/80\"/>"
              "</srtp><keying><option value=\"0\" text=\"SDES-DTLS\"/>"
              "<option value=\"1\" text=\"DTLS-SDES\"/>"
              "<option value=\"2\" text=\"SDES\" selected=\"true\"/>"
              "<option value=\"3\" text=\"DTLS\"/>"
              "<option value=\"4\" text=\"No encryption\"/></keying></coder></info>");
}

TEST(coder_setting, submitted_form_becomes_a_setting) {
    options o;
    EXPECT_EQ(o.changes({}), " /coder");
    EXPECT_EQ(o.changes({{"/coder.model", "G729A"}, {"/coder.model", "none"}}), " /coder");
    EXPECT_EQ(o.changes({{"/coder.model", "G711A"},
                         {"/coder.frame", "20"},
                         {"/coder.exclusive", "true"},
                         {"/coder.sc", "true"},
                         {"/coder.cng"},
                         {"/coder.srtp", "4"},
                         {"/coder.keying", "1"},
                         {"/coder.no-dtmf", "true"},
                         {"/coder.audio-only", "true"}}),
              " /coder /coder G711A,20,escnax4k1");
}
