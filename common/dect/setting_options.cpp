#include "common/dect/setting_options.h"

#include "common/voip/media/coder.h"
#include "common/voip/ph_event.h"

namespace tarv_os {

// Tone sets are chosen by their numbers.
static std::vector<config_word> tone_set_words() {
    static const auto numbers = [] {
        std::array<std::string, tone_set_count> texts;
        for (int i = 0; i < tone_set_count; ++i)
            texts[i] = std::to_string(i);
        return texts;
    }();
    std::vector<config_word> words;
    for (const tone_set_name& set : tone_set_names())
        words.push_back({numbers[set.number].c_str(), set.title});
    return words;
}

setting_options::setting_options(config_context* context, const system_settings& defaults)
    : context_(context), coder_(context_, "coder", defaults.coder, audio_coders),
      lcoder_(context_, "lcoder", defaults.lcoder, audio_coders) {
    tones_.offer(tone_set_words());
    offer_ac_modes({"With User AC", "With System AC", "Disable"});
}

void setting_options::offer_ac_modes(const enum_words<dect_ac_mode>& texts) {
    std::vector<config_word> words;
    for (const dect_ac_mode mode : {dect_ac_mode::user, dect_ac_mode::system, dect_ac_mode::none})
        words.push_back({dect_ac_mode_name(mode), texts[mode]});
    ac_mode_.offer(std::move(words));
}

system_settings setting_options::read() const {
    system_settings settings;
    settings.name = sys_name_;
    settings.sys_id = sys_id_.given() ? sys_id_.value() : text();
    if (sys_mask_.given())
        settings.sys_mask = sys_mask_.value();
    settings.ac = ac_.value().view();
    settings.ac_mode = ac_mode_;
    settings.tones = static_cast<uint8_t>(str::to_unsigned(tones_.chosen()));
    for (const flag_option& flag : flags_)
        settings.*flag.member = *flag.option;
    for (size_t i = 0; i < oem_.size(); ++i)
        settings.oem[i] = oem_[i]->value();
    settings.coder = coder_;
    settings.lcoder = lcoder_;
    return settings;
}

void setting_options::set(const system_settings& settings) {
    if (settings.name)
        sys_name_.set(settings.name);
    sys_id_.set(settings.sys_id);
    sys_mask_.reset();
    if (settings.sys_mask)
        sys_mask_.set(*settings.sys_mask);
    ac_.set(settings.ac);
    ac_mode_.set(settings.ac_mode);
    tones_.set_text(std::to_string(settings.tones));
    for (const flag_option& flag : flags_)
        flag.option->set(settings.*flag.member);
    for (size_t i = 0; i < oem_.size(); ++i)
        oem_[i]->set(settings.oem[i]);
    coder_.set(settings.coder);
    lcoder_.set(settings.lcoder);
}

void setting_options::write_form(part wanted, xml_io& form, xml_io::index element) const {
    if (wanted == part::all) {
        sys_name_.xml(form, element);
        sys_id_.xml(form, element);
    }
    for (const config_var* option :
         std::initializer_list<const config_var*>{&sys_mask_, &ac_, &ac_mode_, &tones_})
        option->xml(form, element);
    for (const flag_option& flag : flags_)
        if (wanted == part::all || flag.shown == wanted)
            flag.option->xml(form, element);
    for (const config_text* option : oem_)
        option->xml(form, element);
    coder_.xml(form, element);
    lcoder_.xml(form, element);
}

} // namespace tarv_os
