#include "common/dect/master/context/master_options.h"

#include "common/lib/str.h"
#include "common/os/hidden_password.h"

namespace tarv_os {

std::optional<text> config_secret::read(const char* word) const {
    const std::string given = str::url_decode(word);
    return str::is_utf8(given) ? given : str::latin1_to_utf8(given, 2000);
}

void config_secret::write(xml_io& form, xml_io::index element, const char* attribute,
                          const text& value) const {
    form.add_attrib(element, attribute, value.empty() ? "" : hidden_password);
}

void config_secret::print(arguments group, config_lines& lines) {
    if (group.size() < 2)
        return;
    const std::string given = str::url_decode(group[1]);
    const std::string_view kept = given == hidden_password ? value().view() : given;
    if (!kept.empty())
        lines.add += lib_string(" /%s %s", name(), str::url_encode(kept));
}

bool master_options::uses_sip() const {
    return prot == pbx_protocol::sip || prot == pbx_protocol::tsip || prot == pbx_protocol::sips;
}

cause_ie master_options::rejected_cause() const {
    switch (rejected_mode.value()) {
    case rejected_call::busy:
        return cause_ie::of(cause_user_busy);
    case rejected_call::rejected:
        return cause_ie::of(cause_call_rejected);
    case rejected_call::no_response:
        return cause_ie::of(cause_no_user_responding);
    }
    return {};
}

} // namespace tarv_os
