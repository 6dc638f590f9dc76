#include "common/pbx/settings/pbx_settings.h"

#include "common/lib/str.h"

namespace tarv_os {

std::string pbx_settings::with_domain(std::string_view name) const {
    if (!has_domain || name.empty() || name.find('@', 1) != name.npos)
        return std::string(name);
    return lib_string("%s@%s", name, system_name);
}

ucs2_text pbx_settings::with_domain(const ucs2_text& name) const {
    return has_domain ? ucs2_text::from_utf8(with_domain(name.utf8())) : name;
}

std::string_view pbx_settings::without_system_name(std::string_view name) const {
    const size_t at = name.rfind('@');
    const bool own =
        at != name.npos && at > 0 && !str::utf8_casecmp(name.substr(at + 1), system_name);
    return own ? name.substr(0, at) : name;
}

octets pbx_settings::tone_command(pbx_tone tone) const {
    const auto command = [](const std::string& text) {
        constexpr uint8_t discriminator = 3;
        return ie_from_text(text.c_str(), discriminator, 256);
    };
    const auto playing = [&](const char* name) {
        return command(lib_string("TONE?tone=%s&tones=%u", name, tones));
    };
    switch (tone) {
    case pbx_tone::dialling:
        return playing("dialing");
    case pbx_tone::ringback:
        return playing("ringback");
    case pbx_tone::busy:
        return playing("busy");
    case pbx_tone::off:
        return command("TONE?tone=off");
    case pbx_tone::stop:
        break;
    }
    return command("stop");
}

} // namespace tarv_os
