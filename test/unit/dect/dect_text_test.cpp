#include "common/dect/dect_text.h"
#include "common/dect/system_settings.h"
#include "common/lib/str.h"
#include "test/unit/no_script.h"

#include <gtest/gtest.h>

using namespace tarv_os;

namespace {

struct provisioning final : no_script {
    script_element next_step_of(const char*) override {
        return element_of("<chk><mode mod='PROVISION' name='ACTIVE' ret='1'/></chk>");
    }
};

} // namespace

TEST(dect_text, languages) {
    no_script quiet;
    using namespace dect_text_id;
    const struct {
        uint8_t language, id;
        const char* text;
    } rows[] = {
        {0, busy, "Busy"},
        {0, occupied, "Busy"},
        {0, count, nullptr},
        {dect_languages, busy, nullptr},
        {255, busy, nullptr},
        {1, hunt_group_off, nullptr},
        {1, meeting, "Meeting"},
        {4, hunt_group_off, "Hunt Group: av"},
        {10, busy, "Ocupado"},
        {13, please_login, "Přihlaste se."},
        {17, please_login, "Prihlástě sa."},
    };
    for (const auto& [language, id, text] : rows)
        EXPECT_STREQ(dect_text(language, id), text) << int{language} << " " << int{id};

    // Length of a display line; only some of the login prompts are longer.
    constexpr size_t line = 20;
    for (uint8_t language = 0; language < dect_languages; ++language)
        for (uint8_t id = 0; id < count; ++id)
            EXPECT_TRUE(id == please_login ||
                        str::utf8_to_ucs2(dect_text(language, id)).size() <= line)
                << dect_text(language, id);
}

TEST(dect_text, shows_no_login_prompt_during_provisioning) {
    provisioning active;
    EXPECT_STREQ(dect_text(0, dect_text_id::please_login), "");
    EXPECT_STREQ(dect_text(0, dect_text_id::all_lines_busy), "All lines busy");
}

TEST(dect_text, the_language_of_a_system_is_a_number) {
    const struct {
        const char* set;
        int of_handsets, of_texts;
    } rows[] = {{"", 0, 0}, {"12", 12, 12}, {"0xFF", 0, 255}, {"0x5", 0, 5}};
    for (const auto& [set, of_handsets, of_texts] : rows) {
        system_settings settings;
        settings.oem[2] = set;
        EXPECT_EQ(settings.default_language(), of_handsets) << set;
        EXPECT_EQ(settings.language_of_texts(), of_texts) << set;
    }
}
