// Codec preferences as administrators set them: "G729A,30,es" in command lines, a form, and a
// module option that accepts both.
#pragma once

#include "common/os/config.h"
#include "common/voip/channel_event.h"

namespace tarv_os {

// Reads a codec, the packet size and letters, separated by commas. Any text is valid. The defaults
// are a packet size of 60, DTMF, and AES128/32 with keys from SDES or DTLS.
coder_config coder_spec_parse(const char* text);
std::string coder_spec_text(const coder_config& setting);

// Adds an element with the setting and the available choices. `coders` is the set of codecs to
// choose from.
void coder_spec_form(xml_io& form, xml_io::index parent, const char* name,
                     const coder_config& setting, uint64_t coders);

// A module option with codec preferences. It stores only the members of a coder_config that its
// text contains; the others keep their defaults.
class config_channel_init final : public config_var {
public:
    config_channel_init(config_context* context, const char* name, const coder_config& value,
                        uint64_t coders);
    const coder_config& value() const { return value_; }
    operator const coder_config&() const { return value_; }
    void set(const coder_config& value);

    void reset() override;
    void parse(arguments group) override;
    void xml(xml_io& form, xml_io::index element) const override;
    void prepare() override;
    void print(arguments group, config_lines& lines) override;
    void print_extra(config_lines& lines) override;

private:
    const uint64_t coders_;
    const coder_config default_;
    coder_config value_;
    coder_config in_form_;
};

} // namespace tarv_os
