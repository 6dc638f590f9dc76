#include "common/dect/radio/handsets/local_settings.h"

#include "common/voip/coder.h"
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

local_settings::local_settings(config_context& options)
    : context_(&options), tones_(context_, "tones", tone_set_words()),
      coder_(context_, "coder", in_force_.coder, audio_coders),
      lcoder_(context_, "lcoder", in_force_.lcoder, audio_coders) {}

void local_settings::apply_options() {
    if (masters_)
        take(*masters_);
    else
        read_options();
}

void local_settings::read_options() {
    in_force_.name = sys_name_;
    in_force_.sys_id = sys_id_.given() ? sys_id_.value() : text();
    in_force_.sys_mask =
        sys_mask_.given() ? std::optional<uint32_t>(sys_mask_.value()) : std::nullopt;
    in_force_.ac = ac_.value().view();
    in_force_.ac_mode = ac_mode_;
    in_force_.tones = static_cast<uint8_t>(str::to_unsigned(tones_.chosen()));
    for (const auto& [option, member] : flags_)
        in_force_.*member = *option;
    for (size_t i = 0; i < oem_.size(); ++i)
        in_force_.oem[i] = oem_[i]->value();
    in_force_.coder = coder_;
    in_force_.lcoder = lcoder_;
}

void local_settings::take(const system_settings& from_master) {
    masters_ = from_master;
    if (from_master.name)
        sys_name_.set(from_master.name);
    sys_id_.set(from_master.sys_id);
    sys_mask_.reset();
    if (from_master.sys_mask)
        sys_mask_.set(*from_master.sys_mask);
    ac_.set(from_master.ac);
    ac_mode_.set(from_master.ac_mode);
    tones_.set_text(std::to_string(from_master.tones));
    for (const auto& [option, member] : flags_)
        option->set(from_master.*member);
    for (size_t i = 0; i < oem_.size(); ++i)
        oem_[i]->set(from_master.oem[i]);
    coder_.set(from_master.coder);
    lcoder_.set(from_master.lcoder);

    in_force_ = from_master;
    in_force_.name = sys_name_;
    const auto& oem = in_force_.oem;
    oem_list_ =
        lib_string("%E,%E,%E,%E", oem[0].view(), oem[1].view(), oem[2].view(), oem[3].view());
}

void local_settings::write_form(xml_io& form, xml_io::index element) const {
    if (!sys_id_.given())
        return;
    for (const config_var* option : std::initializer_list<const config_var*>{
             &sys_name_, &sys_id_, &sys_mask_, &ac_, &ac_mode_, &tones_})
        option->xml(form, element);
    for (const auto& flag : flags_)
        flag.option->xml(form, element);
    for (const config_text* option : oem_)
        option->xml(form, element);
    coder_.xml(form, element);
    lcoder_.xml(form, element);
}

} // namespace tarv_os
