// The sub-object "dectdisplay" of a module. Its argument names the user database.
#pragma once

#include "common/dect/display/dectdisplay_if.h"
#include "common/os/modular.h"

namespace tarv_os {

class system_settings_source;
struct handset_display;

class dectdisplay final : public modular_entity, public dectdisplay_if {
public:
    dectdisplay(modular& owner, arguments args);

    bool cmd(bool is_new, arguments args) override;
    std::unique_ptr<dectdisplay_call_if>
    create_display_record(const displaying_handset& handset) override;
    octets idle_text(std::string_view text, const displaying_handset& handset) override;

    bool hold_notices() const; // false if the system's settings switch them off

private:
    handset_display display_of(const displaying_handset& handset) const;

    const bool kelto_; // device of the maker Kelto, whose handsets have their own text formats
    // The settings of another sub-object, which lives as long as this one.
    const system_settings_source* users_ = nullptr;
};

} // namespace tarv_os
