#include "common/voip/media/coder_setting.h"

#include <algorithm>
#include <cstring>

namespace tarv_os {

constexpr uint16_t default_frame = 60;
constexpr uint16_t min_frame = 20;
constexpr uint16_t max_frame = 200;

// ---- Suites and modes

// In settings, a digit gives the position of a value in its list. Any other character means the
// first value.

static uint8_t from_digit(std::span<const srtp_term> terms, char digit) {
    const size_t index = static_cast<size_t>(digit - '0');
    return terms[index < terms.size() ? index : 0].value;
}

// Returns the letter and the digit of a value; empty if the value isn't in the list.
static std::string letter(char name, std::span<const srtp_term> terms, uint8_t value) {
    const auto found = std::ranges::find(terms, value, &srtp_term::value);
    if (found == terms.end())
        return {};
    return {name, static_cast<char>('0' + (found - terms.begin()))};
}

void channel_event_init::trace(trace_text& out) const {
    const uint8_t suite =
        config.srtp == srtp_suite::old_aes128_32 ? uint8_t{srtp_suite::aes128_32} : config.srtp;
    out.print("CHANNEL_INIT %s,%u,%s%s%s%s%s%s%s%s", coder_text(config.coder), config.frame,
              config.exclusive ? "e" : "", config.sc ? "s" : "", config.cng ? "c" : "",
              config.fax ? "f" : "", letter('x', srtp_suites, suite),
              letter('k', srtp_modes, config.keying), config.dtmf ? "" : "n",
              config.local ? " local" : "");
    if (config.record)
        out.print(" record:%s", config.record);
}

// ---- Texts

// The members of coder_config that a letter of a text, or an attribute of a form, can set.
static constexpr struct {
    char letter;
    const char* name;
    bool coder_config::*setting;
    bool value;
} marks[] = {
    {'e', "exclusive", &coder_config::exclusive, true},
    {'s', "sc", &coder_config::sc, true},
    {'c', "cng", &coder_config::cng, true},
    {'n', "no-dtmf", &coder_config::dtmf, false},
    {'a', "audio-only", &coder_config::audio_only, true},
};

static uint16_t read_coder(const char*& text) {
    static constexpr struct {
        const char* keyword; // lower-case letters match both cases
        uint16_t coder;
    } keywords[] = {
        {"g711a", coder::g711a},     {"g711u", coder::g711u},     {"g723-53", coder::g723_53},
        {"g723-63", coder::g723_63}, {"g726-16", coder::g726_16}, {"g726-24", coder::g726_24},
        {"g726-32", coder::g726_32}, {"g726-40", coder::g726_40}, {"g729a", coder::g729a},
        {"g729", coder::g729},       {"g722", coder::g722},       {"XPARENT", coder::xparent},
    };
    for (const auto& [keyword, coder] : keywords)
        if (lib_match_prefix(keyword, text, &text))
            return coder;
    return coder::undefined;
}

static const char* behind_comma(const char* text) {
    const char* comma = std::strchr(text, ',');
    return comma ? comma + 1 : nullptr;
}

coder_config coder_spec_parse(const char* text) {
    coder_config made{
        .frame = default_frame, .srtp = srtp_suite::aes128_32, .keying = srtp_keying::sdes_dtls};
    made.coder = read_coder(text);
    if (!(text = behind_comma(text)))
        return made;
    made.frame =
        static_cast<uint16_t>(std::clamp<uint32_t>(str::to_unsigned(text), min_frame, max_frame));
    if (!(text = behind_comma(text)))
        return made;
    for (; *text && *text != ','; ++text) {
        for (const auto& mark : marks)
            if (*text == mark.letter)
                made.*mark.setting = mark.value;
        if (*text == 'x')
            made.srtp = from_digit(srtp_suites, text[1]);
        else if (*text == 'k')
            made.keying = from_digit(srtp_modes, text[1]);
    }
    return made;
}

std::string coder_spec_text(const coder_config& c) {
    const bool has_suite = c.srtp != srtp_suite::aes128_32 && c.keying != srtp_keying::none &&
                           c.keying != srtp_keying::no_srtp;
    std::string letters;
    for (const auto& mark : marks)
        if (c.*mark.setting == mark.value)
            letters += mark.letter;
    if (has_suite)
        letters += letter('x', srtp_suites, c.srtp);
    if (c.keying != srtp_keying::sdes_dtls)
        letters += letter('k', srtp_modes, c.keying);
    return lib_string("%s,%u,%s", coder_text(c.coder), c.frame, letters);
}

// ---- Forms

static void add_option(xml_io& form, xml_io::index list, document_text value, const char* title,
                       bool selected) {
    const xml_io::index option = form.add_tag(list, "option");
    form.add_attrib(option, "value", value);
    form.add_attrib(option, "text", title);
    form.add_flag(option, "selected", selected);
}

static void add_terms(xml_io& form, xml_io::index parent, const char* name,
                      std::span<const srtp_term> terms, uint8_t chosen) {
    const xml_io::index list = form.add_tag(parent, name);
    for (size_t i = 0; i < terms.size(); ++i)
        add_option(form, list, lib_string("%u", i), terms[i].title, terms[i].value == chosen);
}

void coder_spec_form(xml_io& form, xml_io::index parent, const char* name, const coder_config& c,
                     uint64_t coders) {
    const xml_io::index element = form.add_tag(parent, name);
    form.add_attrib_unsigned(element, "frame", c.frame);
    for (const auto& mark : marks)
        form.add_flag(element, mark.name, c.*mark.setting == mark.value);

    const xml_io::index models = form.add_tag(element, "model");
    for (uint16_t n = 0; n < coder::count; ++n)
        if (coders & coder_bit(n) && coder_name(n))
            add_option(form, models, coder_name(n),
                       n == coder::xparent ? "Clearmode" : coder_name(n), n == c.coder);
    add_terms(form, element, "srtp", srtp_suites, c.srtp);
    add_terms(form, element, "keying", srtp_modes, c.keying);
}

// ---- The option

// Copies what the option can name, and leaves the rest at its defaults.
static coder_config setting_of(const coder_config& c) {
    return {.coder = c.coder,
            .frame = c.frame,
            .sc = c.sc,
            .cng = c.cng,
            .exclusive = c.exclusive,
            .dtmf = c.dtmf,
            .srtp = c.srtp,
            .keying = c.keying,
            .audio_only = c.audio_only};
}

config_channel_init::config_channel_init(config_context* context, const char* name,
                                         const coder_config& value, uint64_t coders)
    : config_var(context, name), coders_(coders), default_(setting_of(value)), value_(default_) {}

void config_channel_init::set(const coder_config& value) {
    const coder_config setting = setting_of(value);
    changed_ = !(setting == value_);
    value_ = setting;
    given_ = true;
}

void config_channel_init::reset() {
    set(default_);
    given_ = false;
}

void config_channel_init::parse(arguments group) {
    if (group.size() > 1)
        set(coder_spec_parse(group[1]));
}

void config_channel_init::xml(xml_io& form, xml_io::index element) const {
    coder_spec_form(form, element, name(), value_, coders_);
}

void config_channel_init::prepare() {
    in_form_ = default_;
}

void config_channel_init::print(arguments group, config_lines&) {
    const char* behind_name = group[0] + 1 + std::strlen(name());
    const str::view field = *behind_name ? behind_name + 1 : ""; // "/coder.sc" gives "sc"
    for (const auto& mark : marks)
        if (field == mark.name)
            in_form_.*mark.setting = mark.value;
    if (group.size() < 2)
        return;

    const char* value = group[1];
    if (field == "model") {
        if (const uint16_t coder = coder_from_name(value))
            in_form_.coder = coder;
    } else if (field == "frame") {
        in_form_.frame = static_cast<uint16_t>(str::to_unsigned(value));
    } else if (field == "srtp") {
        in_form_.srtp = from_digit(srtp_suites, value[0]);
    } else if (field == "keying") {
        in_form_.keying = from_digit(srtp_modes, value[0]);
    }
}

void config_channel_init::print_extra(config_lines& lines) {
    lines.rem += lib_string(" /%s", name());
    if (!(in_form_ == default_))
        lines.add += lib_string(" /%s %s", name(), coder_spec_text(in_form_));
}

} // namespace tarv_os
