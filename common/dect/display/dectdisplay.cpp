#include "common/dect/display/dectdisplay.h"

#include "common/dect/display/dectdisplay_call.h"
#include "common/dect/system_settings.h"
#include "common/os/kernel.h"

namespace tarv_os {

static modular_handler_of<dectdisplay> dectdisplay_handler("dectdisplay");

dectdisplay::dectdisplay(modular& owner, arguments args)
    : modular_entity(owner, args), kelto_(str::view(kernel::get_manufacturer()) == "Kelto") {}

bool dectdisplay::cmd(bool is_new, arguments args) {
    if (is_new && !args.empty())
        users_ = dynamic_cast<system_settings_source*>(owner().find_entity(args[0]));
    return true;
}

handset_display dectdisplay::display_of(const displaying_handset& handset) const {
    return {handset.lines, handset.columns, handset.char_coding, kelto_};
}

std::unique_ptr<dectdisplay_call_if>
dectdisplay::create_display_record(const displaying_handset& handset) {
    return std::make_unique<dectdisplay_call>(*this, display_of(handset), handset.language,
                                              handset.number);
}

octets dectdisplay::idle_text(std::string_view text, const displaying_handset& handset) {
    const std::string shown = dect_display_text_adapt(text, display_of(handset));
    return octets(shown.data(), shown.size());
}

bool dectdisplay::hold_notices() const {
    return !users_ || !(str::to_int(users_->settings().oem[3]) & 1);
}

} // namespace tarv_os
